#pragma once

#include <opencv2/core.hpp>

namespace quarnel::vision::stabilization {

/// Between the pixels of a picture and those of its half-size copy.
inline const cv::Matx33d kHalve(0.5, 0, -0.25, 0, 0.5, -0.25, 0, 0, 1);
inline const cv::Matx33d kDouble(2, 0, 0.5, 0, 2, 0.5, 0, 0, 1);

}  // namespace quarnel::vision::stabilization
