#include "core/src/vision/objects/scene/CameraStep.h"

#include <opencv2/imgproc.hpp>

#include "core/src/image/PlaneViews.h"
#include "core/src/vision/objects/rigid/GroundMotion.h"
#include "core/src/vision/objects/scene/GroundFit.h"

namespace quarnel::vision::objects {
namespace {

/// In pixels: a smaller turn is found where the frame is laid on the ground.
constexpr double kLeastTurn = 0.5;
/// In grey levels: larger differences are of what moves, and count no more.
constexpr double kMostDifference = 20;

cv::Matx33d translation(double x, double y) {
    return {1, 0, x, 0, 1, y, 0, 0, 1};
}

/// Of the part that both frames show.
double differenceOf(const cv::Mat& before, const cv::Mat& now, const cv::Matx33d& toBefore) {
    const auto laid = [&](const cv::Mat& image, int interpolation) {
        cv::Mat result;
        cv::warpPerspective(image, result, toBefore, now.size(),
                            interpolation | cv::WARP_INVERSE_MAP);
        return result;
    };
    const cv::Mat shown = laid(cv::Mat(now.size(), CV_8U, cv::Scalar(255)), cv::INTER_NEAREST);
    cv::Mat difference;
    cv::absdiff(laid(before, cv::INTER_LINEAR), now, difference);
    cv::min(difference, kMostDifference, difference);
    return cv::mean(difference, shown)[0];
}

}  // namespace

cv::Matx33d toBefore(const Image& before, const Image& now, const cv::Point& shift) {
    const cv::Matx33d shifted = translation(-shift.x, -shift.y);
    const cv::Matx33d turned = toPictureBefore(before, now);
    const cv::Mat was = planes::view(before), is = planes::view(now);
    const cv::Point2d way = moved(turned, {0, 0});
    if (distance(turned, translation(way.x, way.y), is.size()) < kLeastTurn) return shifted;
    return differenceOf(was, is, turned) < differenceOf(was, is, shifted) ? turned : shifted;
}

}  // namespace quarnel::vision::objects
