#include "core/src/vision/objects/rigid/View.h"

#include <algorithm>
#include <opencv2/imgproc.hpp>

#include "core/src/image/PlaneViews.h"
#include "core/src/vision/objects/Plane.h"

namespace quarnel::vision::objects {
namespace {

/// In grey levels: how far apart the darkest and the brightest places are in a clear picture, at
/// the least, but for a few.
constexpr float kClear = 100;
constexpr double kFew = 0.02;
/// More would rather show the noise.
constexpr float kMostGain = 4;

/// Holds the area and a pixel to each side, and begins and ends at even coordinates.
Rectangle withWholeChroma(const Rectangle& area) {
    const int left = (area.getX() - 1) & ~1;
    const int top = (area.getY() - 1) & ~1;
    return {left, top, Size(((area.getRight() + 2) & ~1) - left, ((area.getTop() + 2) & ~1) - top)};
}

/// Makes a picture of `area`, whose coordinates are those of the smaller frame. It is `RGB24`,
/// unless the frame is `RGBA32`.
bool shrink(Image& destination, const Image& frame, const Rectangle& area, int shrinkage) {
    const auto space = frame.isYUV() ? Image::YUV444 : frame.getColorSpace();
    if (!destination.setParameters(area.getSize(), space, frame.getOrigin())) return false;
    for (unsigned int plane = 0; plane < frame.getNumberOfPlanes(); ++plane) {
        const planes::Subsampling shift = planes::subsampling(frame.getColorSpace(), plane);
        const cv::Rect crop(area.getX() * shrinkage >> shift.x, area.getY() * shrinkage >> shift.y,
                            area.getWidth() * shrinkage >> shift.x,
                            area.getHeight() * shrinkage >> shift.y);
        cv::Mat small = planes::view(destination, plane);
        cv::resize(planes::view(frame, plane)(crop), small, small.size(), 0, 0, cv::INTER_AREA);
    }
    return !frame.isYUV() || destination.convert(destination, Image::RGB24);
}

}  // namespace

Tone toneFor(const Image& frame, const Rectangle& object, int shrinkage) {
    Rectangle area(object.getX() / shrinkage, object.getY() / shrinkage,
                   Size(object.getWidth() / shrinkage, object.getHeight() / shrinkage));
    area.grow(truncateTo<int>(std::max(area.getWidth(), area.getHeight())));
    const View shown = View::of(frame, area, shrinkage);
    std::vector<float> brightness;
    for (int y = shown.area().getY(); y < shown.area().getTop(); ++y) {
        for (int x = shown.area().getX(); x < shown.area().getRight(); ++x) {
            const Colour& pixel = shown.pixel(x, y);
            if (pixel[3] == 0) brightness.push_back(pixel.head<3>().mean());
        }
    }
    if (brightness.empty()) return {};
    std::ranges::sort(brightness);
    const auto few = static_cast<std::size_t>(kFew * brightness.size());
    const float range = brightness[brightness.size() - 1 - few] - brightness[few];
    return {Colour::Constant(std::clamp(kClear / std::max(1.0F, range), 1.0F, kMostGain))};
}

View View::of(const Image& frame, const Rectangle& area, int shrinkage, const Tone& tone) {
    const Rectangle whole(0, 0, Size(frame.getWidth() / shrinkage, frame.getHeight() / shrinkage));
    View view(area.intersection(whole));
    if (planes::isEmpty(view._area.getSize())) return {};
    const Rectangle source = withWholeChroma(view._area).intersection(whole);
    Image colours;
    if (!shrink(colours, frame, source, shrinkage)) return {};
    cv::Mat small = planes::view(colours);
    // Coded video is sharp in some frames only.
    cv::GaussianBlur(small, small, cv::Size(3, 3), 0);
    const int channels = small.channels();
    auto pixel = view._pixels.begin();
    for (int y = view._area.getY(); y < view._area.getTop(); ++y) {
        const unsigned char* from =
            small.ptr(y - source.getY()) + channels * (view._area.getX() - source.getX());
        for (unsigned int x = 0; x < view._area.getWidth(); ++x, from += channels) {
            const bool isHidden = channels == 4 && from[3] < 255;
            *pixel = tone(Colour(from[0], from[1], from[2], 0));
            (*pixel++)[3] = isHidden ? -1 : 0;
        }
    }
    return view;
}

}  // namespace quarnel::vision::objects
