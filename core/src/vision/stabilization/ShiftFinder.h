#pragma once

#include <cstddef>
#include <opencv2/core.hpp>
#include <vector>

namespace quarnel::vision::stabilization {

/// How far the largest parts of a picture may have moved since the one before, in pixels and with
/// the likeliest shift first. Both have one size, one channel of 8 bits, and a mean near 128.
std::vector<cv::Point2d> findShifts(const cv::Mat& before, const cv::Mat& now, std::size_t count);

}  // namespace quarnel::vision::stabilization
