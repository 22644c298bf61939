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

/// Clears the strokes that lie wholly within one of the `places`.
void leaveOut(const std::vector<cv::Rect>& places, cv::Mat1b& strokes) {
    cv::Mat1i numbers, boxes;
    cv::Mat1d centres;
    const int count = cv::connectedComponentsWithStats(strokes, numbers, boxes, centres);
    for (int i = 1; i < count; ++i) {
        const cv::Rect box(boxes(i, cv::CC_STAT_LEFT), boxes(i, cv::CC_STAT_TOP),
                           boxes(i, cv::CC_STAT_WIDTH), boxes(i, cv::CC_STAT_HEIGHT));
        const bool isWithin = std::ranges::any_of(
            places, [&](const cv::Rect& place) { return (box & place) == box; });
        if (isWithin) strokes(box).setTo(0, numbers(box) == i);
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
        for (int x = 0; x < size.width; ++x) {
            const int contrast = contrasts(y, x);
            const int level = before._levels(y, x);
            if (contrast < kLeastContrast ||
                std::abs(_levels(y, x) - level) > kMostChange * contrast) {
                continue;
            }
            const Vector place(x + 0.5, y + 0.5);
            _levels(y, x) = level;
            const double way = (shift(place) - place).getLength();
            _ways(y, x) = before._ways(y, x) + static_cast<float>(std::min(kMostStep, way));
        }
    }
}

std::shared_ptr<const Image> BurnedInText::cutFrom(const std::shared_ptr<const Image>& frame,
                                                   const std::vector<Rectangle>& objects) const {
    cv::Mat1b text = _ways >= kLeastWay;
    const int shrinkage = shrinkageFor(planes::view(*frame).size());
    std::vector<cv::Rect> places;
    for (Rectangle place : objects) {
        place.grow(kMargin);
        places.emplace_back(place.getX() / shrinkage, place.getY() / shrinkage,
                            place.getWidth() / shrinkage, place.getHeight() / shrinkage);
    }
    leaveOut(places, text);
    const auto rest = std::make_shared<Image>();
    if (cv::countNonZero(text) == 0 || !frame->convert(*rest, Image::RGBA32)) return frame;
    cv::Mat pixels = planes::view(*rest);
    cv::Mat1b scene;
    cv::resize(~text, scene, pixels.size(), 0, 0, cv::INTER_NEAREST);
    cv::insertChannel(scene, pixels, 3);
    return rest;
}

}  // namespace quarnel::vision::objects
