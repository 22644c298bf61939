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
/// In their pixels: ground that has gone on by less may still show the same stroke.
constexpr double kLeastWay = 3;
/// The share of that which counts in the next frame: in time, small errors would add up to it.
constexpr double kKept = 0.995;
/// In frames: for fewer, the details of a vehicle that the camera follows may stand still, too.
constexpr int kLeastAge = 20;
/// In their pixels: how far an object may have gone in a frame, and its shadow reaches.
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
    _size = cv::Size(std::max(1, frame.cols / shrinkage), std::max(1, frame.rows / shrinkage));
    _strokes.resize(_size.area());
    if (before._size != _size) return;
    cv::Mat1b picture;
    cv::resize(frame, picture, _size, 0, 0, cv::INTER_AREA);
    const cv::Mat1b contrasts = contrastOf(picture);
    const Similarity shift = motion.zoomed(1.0 / shrinkage);
    for (int i = 0, y = 0; y < _size.height; ++y) {
        for (int x = 0; x < _size.width; ++x, ++i) {
            const Stroke& last = before._strokes[i];
            const int contrast = contrasts(y, x);
            const auto isAt = [&](const cv::Point& place) {
                return std::abs(picture(place) - last.level) <= kMostChange * contrast;
            };
            if (contrast < kLeastContrast || !isAt({x, y})) {
                _strokes[i].level = picture(y, x);
                continue;
            }
            const Vector ground = shift({x + 0.5 + last.way.x, y + 0.5 + last.way.y});
            const cv::Point2d way(ground.getX() - x - 0.5, ground.getY() - y - 0.5);
            const bool isAlone = way.dot(way) >= kLeastWay * kLeastWay;
            // A line of the ground that goes along itself is there, too, as far as that is seen.
            const cv::Point there(std::clamp(truncateTo<int>(ground.getX()), 0, _size.width - 1),
                                  std::clamp(truncateTo<int>(ground.getY()), 0, _size.height - 1));
            _strokes[i] = {
                last.level, static_cast<unsigned char>(std::min(kLeastAge, last.age + 1)),
                last.hasStayed || isAlone, last.isText || (isAlone && !isAt(there)), way * kKept};
        }
    }
}

cv::Mat1b BurnedInText::findText() const {
    cv::Mat1b strokes(_size);
    std::ranges::transform(_strokes, strokes[0], [](const Stroke& stroke) {
        return stroke.hasStayed && stroke.age >= kLeastAge ? 255 : 0;
    });
    cv::Mat1i numbers;
    std::vector<unsigned char> isText(cv::connectedComponents(strokes, numbers));
    const int* const numberOf = numbers[0];
    for (std::size_t i = 0; i < _strokes.size(); ++i) {
        if (numberOf[i] > 0 && _strokes[i].isText) isText[numberOf[i]] = 255;
    }
    std::transform(numberOf, numberOf + _strokes.size(), strokes[0],
                   [&](int number) { return isText[number]; });
    return strokes;
}

std::shared_ptr<Image> BurnedInText::cutFrom(const std::shared_ptr<Image>& frame,
                                             const std::vector<Rectangle>& objects) const {
    if (std::ranges::none_of(_strokes, &Stroke::isText)) return frame;
    cv::Mat1b text = findText();
    const cv::Mat colours = planes::view(*frame);
    const int shrinkage = shrinkageFor(colours.size());
    for (Rectangle place : objects) {
        place.grow(kMargin * shrinkage);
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

void BurnedInText::restore(Image& frame, Rectangle object) {
    cv::Mat pixels = planes::view(frame);
    if (pixels.channels() != 4) return;
    cv::Mat1b text;
    cv::extractChannel(pixels, text, 3);
    text = ~text;
    object.grow(kMargin * shrinkageFor(text.size()));
    leaveOut({object.getX(), object.getY(), static_cast<int>(object.getWidth()),
              static_cast<int>(object.getHeight())},
             text);
    cv::insertChannel(~text, pixels, 3);
}

}  // namespace quarnel::vision::objects
