#include "core/src/vision/objects/rigid/View.h"

#include <opencv2/imgproc.hpp>

#include "core/src/image/PlaneViews.h"

namespace quarnel::vision::objects {

View View::of(const Image& frame, const Rectangle& area, int shrinkage) {
    const Rectangle whole(0, 0, Size(frame.getWidth() / shrinkage, frame.getHeight() / shrinkage));
    View view(area.intersection(whole));
    if (planes::isEmpty(view._area.getSize())) return {};
    Rectangle source = view._area;
    source.grow(1);
    source = source.intersection(whole);
    const cv::Rect crop(source.getX() * shrinkage, source.getY() * shrinkage,
                        source.getWidth() * shrinkage, source.getHeight() * shrinkage);
    cv::Mat small;
    cv::resize(planes::view(frame)(crop), small, cv::Size(source.getWidth(), source.getHeight()), 0,
               0, cv::INTER_AREA);
    // Coded video is sharp in some frames only.
    cv::GaussianBlur(small, small, cv::Size(3, 3), 0);
    auto pixel = view._pixels.begin();
    for (int y = view._area.getY(); y < view._area.getTop(); ++y) {
        const unsigned char* from =
            small.ptr(y - source.getY()) + 3 * (view._area.getX() - source.getX());
        for (unsigned int x = 0; x < view._area.getWidth(); ++x, from += 3) {
            *pixel++ = Colour(from[0], from[1], from[2], 0);
        }
    }
    return view;
}

}  // namespace quarnel::vision::objects
