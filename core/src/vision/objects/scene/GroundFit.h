#pragma once

#include <opencv2/core.hpp>

namespace quarnel::vision::objects {

/// Lays frames on ground that has been seen before, to a fraction of a pixel. Its images are kept
/// between frames for their memory only.
class GroundFit {
public:
    /// The ground about where the next frame shows it, and 255 where it has been seen.
    cv::Mat1f ground;
    cv::Mat1b seen;

    /// The homography that lays the frame's pixels on the ground, which may be darker or brighter.
    /// It should move none by more than a few pixels. Dull ground is only shifted, turned and
    /// grown.
    cv::Matx33d find(const cv::Mat& pixels);

private:
    struct Difference {
        double light;   ///< How much brighter the frame is than the ground.
        double spread;  ///< By how much the pixels differ otherwise.
    };
    Difference compare(const cv::Mat& pixels) const;

    cv::Mat1f _across;
    cv::Mat1f _down;
    cv::Mat1b _inside;
    cv::Mat _moved;
};

cv::Point2d moved(const cv::Matx33d& transform, const cv::Point2d& point);

/// How far the second transform takes a corner of the frame from where the first one does.
double distance(const cv::Matx33d& first, const cv::Matx33d& second, const cv::Size& frame);

}  // namespace quarnel::vision::objects
