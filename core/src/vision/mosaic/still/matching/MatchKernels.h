#pragma once

#include <span>
#include <vector>

#include "core/src/vision/mosaic/still/input/MosaicCache.h"

// From two lists of features to their correspondences. Only features of one level match. A
// homography maps the first image to the second, and a threshold is in pixels.
namespace quarnel::vision::sim {

using Features = std::span<const tic_feature>;

/// The features that are each other's nearest, by less than `ratio` times the mean distance of
/// their second nearest.
std::vector<Match> matchFeaturesUnguided(Features a, Features b, double ratio);

struct PairHomography {
    tnl_matrix_3x3 H;
    /// Empty when no homography was found.
    std::vector<Match> inliers;
};
PairHomography fitPairHomography(Features a, Features b, std::span<const Match> matches,
                                 double threshold);

/// The features that are each other's nearest among those that `H` brings together. Refines `H`.
std::vector<Match> matchFeaturesGuided(Features a, Features b, tnl_matrix_3x3& H, double threshold);

/// Leaves out what `H` brings together only by chance, as it does on water: the matches that lie
/// off in another way than all of their nearest neighbours.
std::vector<Match> dropChanceMatches(Features a, Features b, const tnl_matrix_3x3& H,
                                     double threshold, std::span<const Match> matches);

/// How many features `H` maps strictly inside an image of that size.
int countFeaturesInOverlap(Features features, const tnl_matrix_3x3& H, int width, int height);

/// Moves the features to where a lens without distortion would see them, if there is such a place.
void correctRadialDistortion(std::span<tic_feature> features, int width, int height, double aspect,
                             double k);

inline tnl_vector_2 positionOf(const tic_feature& feature) {
    return {feature.x, feature.y};
}

}  // namespace quarnel::vision::sim
