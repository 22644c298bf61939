#include "core/src/vision/objects/scene/GroundFit.h"

#include <opencv2/imgproc.hpp>

namespace quarnel::vision::objects {
namespace {

void shiftInto(cv::Mat& shifted, const cv::Mat& pixels, const cv::Vec2d& by, int interpolation) {
    cv::warpAffine(pixels, shifted, cv::Matx23d(1, 0, by[0], 0, 1, by[1]), pixels.size(),
                   interpolation, cv::BORDER_REPLICATE);
}

}  // namespace

// Gauss and Newton's steps on the squared differences, less their mean.
cv::Vec2d GroundFit::findShift(const cv::Mat& pixels) {
    constexpr int kMostSteps = 5;
    constexpr double kPrecision = 0.02;  // pixels
    cv::erode(seen, _inside, cv::Mat(), cv::Point(-1, -1), 1, cv::BORDER_CONSTANT, 0);
    cv::bitwise_not(_inside, _outside);
    cv::Sobel(ground, _gradientX, CV_32F, 1, 0, 3, 0.125);
    cv::Sobel(ground, _gradientY, CV_32F, 0, 1, 3, 0.125);
    _gradientX.setTo(0, _outside);
    _gradientY.setTo(0, _outside);
    const cv::Vec2d sums(cv::sum(_gradientX)[0], cv::sum(_gradientY)[0]);
    const double xy = _gradientX.dot(_gradientY);
    const cv::Matx22d normal(_gradientX.dot(_gradientX), xy, xy, _gradientY.dot(_gradientY));

    cv::Vec2d shift, step(1, 1);
    for (int i = 0; i < kMostSteps && cv::norm(step) > kPrecision; ++i) {
        shiftInto(_shifted, pixels, shift, cv::INTER_LINEAR);
        cv::subtract(_shifted, ground, _difference, cv::noArray(), CV_32F);
        const cv::Vec2d slope(_gradientX.dot(_difference), _gradientY.dot(_difference));
        step = normal.solve(slope - cv::mean(_difference, _inside)[0] * sums, cv::DECOMP_SVD);
        shift += step;
    }
    return shift;
}

void GroundFit::shift(cv::Mat& pixels, const cv::Vec2d& by) {
    shiftInto(_shifted, pixels, by, cv::INTER_CUBIC);
    _shifted.copyTo(pixels);
}

}  // namespace quarnel::vision::objects
