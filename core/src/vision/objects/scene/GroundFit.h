#pragma once

#include <opencv2/core.hpp>

namespace quarnel::vision::objects {

/// Lays frames on ground that has been seen before, to a fraction of a pixel. Its images are kept
/// between frames for their memory only.
class GroundFit {
public:
    /// The ground under the next frame, and 255 where it has been seen.
    cv::Mat1f ground;
    cv::Mat1b seen;

    /// How far to shift the frame's pixels so that they lie on the ground, which may be darker or
    /// brighter. It should be a pixel or two.
    cv::Vec2d findShift(const cv::Mat& pixels);

    /// Shifts the pixels. What comes into view repeats the border.
    void shift(cv::Mat& pixels, const cv::Vec2d& by);

private:
    cv::Mat1f _gradientX;
    cv::Mat1f _gradientY;
    cv::Mat1f _difference;
    cv::Mat1b _inside;
    cv::Mat1b _outside;
    cv::Mat _shifted;
};

}  // namespace quarnel::vision::objects
