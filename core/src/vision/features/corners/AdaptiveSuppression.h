#pragma once

#include <opencv2/core.hpp>
#include <vector>

#include "core/src/vision/features/corners/CornerRanking.h"

namespace quarnel::vision {

/// A strength for pixels that are no candidates.
inline constexpr float kNoCandidate = -1;

/// The `count` pixels of a region that lie farthest from a clearly stronger one, farthest first and
/// otherwise row by row. Their values are those squared distances.
std::vector<CornerCandidate> findMostIsolated(const cv::Mat_<float>& strengths, std::size_t count);

}  // namespace quarnel::vision
