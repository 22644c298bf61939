#include "core/src/vision/mosaic/still/geometry/OptimizeStage.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <limits>

#include "core/src/base/text/Format.h"
#include "core/src/vision/mosaic/still/geometry/Adjustment.h"
#include "core/src/vision/mosaic/still/geometry/ClusterGraph.h"
#include "core/src/vision/mosaic/still/geometry/ClusterLoop.h"
#include "core/src/vision/mosaic/still/geometry/GlobalAlignment.h"
#include "core/src/vision/mosaic/still/job/LocalFrame.h"
#include "libs/multiview/tmv_homogeneous.h"
#include "libs/numerics/tnl_exception.h"

namespace quarnel::vision::sim {
namespace {

/// An alignment whose images differ more in scale than this was misled by its positions.
constexpr double kLargestScaleRatio = 1.5;

using Priors = std::vector<std::optional<tnl_vector_2>>;

/// The cameras' positions at a spread of 1; none unless there is a spread.
Priors findPriors(const MosaicJob& job, const Cluster& cluster) {
    if (!job.getFirstRecord().hasPosition()) return {};
    const LocalFrame frame(*getPosition(job.getFirstRecord()), job.getGeodesy());
    Priors priors;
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

std::vector<tnl_matrix_3x3> alignCluster(const MosaicJob& job, const Cluster& cluster, const tnl_matrix_3x3& N) {
    std::vector<PairTransform> transforms;
    for (const MatchedPair& pair : getClusterPairs(cluster, job.results.acceptedPairs)) {
        transforms.push_back({pair.first, pair.second, N * estimatePairRigidTransform(pair) * N.inverse()});
    }
    if (const Priors priors = findPriors(job, cluster); !priors.empty()) {
        const auto similarities = GlobalAlignment::alignWithPositions(transforms, priors);
        if (haveSimilarScales(similarities)) return similarities;
        if (getenv("DBG")) fprintf(stderr, "FALLBACK\n"); //DBG
    }
    return GlobalAlignment::align(static_cast<int>(cluster.images.size()), transforms);
}

void optimizeCluster(const MosaicJob& job, const StageLog& log, Cluster& cluster) {
    const auto key = makeClusterKey(job, cluster, "OptimizeClusters",
                                    formatText("%g,", job.settings.fixedRadialCoefficient));
    std::vector<tnl_matrix_3x3> homographies;
    double k = 0;
    if (!job.cache.loadClusterHomographies(key, homographies, k) || homographies.size() != cluster.images.size()) {
        const ImageMetadata& record = job.getFirstRecord();
        const tnl_matrix_3x3 N = makeNormalisingTransform(record);
        homographies = alignCluster(job, cluster, N);
        k = adjustHomographies(job, log, cluster, homographies);
        if (job.context.isAborted()) return;
        for (tnl_matrix_3x3& H : homographies) H = N.inverse() * H * N;
        chooseReferenceFrame(homographies, record.width, record.height);
        for (const tnl_matrix_3x3& H : homographies) tnl_require(H.allFinite());
        job.cache.saveClusterHomographies(key, homographies, k);
    }
    cluster.geometry.cameras = toCameras(homographies);
    cluster.geometry.radialCoefficient = k;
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
        for (const tnl_matrix_3x3& G : inverses) areas.push_back(measureFootprint(homographies[candidate] * G, width, height));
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
            log.error("Failed to optimize the cluster of " + job.results.images.paths[cluster.images.front()]);
        }
    });
    std::erase_if(clusters, [](const Cluster& cluster) { return cluster.homographies.empty(); });
    return clusters.empty() ? Facade::NO_CLUSTERS : Facade::SUCCESS;
}

}  // namespace quarnel::vision::sim
