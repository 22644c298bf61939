#pragma once

#include <optional>
#include <span>
#include <vector>

#include "core/src/vision/mosaic/still/job/MosaicJob.h"

namespace quarnel::vision::sim {

/// The body of the stage `BALANCE_GAINS`: a gain for each image that makes overlaps agree.
Result balanceGains(MosaicJob& job);

namespace GainBalancer {

/// How much brighter `b` is than `a`, where `H` maps `a` into it. Nothing when too little of their
/// overlap is well exposed.
std::optional<double> estimateGainRatio(const tic_grey_image& a, const tic_grey_image& b,
                                        const tnl_matrix_3x3& H);

struct PairRatio {
    int first;
    int second;
    /// The brightness of the second image over that of the first.
    double ratio;
};

/// Least squares in the logarithms, where `lambda` draws each gain to 1.
std::vector<double> solveGains(int imageCount, std::span<const PairRatio> ratios, double lambda);

}  // namespace GainBalancer

}  // namespace quarnel::vision::sim
