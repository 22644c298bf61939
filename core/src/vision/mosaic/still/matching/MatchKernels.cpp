/*
 * Turns two feature lists into matches and a homography in steps that build on each other.
 * Unguided matching compares descriptors alone, a robust fit takes a first homography from the
 * result, and guided matching then searches only near where that homography puts each feature. A
 * last filter drops matches whose error agrees with no neighbour's. Matches are index pairs into
 * the two lists, so the lists must keep their order from step to step.
 */
#include "core/src/vision/mosaic/still/matching/MatchKernels.h"

#include <Eigen/LU>
#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <map>

#include "core/src/vision/mosaic/still/matching/DescriptorGrid.h"
#include "libs/imagecore/features/tic_space_buckets.h"
#include "libs/multiview/estimation/tmv_fit_H_sampson.h"
#include "libs/multiview/estimation/tmv_msac.h"
#include "libs/multiview/tmv_radial_div_uu.h"
#include "libs/multiview/tmv_sampson_metrics.h"

namespace quarnel::vision::sim {
namespace {

constexpr double kHomographyConfidence = 0.99999;
/// The squared distance from which two descriptors show different things.
constexpr int kDescriptorDistanceLimit = 24000;
constexpr int kMostGuidedPasses = 10;
constexpr int kUnmatched = -1;

std::map<int, std::vector<int>> groupByLevel(Features features) {
    std::map<int, std::vector<int>> levels;
    for (int i = 0; i < std::ssize(features); ++i) levels[features[i].level].push_back(i);
    return levels;
}

struct Correspondences {
    // Keeps the order of `matches`, so that entry n of both lists belongs to match n.
    // `fitPairHomography` relies on this.
    Correspondences(Features a, Features b, std::span<const Match> matches) {
        for (const auto& [i, k] : matches) {
            first.emplace_back(a[i].x, a[i].y, 1);
            second.emplace_back(b[k].x, b[k].y, 1);
        }
    }

    std::vector<tnl_vector_3> first, second;
};

/// Finds, in one list, the partner of a feature of the other.
class GuidedSearch {
public:
    // Keeps only a view of the features, so the list must outlive the search.
    GuidedSearch(Features features, double threshold)
        : _features(features),
          _threshold(threshold),
          _grid(toPoints(features), static_cast<float>(threshold)) {}

    // `H` must lead from the feature's image to the image of this list. Each call writes to
    // `_candidates`, so one object cannot serve two threads at once.
    int findPartner(const tic_feature& feature, const tnl_matrix_3x3& H) {
        _grid.query(tmv_transfer(H, positionOf(feature)).cast<float>(), _candidates);
        // Starting at the limit refuses a descriptor at a distance of 24000 or more, even if it is
        // the only candidate.
        int partner = kUnmatched, least = kDescriptorDistanceLimit;
        for (const int candidate : _candidates) {
            if (_features[candidate].level != feature.level) continue;
            const int distance = featureDistance(feature, _features[candidate]);
            if (distance < least) std::tie(partner, least) = std::pair(candidate, distance);
        }
        if (partner == kUnmatched) return kUnmatched;
        // Only the candidate with the nearest descriptor is measured. If it lies too far off, the
        // feature stays unmatched, and the second best gets no chance.
        const double error = tmv_H_sampson_metric(H).euclidean_error(
            positionOf(feature), positionOf(_features[partner]));
        return error < _threshold * _threshold ? partner : kUnmatched;
    }

private:
    static std::vector<tic_space_buckets::point> toPoints(Features features) {
        std::vector<tic_space_buckets::point> points;
        for (const tic_feature& feature : features) {
            points.push_back(positionOf(feature).cast<float>());
        }
        return points;
    }

