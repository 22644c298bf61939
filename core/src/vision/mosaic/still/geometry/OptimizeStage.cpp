#include "core/src/vision/mosaic/still/geometry/OptimizeStage.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <limits>
#include <ranges>

#include "core/src/base/text/Format.h"
#include "core/src/vision/mosaic/still/geometry/Adjustment.h"
#include "core/src/vision/mosaic/still/geometry/ClusterGraph.h"
#include "core/src/vision/mosaic/still/geometry/ClusterLoop.h"
#include "core/src/vision/mosaic/still/geometry/GlobalAlignment.h"
#include "core/src/vision/mosaic/still/geometry/PositionCheck.h"
#include "core/src/vision/mosaic/still/job/LocalFrame.h"
#include "libs/multiview/tmv_homogeneous.h"
#include "libs/numerics/tnl_exception.h"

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
    if (!job.getFirstRecord().hasPosition()) return {};
    const LocalFrame frame(*getPosition(job.getFirstRecord()), job.getGeodesy());
    CameraPlaces priors;
    std::vector<tnl_vector_2> known;
    for (const int image : cluster.images) {
        priors.emplace_back();
        if (const auto position = getPosition(job.results.images.records[image])) {
            // East and south turn the same way as an image's x and y; east and north do not.
            const tnl_vector_3 enu = frame.toENU(*position);
            priors.back() = known.emplace_back(enu.x(), -enu.y());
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

std::vector<tnl_matrix_3x3> align(int imageCount, std::span<const PairTransform> transforms,
                                  const CameraPlaces& priors) {
    std::vector<tnl_matrix_3x3> similarities;
    if (!priors.empty()) similarities = GlobalAlignment::alignWithPositions(transforms, priors);
    if (priors.empty() || !haveSimilarScales(similarities))
        similarities = GlobalAlignment::align(imageCount, transforms);
    return GlobalAlignment::makeRigid(transforms, similarities);
}

/// How far an alignment moves the middle of a pair's first image from where the pair puts it.
double measureMisclosure(const PairTransform& pair, std::span<const tnl_matrix_3x3> alignment) {
    const tnl_matrix_3x3 error = alignment[pair.second] * alignment[pair.first].inverse() - pair.T;
    constexpr double kRadius = 0.5;
    return error.col(2).norm() + kRadius * error.col(0).norm();
}

/// From the mosaic to normalised coordinates. The pairs that the others contradict are no longer
/// accepted afterwards; as those lie on loops, the cluster stays whole.
std::vector<tnl_matrix_3x3> alignCluster(MosaicJob& job, const StageLog& log,
                                         const Cluster& cluster) {
    const tnl_matrix_3x3 N = makeNormalisingTransform(job.getFirstRecord());
    std::vector<PairTransform> transforms;
    for (const MatchedPair& pair : getCorrectedPairs(job, cluster)) {
        transforms.push_back(
            {pair.first, pair.second, N * estimatePairRigidTransform(pair) * N.inverse()});
    }
    const PositionCheck positions(transforms, findPriors(job, cluster));
    while (true) {
        const auto alignment =
            align(static_cast<int>(cluster.images.size()), transforms, positions.getSoundPlaces());
        const auto misclosure = [&](const PairTransform& pair) {
            return measureMisclosure(pair, alignment);
        };
        const double largest = std::ranges::max(transforms | std::views::transform(misclosure));
        if (!(largest > kLargestMisclosure) || job.context.isAborted()) return alignment;

        // A wrong pair bends those around it as much as itself, and several bend them more. So the
        // positions, which tell them apart, count twice.
        const auto worst = std::ranges::max_element(transforms, {}, [&](const PairTransform& pair) {
            return misclosure(pair) * std::pow(kPositionTolerance + positions.getError(pair), 2);
        });
        const int first = cluster.images[worst->first], second = cluster.images[worst->second];
        log.info(
            formatText("Dropping the pair (%i, %i), which the others contradict", first, second));
        std::erase_if(job.results.acceptedPairs, [&](const MatchedPair& pair) {
            return pair.first == first && pair.second == second;
        });
        transforms.erase(worst);
    }
}

void optimizeCluster(MosaicJob& job, const StageLog& log, Cluster& cluster) {
    const std::vector<tnl_matrix_3x3> alignment = alignCluster(job, log, cluster);
    const auto key = makeClusterKey(job, cluster, "OptimizeClusters",
                                    formatText("%g,", job.settings.fixedRadialCoefficient));
    std::vector<tnl_matrix_3x3> homographies;
    double k = 0;
    if (!job.cache.loadClusterHomographies(key, homographies, k) ||
        homographies.size() != cluster.images.size()) {
        const ImageMetadata& record = job.getFirstRecord();
        const tnl_matrix_3x3 N = makeNormalisingTransform(record);
        homographies = alignment;
        k = adjustHomographies(job, log, cluster, homographies);
        if (job.context.isAborted()) return;
        for (tnl_matrix_3x3& H : homographies) H = N.inverse() * H * N;
        chooseReferenceFrame(homographies, record.width, record.height);
        for (const tnl_matrix_3x3& H : homographies) tnl_require(H.allFinite());
        job.cache.saveClusterHomographies(key, homographies, k);
    }
    cluster.geometry.cameras = toCameras(homographies);
    cluster.geometry.radialCoefficient = k;
    cluster.geometryKey = key.text;
    cluster.homographies = std::move(homographies);
}

/// The area of the box around an image's footprint.
double measureFootprint(const tnl_matrix_3x3& imageToFrame, double width, double height) {
    Eigen::AlignedBox2d box;
    for (const double x : {0.0, width}) {
        for (const double y : {0.0, height}) box.extend(tmv_transfer(imageToFrame, {x, y}));
    }
    return box.volume();
}

}  // namespace

int chooseReferenceFrame(std::vector<tnl_matrix_3x3>& homographies, double width, double height) {
    std::vector<tnl_matrix_3x3> inverses;
    for (const tnl_matrix_3x3& H : homographies) inverses.push_back(H.inverse());

    int reference = 0;
    double leastRatio = std::numeric_limits<double>::infinity();
    for (int candidate = 0; candidate < std::ssize(homographies); ++candidate) {
        std::vector<double> areas;
        for (const tnl_matrix_3x3& G : inverses)
            areas.push_back(measureFootprint(homographies[candidate] * G, width, height));
        const auto [smallest, largest] = std::ranges::minmax(areas);
        if (largest / smallest < leastRatio) {
            leastRatio = largest / smallest;
            reference = candidate;
        }
    }
    for (tnl_matrix_3x3& H : homographies) {
        H *= inverses[reference];
        H /= std::cbrt(H.determinant());
    }
    homographies[reference].setIdentity();
    return reference;
}

Result optimizeClusters(MosaicJob& job) {
    const StageLog log{job.context, "optimizeClustersThread"};
    log.info("Optimizing mosaics");
    const int imageCount = static_cast<int>(job.results.keys.size());
    std::vector<Cluster>& clusters = job.results.clusters;
    clusters = extractClusters(imageCount, job.results.acceptedPairs, imageCount == 2 ? 2 : 3);

    forEachCluster(job, log, [&](Cluster& cluster) {
        try {
            optimizeCluster(job, log, cluster);
        } catch (const tnl_exception&) {
            log.error("Failed to optimize the cluster of " +
                      job.results.images.paths[cluster.images.front()]);
        }
    });
    std::erase_if(clusters, [](const Cluster& cluster) { return cluster.homographies.empty(); });
    if (clusters.size() > 1)
        log.warning(formatText("The images form %zu separate mosaics", clusters.size()));
    for (int image = 0; image < imageCount && !job.context.isAborted(); ++image) {
        const auto hasImage = [&](const Cluster& cluster) {
            return std::ranges::binary_search(cluster.images, image);
        };
        if (std::ranges::none_of(clusters, hasImage))
            log.warning("The image " + job.results.images.paths[image] + " joins no mosaic");
    }
    return clusters.empty() ? Facade::NO_CLUSTERS : Facade::SUCCESS;
}

}  // namespace quarnel::vision::sim
