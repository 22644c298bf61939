#include "core/src/vision/objects/rigid/LightChange.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <opencv2/imgproc.hpp>
#include <optional>

#include "core/src/image/PlaneViews.h"
#include "core/src/vision/objects/Plane.h"

namespace quarnel::vision {

using namespace objects;

namespace {

/// The longer side of the smaller pictures that are compared, at most.
constexpr double kSide = 160;
/// In their pixels: finer details come and go with the focus and the compression.
constexpr double kBlur = 2;
// What is darker or brighter may have been cut off there.
constexpr int kDarkest = 4;
constexpr int kBrightest = 250;
/// How much of a place may have been, for all that.
constexpr float kMostCut = 0.02F;
/// Unlike any colour.
constexpr float kNothing = -1;
/// The pixels that tell a change beyond chance.
constexpr int kFewest = 500;
/// In squared grey levels: with hardly more contrast, a picture tells no factor.
constexpr double kNoise = 0.25;
constexpr int kRounds = 3;
/// In mean errors: what differs by more moves, or has changed by itself.
constexpr double kMostError = 4;
/// In grey levels, at the least: coded video follows a slow change here and there in turn.
constexpr double kLeastError = 2;
/// Around that, in pixels: a part of what moves would seem to have another contrast.
constexpr int kMargin = 4;

/// How one colour of the picture before follows from that of the next one.
struct Line {
    double factor = 1;
    // The means.
    double before = 0;
    double now = 0;