    Features _features;
    double _threshold;
    tic_space_buckets _grid;
    std::vector<int> _candidates;
};

}  // namespace

std::vector<Match> matchFeaturesUnguided(Features a, Features b, double ratio) {
    std::vector<Match> matches;
    // Not const, because the lookup below adds an empty list for a level that `b` lacks.
    auto levelsOfB = groupByLevel(b);
    for (const auto& [level, inA] : groupByLevel(a)) {
        const DescriptorGrid gridA(a, inA), gridB(b, levelsOfB[level]);
        for (const int i : inA) {
            const auto forward = gridB.findBestTwo(a[i]);
            if (forward.index == kUnmatched) continue;
            const auto backward = gridA.findBestTwo(b[forward.index]);
            // The distances are squared, so their roots are compared. With roots of 90 for the
            // best and 120 and 140 for the second ones, the mean is 130, and a ratio of 0.75
            // accepts the match, as 90 < 97.5.
            const double meanSecond = (std::sqrt(forward.second) + std::sqrt(backward.second)) / 2;
            if (backward.index == i && std::sqrt(forward.best) < ratio * meanSecond) {
                matches.emplace_back(i, forward.index);
            }
        }
    }
    return matches;
}

PairHomography fitPairHomography(Features a, Features b, std::span<const Match> matches,
                                 double threshold) {
    const Correspondences points(a, b, matches);
    tmv_msac_H estimator;
    estimator.set_correspondences(points.first, points.second);
    estimator.set_refine(true);
    estimator.set_threshold(threshold * threshold);
    estimator.set_confidence(kHomographyConfidence);
    estimator.run();

    PairHomography fit{estimator.model(), {}};
    // The flags are in the order of the correspondences, which is that of `matches`.
    for (std::size_t i = 0; i < estimator.inliers().size(); ++i) {
        if (estimator.inliers()[i]) fit.inliers.push_back(matches[i]);
    }
    return fit;
}

// Matches with `H`, fits `H` to the matches, and repeats until their number stays the same, for at
// most ten passes. `H` must be invertible and is changed in place.
std::vector<Match> matchFeaturesGuided(Features a, Features b, tnl_matrix_3x3& H,
                                       double threshold) {
    GuidedSearch inA(a, threshold), inB(b, threshold);
    std::vector<Match> matches;
    for (int pass = 0; pass < kMostGuidedPasses; ++pass) {
        const std::size_t previous = matches.size();
        const tnl_matrix_3x3 inverse = H.inverse();
        matches.clear();
        for (int i = 0; i < std::ssize(a); ++i) {
            const int k = inB.findPartner(a[i], H);
            // The check in both directions also ensures that no feature of `b` is in two matches.
            if (k != kUnmatched && inA.findPartner(b[k], inverse) == i) matches.emplace_back(i, k);
        }
        // A homography needs at least four matches. Leaving here keeps the `H` that these matches
        // were found with.
        if (matches.size() == previous || matches.size() < 4) break;
        const Correspondences points(a, b, matches);
        tmv_fit_H_sampson(points.first, points.second, H);
    }
    return matches;
}

std::vector<Match> dropChanceMatches(Features a, Features b, const tnl_matrix_3x3& H,
                                     double threshold, std::span<const Match> matches) {
    constexpr std::size_t kNeighbours = 3;
    // So near, three chance errors come in one case of twelve.
    const double largestDifference = std::max(threshold / 6, 2.0);
    std::vector<tnl_vector_2> places, errors;
    for (const auto& [i, k] : matches) {
        places.push_back(positionOf(a[i]));
        errors.push_back(tmv_transfer(H, places.back()) - positionOf(b[k]));
    }
    std::vector<Match> kept;
    for (std::size_t m = 0; m < matches.size(); ++m) {
        // Squared distances and indices, the nearest first.
        std::array<std::pair<double, std::size_t>, kNeighbours + 1> nearest;
        // A slot that still holds `m` itself means that there is no such neighbour, so a match
        // without any others is dropped.
        nearest.fill({std::numeric_limits<double>::infinity(), m});
        for (std::size_t n = 0; n < matches.size(); ++n) {
            const double distance = (places[n] - places[m]).squaredNorm();
            if (n == m || distance >= nearest[kNeighbours - 1].first) continue;
            // The fourth slot is spare: a nearer neighbour enters there, and sorting moves it into
            // the first three and the old third out.
            nearest.back() = {distance, n};
            std::ranges::sort(nearest);
        }
        const bool isConfirmed =
            std::any_of(nearest.begin(), nearest.end() - 1, [&](const auto& neighbour) {
                const std::size_t n = neighbour.second;
                return n != m && (errors[n] - errors[m]).norm() < largestDifference;
            });
        if (isConfirmed) kept.push_back(matches[m]);
    }
    return kept;
}

int countFeaturesInOverlap(Features features, const tnl_matrix_3x3& H, int width, int height) {
    return static_cast<int>(std::ranges::count_if(features, [&](const tic_feature& feature) {
        const tnl_vector_2 p = tmv_transfer(H, positionOf(feature));
        return 0 < p.x() && p.x() < width && 0 < p.y() && p.y() < height;
    }));
}

void correctRadialDistortion(std::span<tic_feature> features, int width, int height, double aspect,
                             double k) {
    tmv_radial_div_uu lens;
    lens.set(width / 2.0, height / 2.0, k, width, height, width * aspect, height);
    for (tic_feature& feature : features) {
        lens.undistort(feature.x, feature.y, feature.x, feature.y);
        // The position within the feature's pyramid level has to follow the corrected one: x = 100
        // at level 2 becomes 100 / 4 = 25.
        feature.level_x = std::ldexp(feature.x, -feature.level);
        feature.level_y = std::ldexp(feature.y, -feature.level);
    }
}

}  // namespace quarnel::vision::sim
