#include "core/src/vision/mosaic/still/geometry/ClusterAlignment.h"

#include <Eigen/LU>
#include <algorithm>
#include <ranges>

#include "core/src/base/text/Format.h"
#include "core/src/vision/mosaic/still/geometry/Adjustment.h"
#include "core/src/vision/mosaic/still/geometry/ClusterGraph.h"
#include "core/src/vision/mosaic/still/geometry/ClusterLoop.h"
#include "core/src/vision/mosaic/still/geometry/GainBalancer.h"
#include "core/src/vision/mosaic/still/geometry/GlobalAlignment.h"
#include "core/src/vision/mosaic/still/geometry/PositionCheck.h"
#include "core/src/vision/mosaic/still/matching/PairSelection.h"
#include "libs/multiview/tmv_homogeneous.h"

namespace quarnel::vision::sim {
namespace {

/// An alignment whose images differ more in scale than this was misled by its positions.
constexpr double kLargestScaleRatio = 1.5;

/// In image widths. Tilt and relief explain less; this much, and a pair has matched things that
/// only look alike.
constexpr double kLargestMisclosure = 0.25;

/// In image widths. A tilt of a few degrees moves a view as far from the place below its camera.
constexpr double kPositionTolerance = 0.1;

/// The cameras' positions at a spread of 1; none unless there is a spread.
CameraPlaces findPriors(const MosaicJob& job, const Cluster& cluster) {
    const auto places = findCameraPlaces(job.results.images.records, job.getGeodesy());
    CameraPlaces priors;
    std::vector<tnl_vector_2> known;
    for (const int image : cluster.images) {
        priors.emplace_back();
        // East and south turn the same way as an image's x and y; east and north do not.
        if (const auto& place = places[image]) {
            priors.back() = known.emplace_back(place->x(), -place->y());
        }
    }
    const auto [centroid, radius] = tmv_spread_of(known);
    if (!(radius > 0)) return {};
    for (std::optional<tnl_vector_2>& prior : priors) {
        if (prior) *prior = (*prior - centroid) / radius;
    }
    return priors;
}

bool haveSimilarScales(const std::vector<tnl_matrix_3x3>& similarities) {
    const auto scaleOf = [](const tnl_matrix_3x3& S) { return std::hypot(S(0, 0), S(0, 1)); };
    const auto [least, most] = std::ranges::minmax_element(similarities, {}, scaleOf);
    return scaleOf(*most) < kLargestScaleRatio * scaleOf(*least);
}

std::vector<tnl_matrix_3x3> align(const Cluster& cluster, std::span<const PairTransform> transforms,
                                  const CameraPlaces& priors) {
    const int imageCount = static_cast<int>(cluster.images.size());
    std::vector<tnl_matrix_3x3> similarities;
    if (!priors.empty()) similarities = GlobalAlignment::alignWithPositions(transforms, priors);
    if (priors.empty() || !haveSimilarScales(similarities)) {
        similarities = GlobalAlignment::align(imageCount, transforms);
    }
    return GlobalAlignment::makeRigid(transforms, similarities);
}

/// How far an alignment moves the middle of a pair's first image from where the pair puts it.
double measureMisclosure(const PairTransform& pair, std::span<const tnl_matrix_3x3> alignment) {
    const tnl_matrix_3x3 error = alignment[pair.second] * alignment[pair.first].inverse() - pair.T;
    constexpr double kRadius = 0.5;
    return error.col(2).norm() + kRadius * error.col(0).norm();
}

/// How much a pair counts that errs by so much.
double weigh(double error, double tolerance) {
    constexpr double kLeastWeight = 0.01;  // keeps the cluster connected
    return std::max(kLeastWeight, 1 / (1 + std::pow(error / tolerance, 2)));
}

/// How much higher up than usual each image was taken, by the scales of the pairs. All 1 unless
/// some differ by more than tilts explain.
std::vector<double> findHeights(const std::vector<MatchedPair>& pairs, int imageCount) {
    constexpr double kLargestTiltRatio = 1.25;
    constexpr double kPriorWeight = 0.01;
    std::vector<GainBalancer::PairRatio> ratios;
    bool areAlike = true;
    for (const MatchedPair& pair : pairs) {
        const double ratio =
            tmv_spread_of(pair.firstPoints).radius / tmv_spread_of(pair.secondPoints).radius;
        ratios.push_back({pair.first, pair.second, 1 / ratio});
        areAlike = areAlike && std::max(ratio, 1 / ratio) < kLargestTiltRatio;
    }
    if (areAlike) return std::vector<double>(imageCount, 1);
    return GainBalancer::solveGains(imageCount, ratios, kPriorWeight);
}

/// The pairs of a cluster as if all images had been taken from one height.
struct LevelledPairs {
    LevelledPairs(const MosaicJob& job, const Cluster& cluster) {
        std::vector<MatchedPair> pairs = getCorrectedPairs(job, cluster);
        heights = findHeights(pairs, static_cast<int>(cluster.images.size()));
        const tnl_matrix_3x3 N = makeNormalisingTransform(job.getFrame());
        for (MatchedPair& pair : pairs) {
            for (auto& p : pair.firstPoints) p = heights[pair.first] * tmv_transfer(N, p);
            for (auto& p : pair.secondPoints) p = heights[pair.second] * tmv_transfer(N, p);
            transforms.push_back({pair.first, pair.second, estimatePairRigidTransform(pair)});
        }
    }

