#include "core/src/vision/objects/rigid/BurnedInText.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <opencv2/imgproc.hpp>

#include "core/src/image/PlaneViews.h"

namespace quarnel::vision::objects {
namespace {

/// The longer side of the smaller pictures, at most: text is larger in larger ones.
constexpr int kSide = 960;
/// In their pixels: what is as wide is no stroke.
constexpr int kWide = 4;
/// In grey levels: how much a stroke differs from what is beside it.
constexpr int kLeastContrast = 25;
/// The share of that by which a stroke may change in compressed video.
constexpr double kMostChange = 0.35;
/// In pixels: by then, no stroke of the ground would be where it was.
constexpr double kLeastWay = 4;
/// What counts of that in a frame: for some frames, the details of a vehicle that the camera
/// follows may stand still, too.
constexpr double kMostStep = 0.2;
/// In pixels: how far an object may have gone in a frame.
constexpr int kMargin = 2;

/// How much each pixel of a stroke differs from what is on both sides of it.
cv::Mat1b contrastOf(const cv::Mat1b& picture) {
    const cv::Mat wide = cv::Mat::ones(kWide, kWide, CV_8U);
    cv::Mat1b bright, dark;
    cv::morphologyEx(picture, bright, cv::MORPH_TOPHAT, wide);
    cv::morphologyEx(picture, dark, cv::MORPH_BLACKHAT, wide);
    return cv::max(bright, dark);
}

int shrinkageFor(const cv::Size& size) {
    return 1 + (std::max(size.width, size.height) - 1) / kSide;
}

/// Clears the strokes that lie wholly within `place`.
void leaveOut(const cv::Rect& place, cv::Mat1b& strokes) {
    // What goes on beyond it touches the edge of this.
    const cv::Rect around =
        (place + cv::Point(-1, -1) + cv::Size(2, 2)) & cv::Rect({}, strokes.size());
    if (around.empty()) return;
    cv::Mat1b part = strokes(around);
    cv::Mat1i numbers, boxes;
    cv::Mat1d centres;
    const int count = cv::connectedComponentsWithStats(part, numbers, boxes, centres);
    for (int i = 1; i < count; ++i) {
        const cv::Rect box(boxes(i, cv::CC_STAT_LEFT), boxes(i, cv::CC_STAT_TOP),
                           boxes(i, cv::CC_STAT_WIDTH), boxes(i, cv::CC_STAT_HEIGHT));
        const cv::Rect inFrame = box + around.tl();
        if ((inFrame & place) == inFrame) part(box).setTo(0, numbers(box) == i);
    }
}

}  // namespace

BurnedInText::BurnedInText(const BurnedInText& before, const Image& now, const Similarity& motion) {
    const cv::Mat frame = planes::view(now);
    const int shrinkage = shrinkageFor(frame.size());
    const cv::Size size(std::max(1, frame.cols / shrinkage), std::max(1, frame.rows / shrinkage));
    cv::resize(frame, _levels, size, 0, 0, cv::INTER_AREA);
    _ways = cv::Mat1f::zeros(size);
    if (before._levels.size() != size) return;
    const cv::Mat1b contrasts = contrastOf(_levels);
    const Similarity shift = motion.zoomed(1.0 / shrinkage);
    for (int y = 0; y < size.height; ++y) {
        const unsigned char* contrast = contrasts[y];
        const unsigned char* level = before._levels[y];
        const float* way = before._ways[y];
        for (int x = 0; x < size.width; ++x) {
            if (contrast[x] < kLeastContrast ||
                std::abs(_levels[y][x] - level[x]) > kMostChange * contrast[x]) {
                continue;
            }
            const Vector place(x + 0.5, y + 0.5);
            _levels[y][x] = level[x];
            const double step = std::sqrt(squaredDistance(shift(place), place));
            _ways[y][x] = way[x] + static_cast<float>(std::min(kMostStep, step));
        }
    }
}

std::shared_ptr<const Image> BurnedInText::cutFrom(const std::shared_ptr<const Image>& frame,
                                                   const std::vector<Rectangle>& objects) const {
    cv::Mat1b text = _ways >= kLeastWay;
    const cv::Mat colours = planes::view(*frame);
    const int shrinkage = shrinkageFor(colours.size());
    for (Rectangle place : objects) {
        place.grow(kMargin);
        leaveOut({place.getX() / shrinkage, place.getY() / shrinkage,
                  static_cast<int>(place.getWidth()) / shrinkage,
                  static_cast<int>(place.getHeight()) / shrinkage},
                 text);
    }
    const auto rest = std::make_shared<Image>();
    if (cv::countNonZero(text) == 0 ||
        !rest->setParameters(frame->getSize(), Image::RGBA32, frame->getOrigin())) {
        return frame;
    }
    cv::Mat1b scene;
    cv::resize(~text, scene, colours.size(), 0, 0, cv::INTER_NEAREST);
    cv::Mat pixels = planes::view(*rest);
    const int channels[] = {0, 0, 1, 1, 2, 2, 3, 3};
    const cv::Mat sources[] = {colours, scene};
    cv::mixChannels(sources, 2, &pixels, 1, channels, 4);
    return rest;
}

}  // namespace quarnel::vision::objects
