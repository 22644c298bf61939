#pragma once

#include <opencv2/core.hpp>

#include "libs/matching/features/MatchSet.h"

namespace Tarrow {

/// Pairs blocks of one picture with what looks most like them in another, wherever that lies. It
/// takes pictures in which noise hides single corners. Many pairs are wrong.
///
/// The pictures are of a `level` of their pyramids. Only `area` counts, where `mask` is 255; an
/// empty one leaves out none.
Tessel::MatchSet2ViewPtr matchBlocks(const cv::Mat& a, const cv::Mat& b, const cv::Rect& area,
                                     const cv::Mat& mask, int level);

}  // namespace Tarrow
