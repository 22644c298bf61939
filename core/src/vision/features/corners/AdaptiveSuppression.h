#pragma once

#include <opencv2/core.hpp>
#include <vector>

namespace quarnel::vision {

/// A pixel of a region, with the strength of the corner there.
struct CornerCandidate {
    double value;
    int x;
    int y;
};

/// A strength for pixels that are no candidates.
inline constexpr float kNoCandidate = -1;

/// The `count` pixels of a region that lie farthest from a clearly stronger one, farthest first and
/// otherwise row by row. Their values are those squared distances.
std::vector<CornerCandidate> findMostIsolated(const cv::Mat_<float>& strengths, std::size_t count);

}  // namespace quarnel::vision