    double offsetWith(double otherFactor) const { return before - otherFactor * now; }
};

/// Takes the ratio of the contrasts. The slope of a regression would be a little too small in each
/// frame, since there is noise.
Line lineThrough(const cv::Mat1f& before, const cv::Mat1f& now, const cv::Mat1b& isGround) {
    cv::Scalar meanBefore, meanNow, contrastBefore, contrastNow;
    cv::meanStdDev(before, meanBefore, contrastBefore, isGround);
    cv::meanStdDev(now, meanNow, contrastNow, isGround);
    const double factor = std::sqrt((contrastBefore[0] * contrastBefore[0] + kNoise) /
                                    (contrastNow[0] * contrastNow[0] + kNoise));
    return {factor, meanBefore[0], meanNow[0]};
}

/// Leaves out what moves or has changed by itself. Nothing where too little is left.
std::optional<Line> fit(const cv::Mat1f& before, const cv::Mat1f& now) {
    const cv::Mat1b isSeen = (before >= 0) & (before <= 255) & (now >= 0) & (now <= 255);
    const cv::Mat margin = cv::Mat1b::ones(2 * kMargin + 1, 2 * kMargin + 1);
    cv::Mat1b isGround = isSeen;
    Line line;
    for (int i = 0; i < kRounds; ++i) {
        if (cv::countNonZero(isGround) < kFewest) return std::nullopt;
        line = lineThrough(before, now, isGround);
        const cv::Mat1f error = cv::abs(before - line.factor * now - line.offsetWith(line.factor));
        const double mean = cv::mean(error, isGround)[0];
        cv::Mat1b isOther = (error > std::max(kLeastError, kMostError * mean)) & isSeen;
        cv::dilate(isOther, isOther, margin);
        isGround = isSeen & ~isOther;
    }
    return line;
}

/// A smaller picture of a frame.
struct Sketch {
    cv::Mat3f colours;
    cv::Mat3f uncut;  ///< From 0 to 255: how much of each colour was not cut off there.
};

Sketch sketchOf(const Image& picture, const cv::Size& size, double blur) {
    const auto shrink = [&](const cv::Mat& from) {
        cv::Mat small;
        cv::resize(from, small, size, 0, 0, cv::INTER_AREA);
        small.convertTo(small, CV_32F);
        cv::GaussianBlur(small, small, {}, blur);
        return small;
    };
    cv::Mat whole = planes::view(picture);
    if (whole.channels() == 4) cv::cvtColor(whole, whole, cv::COLOR_RGBA2RGB);
    cv::Mat isUncut;
    cv::inRange(whole.reshape(1), kDarkest, kBrightest, isUncut);
    return {shrink(whole), shrink(isUncut.reshape(3))};
}

/// Shows nothing where the picture has not been, or where a colour may have been cut off.
cv::Mat3f moved(const Sketch& sketch, const Similarity& motion) {
    const Similarity back = motion.inverse();
    const Vector right = back.turned({1, 0});
    const Vector down = back.turned({0, 1});
    // OpenCV counts from the middle of the first pixel.
    const Vector origin = back({0.5, 0.5}) - Vector(0.5, 0.5);
    const cv::Matx23d toPicture(right.getX(), down.getX(), origin.getX(),  //
                                right.getY(), down.getY(), origin.getY());
    cv::Mat3f colours, uncut;
    // Simpler ways change the contrast.
    cv::warpAffine(sketch.colours, colours, toPicture, sketch.colours.size(),
                   cv::INTER_LANCZOS4 | cv::WARP_INVERSE_MAP, cv::BORDER_REPLICATE);
    cv::warpAffine(sketch.uncut, uncut, toPicture, sketch.uncut.size(),
                   cv::INTER_LINEAR | cv::WARP_INVERSE_MAP);
    colours.reshape(1).setTo(kNothing, uncut.reshape(1) < (1 - kMostCut) * 255);
    return colours;
}

}  // namespace

Tone lightChange(const Image& last, const Image& next, const Similarity& camera) {
    const double shrinkage = std::max(1.0, std::max(next.getWidth(), next.getHeight()) / kSide);
    const cv::Size size(static_cast<int>(std::ceil(next.getWidth() / shrinkage)),
                        static_cast<int>(std::ceil(next.getHeight() / shrinkage)));
    const Similarity motion = camera.zoomed(1 / shrinkage);
    // They meet halfway. Moving a picture takes a little of its contrast, and if it were always the
    // same one's, that would add up over many frames.
    const Similarity half(motion({}) * 0.5, motion.angle() / 2, std::sqrt(motion.scale()));
    const cv::Mat3f first = moved(sketchOf(last, size, kBlur), half);
    // A zoom shows the same details larger.
    const double zoom = std::clamp(motion.scale(), 0.5, 2.0);
    const cv::Mat3f second =
        moved(sketchOf(next, size, kBlur * zoom), half.after(motion.inverse()));
    std::array<Line, 3> lines;
    double factor = 1;
    for (int i = 0; i < 3; ++i) {
        cv::Mat1f before, now;
        cv::extractChannel(first, before, i);
        cv::extractChannel(second, now, i);
        std::optional<Line> line = fit(before, now);
        // Where one colour is cut off nearly everywhere, the others tell its change, too.
        if (!line) line = fit(first.reshape(1), second.reshape(1));
        lines[i] = line.value_or(Line());
        factor *= std::cbrt(lines[i].factor);
    }
    // Compression changes the contrast of single colours.
    Tone tone{Colour::Constant(static_cast<float>(factor))};
    for (int i = 0; i < 3; ++i) tone.offset[i] = static_cast<float>(lines[i].offsetWith(factor));
    return tone;
}

bool isReversed(const Image& last, const Image& next) {
    // In such small pictures, the camera's motion makes little difference.
    constexpr int kColumns = 16;
    constexpr int kRows = 12;
    constexpr float kReversed = -0.5F;
    cv::Mat before, now, correlation;
    cv::resize(planes::view(last), before, {kColumns, kRows}, 0, 0, cv::INTER_AREA);
    cv::resize(planes::view(next), now, {kColumns, kRows}, 0, 0, cv::INTER_AREA);
    cv::matchTemplate(before, now, correlation, cv::TM_CCOEFF_NORMED);
    return correlation.at<float>(0) < kReversed;
}

void reverse(Image& picture) {
    cv::Mat pixels = planes::view(picture);
    cv::bitwise_not(pixels, pixels);
}

}  // namespace quarnel::vision
