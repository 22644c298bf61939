/*
 * Turns accepted image pairs into clusters with one homography per image, and warns of results
 * that may be wrong. optimizeClusters() first lets look-alike pairs be dropped, forms the clusters
 * again, and then aligns and adjusts them, or takes the adjusted homographies from the cache.
 * Clusters left without homographies are removed before the warnings are worked out. Those compare
 * the pair counts from before the dropping with the ones that remain, so the first count must be
 * taken at the very start. The homographies lead from a common frame, that of the reference image,
 * to the images.
 */
#include "core/src/vision/mosaic/still/geometry/OptimizeStage.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>
#include <iterator>
#include <limits>
#include <numbers>

#include "core/src/base/text/Format.h"
#include "core/src/vision/mosaic/still/geometry/Adjustment.h"
#include "core/src/vision/mosaic/still/geometry/ClusterAlignment.h"
#include "core/src/vision/mosaic/still/geometry/ClusterGraph.h"
#include "core/src/vision/mosaic/still/geometry/ClusterLoop.h"
#include "libs/multiview/tmv_homogeneous.h"
#include "libs/numerics/tnl_exception.h"
#include "libs/numerics/tnl_median.h"

namespace quarnel::vision::sim {
namespace {

// Writes to the cluster only at the end, so an abort or an exception on the way leaves its
// homographies as they were, and optimizeClusters() removes it if they are empty.
void optimizeCluster(MosaicJob& job, const StageLog& log, Cluster& cluster) {
    const std::vector<tnl_matrix_3x3> alignment = alignCluster(job, cluster);
    const auto key = makeClusterKey(job, cluster, "OptimizeClusters",
                                    formatText("%g,", job.settings.fixedRadialCoefficient));
    std::vector<tnl_matrix_3x3> homographies;
    std::vector<double> radialCoefficients;
    // A cached entry with a different number of homographies than the cluster has images counts as
    // a miss and is computed again.
    if (!job.cache.loadClusterHomographies(key, homographies, radialCoefficients) ||
        homographies.size() != cluster.images.size()) {
        const ImageSize& frame = job.getFrame();
        const tnl_matrix_3x3 N = makeNormalisingTransform(frame);
        homographies = alignment;
        radialCoefficients = adjustHomographies(job, log, cluster, homographies);
        if (job.context.isAborted()) return;
        // The adjustment works in normalised coordinates. N goes from pixels to these and its
        // inverse goes back, so the product maps pixels to pixels.
        for (tnl_matrix_3x3& H : homographies) H = N.inverse() * H * N;
        chooseReferenceFrame(homographies, frame.width, frame.height);
        // Checked ahead of the save, so that values that are not finite do not get into the cache.
        for (const tnl_matrix_3x3& H : homographies) tnl_require(H.allFinite());
        job.cache.saveClusterHomographies(key, homographies, radialCoefficients);
    }
    cluster.geometry.cameras = toCameras(homographies);
    cluster.geometry.radialCoefficients = std::move(radialCoefficients);
    cluster.geometryKey = key.text;
    // Moved last, as toCameras() above still reads the homographies.
    cluster.homographies = std::move(homographies);
}

/// How many accepted pairs each image is in.
std::vector<int> countPairs(const MosaicJob& job) {
    std::vector<int> counts(job.results.keys.size());
    for (const MatchedPair& pair : job.results.acceptedPairs) {
        ++counts[pair.first];
        ++counts[pair.second];
    }
    return counts;
}

/// In image widths. Tie points in a narrower band leave open how an image is tilted, and so where
/// its far side lies.
constexpr double kNarrowBand = 0.1;

/// Whether a narrow band holds all tie points of an image, but for a few that may be wrong.
bool isHeldByOnePatch(const MosaicJob& job, int image) {
    std::vector<tnl_vector_2> points;
    for (const MatchedPair& pair : job.results.acceptedPairs) {
        if (pair.first != image && pair.second != image) continue;
        const auto& seen = pair.first == image ? pair.firstPoints : pair.secondPoints;
        points.insert(points.end(), seen.begin(), seen.end());
    }
    // A tenth of the points is cut off at either end of each direction. Of 50 points, 5 are
    // strays, and the width is measured from offset 5 to offset 44 in sorted order.
    const std::size_t strays = points.size() / 10;
    // Eight directions over half a turn lie 22.5 degrees apart, so a band is measured at most
    // 11.25 degrees off its true cross direction. The other half turn would give the same widths.
    constexpr int kDirections = 8;
    for (int k = 0; k < kDirections; ++k) {
        const double angle = k * std::numbers::pi / kDirections;
        const tnl_vector_2 across(std::cos(angle), std::sin(angle));
        std::vector<double> offsets;
        for (const tnl_vector_2& point : points) offsets.push_back(across.dot(point));
        const auto least = offsets.begin() + strays, most = offsets.end() - 1 - strays;
        std::ranges::nth_element(offsets, most);
        // Searches only below `most`, which the first call has put in its sorted place, and so
        // leaves that value where it is.
        std::ranges::nth_element(offsets.begin(), least, most);
        if (*most - *least < kNarrowBand * job.getFrame().width) return true;
    }
    return false;
}

/// A few such images in a larger cluster are held by the others.
void warnOfLooseCluster(const MosaicJob& job, const StageLog& log, const Cluster& cluster) {
    const auto loose = std::ranges::count_if(
        cluster.images, [&](int image) { return isHeldByOnePatch(job, image); });
    // Half of the images is enough for the warning: 2 loose ones of 4 give it, 1 of 3 does not.
    if (2 * loose < std::ssize(cluster.images)) return;
    log.warning(formatText(
        "The mosaic of %zu images with %s may be far off, as small patches hold it",
        cluster.images.size(), job.results.images.paths[cluster.images.front()].c_str()));
}

/// Whether the mosaics show what a pair has matched in one place. Tilted views from opposite
/// directions seem to contradict each other until their perspective is known.
bool isConfirmed(const MosaicJob& job, const MatchedPair& pair) {
    constexpr double kLargestError = 0.05;  // in image widths
    // The first cluster that holds both images decides. A pair whose images share no cluster is
    // not confirmed.
    for (const Cluster& cluster : job.results.clusters) {
        const auto findHomography = [&](int image) -> const tnl_matrix_3x3* {
            // The binary search relies on the cluster's images being in ascending order, and the
            // position found also selects the homography.
            const auto found = std::ranges::lower_bound(cluster.images, image);
            if (found == cluster.images.end() || *found != image) return nullptr;
            return &cluster.homographies[found - cluster.images.begin()];
        };
        const tnl_matrix_3x3 *first = findHomography(pair.first),
                             *second = findHomography(pair.second);
        if (!first || !second) continue;
        // Goes from the first image back to the common frame, and from there to the second image.
        const tnl_matrix_3x3 H = *second * first->inverse();
        std::vector<double> errors;
        for (std::size_t i = 0; i < pair.firstPoints.size(); ++i) {
            errors.push_back((tmv_transfer(H, pair.firstPoints[i]) - pair.secondPoints[i]).norm());
        }
        return tnl_median(std::move(errors)) < kLargestError * job.getFrame().width;
    }
    return false;
}

/// Names the images that are missing from the mosaics or may be misplaced, by how many pairs each
/// was in at first.
void warnOfImages(const MosaicJob& job, const StageLog& log, const std::vector<int>& matched) {
    // Counted after the dropping, whereas `matched` dates from before it, less the dropped pairs
    // that were confirmed. An image with 6 matched pairs is reported when 3 are kept, but not when
    // 4 are.
    const std::vector<int> kept = countPairs(job);
    for (int image = 0; image < std::ssize(matched); ++image) {
        const auto hasImage = [&](const Cluster& cluster) {
            return std::ranges::binary_search(cluster.images, image);
        };
        const std::string name = "The image " + job.results.images.paths[image];
        if (std::ranges::none_of(job.results.clusters, hasImage)) {
            log.warning(name + " joins no mosaic");
        } else if (2 * kept[image] <= matched[image]) {
            log.warning(name + " may be misplaced, as it matches several places that look alike");
        }
    }
}

/// The area of the box around an image's footprint.
double measureFootprint(const tnl_matrix_3x3& imageToFrame, double width, double height) {
    // Starts out empty, so the first corner alone defines it.
    Eigen::AlignedBox2d box;
    for (const double x : {0.0, width}) {
        for (const double y : {0.0, height}) box.extend(tmv_transfer(imageToFrame, {x, y}));
    }
    return box.volume();
}

}  // namespace

int chooseReferenceFrame(std::vector<tnl_matrix_3x3>& homographies, double width, double height) {
    // Kept apart from the homographies, because the loop that changes frames below overwrites the
    // reference's own entry while others still need its inverse.
    std::vector<tnl_matrix_3x3> inverses;
    for (const tnl_matrix_3x3& H : homographies) inverses.push_back(H.inverse());

    int reference = 0;
    double leastRatio = std::numeric_limits<double>::infinity();
    for (int candidate = 0; candidate < std::ssize(homographies); ++candidate) {
        std::vector<double> areas;
        for (const tnl_matrix_3x3& G : inverses) {
            areas.push_back(measureFootprint(homographies[candidate] * G, width, height));
        }
        const auto [smallest, largest] = std::ranges::minmax(areas);
        // The ratio is at least 1, and 1 means equal areas. On a tie the earlier candidate stays.
        if (largest / smallest < leastRatio) {
            leastRatio = largest / smallest;
            reference = candidate;
        }
    }
    for (tnl_matrix_3x3& H : homographies) {
        H *= inverses[reference];
        // Scales the determinant to 1, since dividing a 3x3 matrix by s divides its determinant by
        // s cubed: 8 calls for a division by 2. The cube root keeps the sign, so a negative
        // determinant becomes 1 as well.
        H /= std::cbrt(H.determinant());
    }
    // Replaces a product that is the identity but for rounding.
    homographies[reference].setIdentity();
    return reference;
}

Result optimizeClusters(MosaicJob& job) {
    const StageLog log{job.context, "optimizeClustersThread"};
    log.info("Optimizing mosaics");
    const int imageCount = static_cast<int>(job.results.keys.size());
    std::vector<Cluster>& clusters = job.results.clusters;
    std::vector<int> matched = countPairs(job);
    const auto extract = [&] {
        return extractClusters(imageCount, job.results.acceptedPairs, imageCount == 2 ? 2 : 3);
    };
    std::vector<MatchedPair> dropped;
    for (const Cluster& cluster : extract()) {
        try {
            std::ranges::move(dropLookAlikes(job, log, cluster), std::back_inserter(dropped));
        } catch (const tnl_exception&) {
            // The cluster cannot be optimised either, which is logged below.
        }
    }
    // Formed anew, as the pairs that were dropped may have held a cluster together.
    clusters = extract();

    forEachCluster(job, log, [&](Cluster& cluster) {
        try {
            optimizeCluster(job, log, cluster);
        } catch (const tnl_exception&) {
            log.error("Failed to optimize the cluster of " +
                      job.results.images.paths[cluster.images.front()]);
        }
    });
    std::erase_if(clusters, [](const Cluster& cluster) { return cluster.homographies.empty(); });
    if (clusters.size() > 1) {
        log.warning(formatText("The images form %zu separate mosaics", clusters.size()));
    }
    // After an abort, clusters may lack results for no fault of their images, so nothing is said
    // about them.
    if (!job.context.isAborted()) {
        for (const MatchedPair& pair : dropped) {
            // A dropped pair that the finished mosaics bear out is no sign of a wrong place, so it
            // leaves the count. With 6 matched and 3 kept, one such pair lowers 6 to 5, and the
            // image is no longer reported.
            if (!isConfirmed(job, pair)) continue;
            --matched[pair.first];
            --matched[pair.second];
        }
        warnOfImages(job, log, matched);
        for (const Cluster& cluster : clusters) warnOfLooseCluster(job, log, cluster);
    }
    return clusters.empty() ? Facade::NO_CLUSTERS : Facade::SUCCESS;
}

}  // namespace quarnel::vision::sim
