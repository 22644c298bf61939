/*
 * Splits the images into groups joined by accepted pairs, and turns the pairs of a group into
 * transforms between two images and tracks through several. The job's image numbers go in, and
 * getClusterPairs replaces them by places in the cluster, which the tracks then use as frame
 * numbers. So buildClusterTracks needs pairs that have been renumbered there.
 */
#include "core/src/vision/mosaic/still/geometry/ClusterGraph.h"

#include <algorithm>

#include "core/src/vision/mosaic/still/matching/PairSelection.h"
#include "libs/multiview/estimation/tmv_fit_H_sampson.h"
#include "libs/multiview/solvers/tmv_linear_fit.h"
#include "libs/tracks/tft_track_set.h"

namespace quarnel::vision::sim {
namespace {

std::vector<tnl_vector_3> homogenize(tmv_points_2d points) {
    return tmv_transform_points(tnl_matrix_3x3::Identity(), points);
}

// The mapping runs in double precision, and only its result is cut to float.
tft_track_set::point_list toTrackPoints(tmv_points_2d points, const tnl_matrix_3x3& T) {
    tft_track_set::point_list mapped;
    for (const tnl_vector_2& point : points) {
        const Eigen::Vector2f p = tmv_transfer(T, point).cast<float>();
        mapped.push_back({p.x(), p.y()});
    }
    return mapped;
}

}  // namespace

std::vector<Cluster> extractClusters(int imageCount, std::span<const MatchedPair> pairs,
                                     int minimumSize) {
    const std::vector<int> firstConnected = findFirstConnected(imageCount, pairs);
    std::vector<Cluster> clusters(imageCount);
    for (int image = 0; image < imageCount; ++image) {
        // Each component gathers at the slot of its first image, and as the images come in
        // ascending order, its list is sorted. The binary search in getClusterPairs relies on
        // that. The slots of all other images stay empty and are erased, given a minimum size of
        // at least 1.
        clusters[firstConnected[image]].images.push_back(image);
    }
    std::erase_if(clusters, [&](const Cluster& c) { return std::ssize(c.images) < minimumSize; });
    return clusters;
}

std::vector<MatchedPair> getClusterPairs(const Cluster& cluster,
                                         std::span<const MatchedPair> pairs) {
    // Gives -1 for an image outside the cluster. In {4, 7, 9}, 7 has place 1, while 8 finds 9,
    // which differs.
    const auto placeOf = [&](int image) {
        const auto found = std::ranges::lower_bound(cluster.images, image);
        const bool isMember = found != cluster.images.end() && *found == image;
        return isMember ? static_cast<int>(found - cluster.images.begin()) : -1;
    };
    std::vector<MatchedPair> within;
    for (const MatchedPair& pair : pairs) {
        const int first = placeOf(pair.first), second = placeOf(pair.second);
        if (first >= 0 && second >= 0) {
            within.push_back({first, second, pair.firstPoints, pair.secondPoints});
        }
    }
    return within;
}

tnl_matrix_3x3 estimatePairRigidTransform(const MatchedPair& pair) {
    tnl_matrix_3x3 S;
    tnl_require(tmv_S_from_matches(homogenize(pair.firstPoints), homogenize(pair.secondPoints), S));
    // The scale is taken out about the tie points, so that they stay together.
    const tnl_vector_2 centroid = tmv_spread_of(pair.firstPoints).centroid;
    const tnl_vector_2 target = tmv_transfer(S, centroid);
    S.topLeftCorner<2, 2>() /= std::hypot(S(0, 0), S(0, 1));
    // With a scale of 2 and neither turn nor shift, a centroid at (10, 0) has its target at (20,
    // 0). The halved matrix takes it to (10, 0) only, so the shift grows by (10, 0).
    S.topRightCorner<2, 1>() += target - tmv_transfer(S, centroid);
    return S;
}

tnl_matrix_3x3 estimatePairHomography(const MatchedPair& pair) {
    const auto first = homogenize(pair.firstPoints), second = homogenize(pair.secondPoints);
    tnl_matrix_3x3 H;
    tnl_require(tmv_H_from_matches(first, second, H));
    // The linear solution is only the start, which this refines in place.
    tmv_fit_H_sampson(first, second, H);
    return H;
}

tbl_track_set buildClusterTracks(std::span<const MatchedPair> clusterPairs,
                                 const tnl_matrix_3x3& T) {
    tft_track_set chains;
    for (const MatchedPair& pair : clusterPairs) {
        chains.add_matches(pair.first, toTrackPoints(pair.firstPoints, T), pair.second,
                           toTrackPoints(pair.secondPoints, T));
    }
    chains.clean_up(2);

    tbl_track_set tracks;
    for (const tft_track& chain : chains) {
        std::vector<tnl_vector_2> positions;
        std::vector<int> frames;
        for (const auto [frame, point] : chain) {
            positions.emplace_back(point.x, point.y);
            frames.push_back(frame);
        }
        tracks.add_track(positions, frames);
    }
    return tracks;
}

}  // namespace quarnel::vision::sim