    std::vector<double> heights;
    std::vector<PairTransform> transforms;
};

MatchedPair dropPair(MosaicJob& job, const StageLog& log, const Cluster& cluster,
                     const PairTransform& dropped) {
    const int first = cluster.images[dropped.first], second = cluster.images[dropped.second];
    log.info(formatText("Dropping the pair (%i, %i), which the others contradict", first, second));
    std::vector<MatchedPair>& pairs = job.results.acceptedPairs;
    const auto found = std::ranges::find_if(pairs, [&](const MatchedPair& pair) {
        return pair.first == first && pair.second == second;
    });
    MatchedPair pair = std::move(*found);
    pairs.erase(found);
    return pair;
}

}  // namespace

std::vector<MatchedPair> dropLookAlikes(MosaicJob& job, const StageLog& log,
                                        const Cluster& cluster) {
    std::vector<PairTransform> transforms = LevelledPairs(job, cluster).transforms;
    const PositionCheck positions(transforms, findPriors(job, cluster));
    std::vector<double> misclosures(transforms.size());
    const auto measureAll = [&] {
        const auto alignment = align(cluster, transforms, positions.getSoundPlaces());
        std::ranges::transform(transforms, misclosures.begin(), [&](const PairTransform& pair) {
            return measureMisclosure(pair, alignment);
        });
    };
    measureAll();
    if (!(std::ranges::max(misclosures) > kLargestMisclosure)) return {};

    std::vector<double> trust;
    for (PairTransform& pair : transforms) {
        pair.weight = weigh(positions.getError(pair), 2 * kPositionTolerance);
        trust.push_back(pair.weight);
    }
    constexpr double kTightening = 1.3;
    for (double tolerance = 2 * kLargestMisclosure;
         tolerance > kLargestMisclosure / 2 && !job.context.isAborted(); tolerance /= kTightening) {
        measureAll();
        for (std::size_t i = 0; i < transforms.size(); ++i) {
            transforms[i].weight = trust[i] * weigh(misclosures[i], tolerance);
        }
    }
    std::vector<MatchedPair> dropped;
    for (std::size_t i = 0; i < transforms.size(); ++i) {
        if (misclosures[i] > kLargestMisclosure) {
            dropped.push_back(dropPair(job, log, cluster, transforms[i]));
        }
    }
    return dropped;
}

std::vector<tnl_matrix_3x3> alignCluster(const MosaicJob& job, const Cluster& cluster) {
    const auto [heights, transforms] = LevelledPairs(job, cluster);
    const PositionCheck positions(transforms, findPriors(job, cluster));
    std::vector<tnl_matrix_3x3> alignment = align(cluster, transforms, positions.getSoundPlaces());
    for (std::size_t i = 0; i < alignment.size(); ++i) {
        alignment[i].topRows<2>() /= heights[i];
    }
    return alignment;
}

}  // namespace quarnel::vision::sim
