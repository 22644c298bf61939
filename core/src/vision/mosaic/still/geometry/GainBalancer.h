#pragma once

#include <optional>
#include <span>
#include <vector>

#include "core/src/vision/mosaic/still/job/MosaicJob.h"

namespace quarnel::vision::sim {

/// The body of the stage `BALANCE_GAINS`: a gain for each image and a falloff for each lens that
/// make overlaps agree.
Result balanceGains(MosaicJob& job);

namespace GainBalancer {

/// A place that two images show.
struct Sample {
    /// From the middle of each image, as `Falloff` counts them.
    double firstSquaredDistance;
    double secondSquaredDistance;
    /// The brightness in the second image over that in the first.
    double ratio;
};

/// Places in `a`, which `H` maps into `b`. None when too little of the overlap is well exposed.
std::vector<Sample> sampleOverlap(const tic_grey_image& a, const tic_grey_image& b,
                                  const tnl_matrix_3x3& H);

/// How much brighter `b` is than `a`.
std::optional<double> estimateGainRatio(const tic_grey_image& a, const tic_grey_image& b,
                                        const tnl_matrix_3x3& H);

/// The samples of a pair, and the numbers of its lenses.
struct LensPair {
    int first;
    int second;
    std::vector<Sample> samples;
};

/// The falloff of each lens. None for one that darkens the corners by less than can be told from
/// the changing light on the ground.
std::vector<Falloff> solveFalloffs(int lensCount, std::span<const LensPair> pairs);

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
