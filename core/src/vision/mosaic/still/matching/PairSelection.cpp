/*
 * Proposes image pairs for matching from three kinds of evidence: the order of the list, positions
 * on the ground, and homographies fitted to pairs that have already matched. Positions go from the
 * records through a local frame in metres into groups, and the Delaunay edges between groups
 * become pairs. The other functions work on the connected sets of the matched pairs, or chain
 * their homographies. No state is kept between calls, so the caller passes in the matched and
 * tried pairs. New pairs have the smaller index first, and lookups among the tried ones rely on
 * the same order there.
 */
#include "core/src/vision/mosaic/still/matching/PairSelection.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <map>
#include <numbers>
#include <numeric>
#include <random>

#include "core/src/vision/mosaic/still/job/LocalFrame.h"
#include "core/src/vision/mosaic/still/matching/Delaunay.h"
#include "libs/multiview/solvers/tmv_linear_fit.h"
#include "libs/multiview/tmv_homogeneous.h"
#include "libs/numerics/tnl_median.h"

namespace quarnel::vision::sim {
namespace {

// In metres. The comparison with it is strict, so images exactly 5 m apart do not count as one
// place.
constexpr double kGroupingRadius = 5;
// In degrees, and used for both the width and the height of a view, whatever focal length its
// record has. Half of it, 22.5, is the tilt at which the edge of such a view passes the point
// below the camera.
constexpr double kAssumedFieldOfView = 45;
/// In degrees. A view that is tilted less shows the ground below its camera. That is then taken for
/// its centre, as the true one depends on the ground's height, which is unknown.
constexpr double kLeastTilt = kAssumedFieldOfView / 2;
/// Three standard deviations, in median absolute deviations.
constexpr double kEdgeLimitFactor = 3 * 1.48;
/// Of the median. Evenly spaced images have no deviation, and must keep their edges.
constexpr double kLeastDeviation = 0.1;

/// The share of an image that must lie in another.
constexpr double kLeastOverlap = 0.1;

/// In image widths. Relief explains less, and pairs that disagree more have matched things that
/// only look alike.
constexpr double kLargestGap = 0.1;

/// Views of two groups that differ less in width were taken from about one height.
constexpr double kSameWidthRatio = 1.1;

/// The point below the camera, unless it is known to have looked past that point.
gis::GeoCoordinate findFootprintCentre(const ImageMetadata& record, gis::FourCorners& area) {
    constexpr double kDegrees = 180 / std::numbers::pi;
    // Needs a record with a position. locate calls this for no others.
    const gis::GeoCoordinate camera = *getPosition(record);
    gis::GeoCoordinate centre = camera;
    if (record.hasOrientation()) {
        const auto [w, x, y, z] = record.orientation;
        // The rotated z axis is the direction of view, with x to the east, y to the north and z
        // up. The heading is therefore atan2(x, y), clockwise from north: an axis of (1, 0, 0)
        // gives 90 degrees.
        const tnl_vector_3 axis = Eigen::Quaterniond(w, x, y, z) * tnl_vector_3::UnitZ();
        const double heading = std::atan2(axis.x(), axis.y()) * kDegrees;
        // Rounding can take z slightly past 1 or -1, where asin has no value, hence the clamp.
        // Straight down is a pitch of -90.
        const double pitch = std::asin(std::clamp(axis.z(), -1.0, 1.0)) * kDegrees;
        // The bound is 22.5 - 90 = -67.5, so a pitch of -80 keeps the camera's own place, while
        // one of -60 goes on to the footprint. The order of the terms matters, as the centre is
        // read from the area that was just updated.
        const bool seesGround = pitch > kLeastTilt - 90 &&
                                area.update(camera, heading, pitch, 0, 0, 0, 0, kAssumedFieldOfView,
                                            kAssumedFieldOfView, gis::Geodesy::GEOID) &&
                                area.getLocation(centre, gis::FourCorners::CENTER);
        // Also undoes whatever a failed call may have written to the centre.
        if (!seesGround) centre = camera;
    }
    // With the altitude set to zero, cameras and points on the ground are compared by latitude and
    // longitude alone.
    return {centre.getLatitude(), centre.getLongitude(), 0};
}

/// Where `getPlace` puts the images that have a position.
std::vector<std::optional<tnl_vector_2>> locate(
    std::span<const ImageMetadata> records, const gis::Geodesy* geodesy,
    const std::function<gis::GeoCoordinate(const ImageMetadata&)>& getPlace) {
    std::vector<gis::GeoCoordinate> places;
    for (const ImageMetadata& record : records) {
        if (record.hasPosition()) places.push_back(getPlace(record));
    }
    std::vector<std::optional<tnl_vector_2>> located(records.size());
    // Without any place there is nothing to centre the frame on, and all entries stay empty.
    if (places.empty()) return located;
    const LocalFrame frame = LocalFrame::centredOn(places, geodesy);
    // The places hold only images with a position, so they need an index of their own. If records
    // 0 and 2 have one, located[2] comes from places[1]. The condition must stay the same as in
    // the loop that filled them.
    for (std::size_t i = 0, next = 0; i < records.size(); ++i) {
        if (records[i].hasPosition()) located[i] = frame.toENU(places[next++]).head<2>();
    }
    return located;
}

/// Images that were taken at about one place. The first member stands for them all.
using Group = std::vector<int>;

std::vector<Group> groupByPlace(std::span<const std::optional<tnl_vector_2>> centres) {
    std::vector<Group> groups;
    std::vector<bool> taken(centres.size());
    for (int seed = 0; seed < std::ssize(centres); ++seed) {
        if (!centres[seed]) continue;
        Group group;
        for (int i = seed; i < std::ssize(centres); ++i) {
            // The comparison is negated so that a distance that is not a number also rejects the
            // image.
            if (taken[i] || !centres[i] ||
                !((*centres[i] - *centres[seed]).norm() < kGroupingRadius)) {
                continue;
            }
            taken[i] = true;
            group.push_back(i);
        }
        if (!group.empty()) groups.push_back(std::move(group));
    }
    return groups;
}

/// The Delaunay edges that are not unusually long.
std::set<std::pair<int, int>> findShortEdges(std::span<const tnl_vector_2> points) {
    auto edges = findDelaunayEdges(points);
    // The medians below need at least one length.
    if (edges.empty()) return edges;
    const auto lengthOf = [&](const auto& edge) {
        return (points[edge.first] - points[edge.second]).norm();
    };
    std::vector<double> lengths(edges.size());
    std::ranges::transform(edges, lengths.begin(), lengthOf);
    const double middle = tnl_mean_median(lengths);
    // The lengths are overwritten with their deviations from the median, so the median has to be
    // taken first, and the final filter measures the edges again.
    for (double& length : lengths) length = std::abs(length - middle);
    // For lengths of 10, 10, 10, 10 and 30 the median is 10 and the median deviation 0. The least
    // deviation of 1 then applies, and the limit is 10 + 4.44 * 1 = 14.44, which drops only the
    // edge of 30.
    const double limit =
        middle + kEdgeLimitFactor * std::max(tnl_mean_median(lengths), kLeastDeviation * middle);
    std::erase_if(edges, [&](const auto& edge) { return lengthOf(edge) >= limit; });
    return edges;
}

// The identity changes no coordinates. The transform serves to turn the points into the
// homogeneous form that the homography fit takes.
std::vector<tnl_vector_3> homogenize(tmv_points_2d points) {
    return tmv_transform_points(tnl_matrix_3x3::Identity(), points);
}

/// The share of an image that `H` takes into another, by a grid of points.
double measureOverlap(const tnl_matrix_3x3& H, const ImageSize& frame) {
    // With 64 points the share moves in steps of 1/64, so a least overlap of 0.1 takes 7 points: 6
    // give 0.094 and 7 give 0.109.
    constexpr int kSide = 8;
    int inside = 0;
    for (int i = 0; i < kSide * kSide; ++i) {
        // Samples the centres of the grid's squares, which keeps them off the border. For a width
        // of 800, x is 50, 150 and so on up to 750.
        const tnl_vector_2 point((i % kSide + 0.5) / kSide * frame.width,
                                 (i / kSide + 0.5) / kSide * frame.height);
        const tnl_vector_2 p = tmv_transfer(H, point);
        // Comparisons with a value that is not a number are false, so such a point counts as
        // outside. Both images are taken to have the size of `frame`.
        inside += 0 < p.x() && p.x() < frame.width && 0 < p.y() && p.y() < frame.height;
    }
    return 1.0 * inside / (kSide * kSide);
}

/// How far apart two homographies take the middle of an image, in image widths.
double measureDistance(const tnl_matrix_3x3& some, const tnl_matrix_3x3& other,
                       const ImageSize& frame) {
    const tnl_vector_2 middle(frame.width / 2.0, frame.height / 2.0);
    // Dividing by the width makes the limits independent of resolution. In images 4000 pixels
    // wide, kLargestGap stands for 400 pixels.
    return (tmv_transfer(some, middle) - tmv_transfer(other, middle)).norm() / frame.width;
}

/// The homographies from an image to those that match it.
using Neighbours = std::map<int, tnl_matrix_3x3>;
using PairHomographies = std::map<int, Neighbours>;

PairHomographies fitHomographies(std::span<const MatchedPair> matched) {
    PairHomographies matches;
    for (const MatchedPair& pair : matched) {
        tnl_matrix_3x3 H;
        // A pair without a homography is left out, and from here on looks as if it had not
        // matched.
        if (!tmv_H_from_matches(homogenize(pair.firstPoints), homogenize(pair.secondPoints), H)) {
            continue;
        }
        // Each pair is entered in both directions, so that every image that occurs as a neighbour
        // also has an entry of its own. listOverlapsWithin depends on that.
        matches[pair.first][pair.second] = H;
        matches[pair.second][pair.first] = H.inverse();
    }
    return matches;
}

/// The unmatched pairs of an image's neighbours that overlap, going by that image. None if it
/// contradicts those that match.
std::vector<ImagePair> listOverlapsWithin(const Neighbours& neighbours,
                                          const PairHomographies& matches, const ImageSize& frame) {
    std::vector<ImagePair> pairs;
    // The map is in ascending order and b starts after a, so each pair is seen once, with its
    // smaller index first.
    for (auto a = neighbours.begin(); a != neighbours.end(); ++a) {
        const Neighbours& ofA = matches.at(a->first);
        const tnl_matrix_3x3 fromA = a->second.inverse();
        for (auto b = std::next(a); b != neighbours.end(); ++b) {
            // Goes from a back to the shared image and on to b. If that image is shifted by 100
            // pixels in a and by 300 in b, then H shifts by 200.
            const tnl_matrix_3x3 H = b->second * fromA;
            if (const auto direct = ofA.find(b->first); direct == ofA.end()) {
                if (measureOverlap(H, frame) >= kLeastOverlap) {
                    pairs.emplace_back(a->first, b->first);
                }
            } else if (!(measureDistance(H, direct->second, frame) < kLargestGap)) {
                // One contradiction also discards the pairs collected so far, since they rest on
                // the same homographies. A distance that is not a number counts as one too.
                return {};
            }
        }
    }
    return pairs;
}

/// By the first image of each group: how many metres its views are wide, going by the places of
/// those that match. None for a group without places.
std::map<int, double> measureViewWidths(std::span<const MatchedPair> matched,
                                        std::span<const int> groups,
                                        std::span<const std::optional<tnl_vector_2>> places,
                                        const ImageSize& frame) {
    std::map<int, std::vector<double>> widths;
    // Visits each pair from both of its images, so each direction adds an estimate of its own.
    for (const auto& [image, others] : fitHomographies(matched)) {
        for (const auto& [other, H] : others) {
            if (!places[image] || !places[other]) continue;
            // The shift of the middle is a fraction of the image's width, so cameras 30 m apart
            // with a shift of 0.25 give a view 120 m wide.
            const double shift = measureDistance(H, tnl_matrix_3x3::Identity(), frame);
            // Images without a shift say nothing about scale and would divide by zero. The
            // negation also turns away a shift that is not a number.
            if (!(shift > 0)) continue;
            widths[groups[image]].push_back((*places[image] - *places[other]).norm() / shift);
        }
    }
    std::map<int, double> medians;
    // A median, so that a few bad matches or positions hardly move the width of a group.
    for (const auto& [group, all] : widths) medians[group] = tnl_mean_median(all);
    return medians;
}

}  // namespace

std::vector<ImagePair> listSequentialPairs(int imageCount, unsigned int gapTolerance) {
    std::vector<ImagePair> pairs;
    for (int first = 0; first < imageCount; ++first) {
        // Counts the images between the two, which cannot wrap around since second is larger than
        // first. A tolerance of 0 pairs image 0 with 1 only, and one of 2 pairs it with 1, 2 and
        // 3.
        for (int second = first + 1; second < imageCount && second - first - 1U <= gapTolerance;
             ++second) {
            pairs.emplace_back(first, second);
        }
    }
    return pairs;
}

std::vector<int> findFirstConnected(int imageCount, std::span<const MatchedPair> matched) {
    // Disjoint sets, each rooted in its first image.
    std::vector<int> parents(imageCount);
    std::iota(parents.begin(), parents.end(), 0);
    // Points each image it passes at its grandparent, which shortens later searches. The loop ends
    // because a root is its own parent.
    const auto rootOf = [&](int image) {
        while (parents[image] != image) image = parents[image] = parents[parents[image]];
        return image;
    };
    for (const MatchedPair& pair : matched) {
        // The smaller root always becomes the parent, which is what makes a root the first image
        // of its set. The braces matter: they choose the minmax that returns values, where the one
        // with two arguments would return references to temporaries. If both roots are the same,
        // nothing changes.
        const auto [low, high] = std::minmax({rootOf(pair.first), rootOf(pair.second)});
        parents[high] = low;
    }
    std::vector<int> roots(imageCount);
    // The parents may still be out of date here. After the pairs (2, 3) and (1, 2), image 3 points
    // at 2, whose parent is 1, so each image is followed to its root.
    std::ranges::generate(roots, [&, image = 0]() mutable { return rootOf(image++); });
    return roots;
}

std::vector<ImagePair> listBridgingPairs(std::span<const int> firstConnected,
                                         const std::set<ImagePair>& tried,
                                         unsigned int gapTolerance, std::size_t most) {
    const int imageCount = static_cast<int>(firstConnected.size());
    const auto listUpTo = [&](unsigned int gap) {
        std::vector<ImagePair> pairs = listSequentialPairs(imageCount, gap);
        // Pairs within one connected set would join nothing new.
        std::erase_if(pairs, [&](const ImagePair& pair) {
            return firstConnected[pair.first] == firstConnected[pair.second] ||
                   tried.contains(pair);
        });
        return pairs;
    };
    std::vector<ImagePair> pairs = listUpTo(gapTolerance);
    if (pairs.empty() && most > 0) {
        // A gap of imageCount admits every pair. The generator has its default seed, so equal
        // input gives an equal choice, and sampling from a vector keeps the ascending order. If
        // there are no more than `most` pairs, all are taken.
        std::ranges::sample(listUpTo(imageCount), std::back_inserter(pairs),
                            static_cast<std::ptrdiff_t>(most), std::mt19937());
    }
    return pairs;
}

std::vector<ImagePair> listNeighbourPairs(std::span<const std::optional<tnl_vector_2>> centres) {
    // The set keeps the result in order and drops repeats, such as (a, b) and (b, a) when a group
    // is joined with itself.
    std::set<ImagePair> pairs;
    const auto join = [&](const Group& some, const Group& others) {
        for (const int a : some) {
            for (const int b : others) {
                if (a != b) pairs.insert(std::minmax(a, b));
            }
        }
    };

    const std::vector<Group> groups = groupByPlace(centres);
    std::vector<tnl_vector_2> places;
    for (const Group& group : groups) {
        join(group, group);
        // Place i belongs to group i, which lets the edges below index the groups.
        places.push_back(*centres[group.front()]);
    }
    // An edge joins all members of both groups, so groups of 3 and 4 images give 12 pairs.
    for (const auto& [a, b] : findShortEdges(places)) join(groups[a], groups[b]);

    Group all, unplaced;
    for (int i = 0; i < std::ssize(centres); ++i) {
        all.push_back(i);
        if (!centres[i]) unplaced.push_back(i);
    }
    // The list of all images contains the unplaced ones, so these are paired with each other as
    // well.
    join(unplaced, all);
    return {pairs.begin(), pairs.end()};
}

std::vector<ImagePair> listMissedPairs(std::span<const MatchedPair> matched,
                                       const std::set<ImagePair>& tried, const ImageSize& frame) {
    const PairHomographies matches = fitHomographies(matched);
    std::set<ImagePair> missed;
    for (const auto& [image, others] : matches) {
        const std::vector<ImagePair> pairs = listOverlapsWithin(others, matches, frame);
        // Several images can vouch for the same pair, which the set then holds once.
        missed.insert(pairs.begin(), pairs.end());
    }
    // Removes pairs that were matched without success, and also those that matched but got no
    // homography, which look unmatched above.
    std::erase_if(missed, [&](const ImagePair& pair) { return tried.contains(pair); });
    return {missed.begin(), missed.end()};
}

std::vector<ImagePair> listPairsAcrossHeights(std::span<const MatchedPair> matched,
                                              const std::set<ImagePair>& tried,
                                              std::span<const std::optional<tnl_vector_2>> places,
                                              const ImageSize& frame) {
    const std::vector<int> groups = findFirstConnected(static_cast<int>(places.size()), matched);
    const std::map<int, double> widths = measureViewWidths(matched, groups, places, frame);
    // A group is named by its first image, so counting that value gives its size. Three images are
    // the least that count.
    const auto isLarge = [&](int group) { return std::ranges::count(groups, group) > 2; };
    const auto areFromOneHeight = [&](int first, int second) {
        // A group without a width cannot be compared, so its pairs are kept.
        if (!widths.contains(first) || !widths.contains(second)) return false;
        const auto [least, most] = std::minmax({widths.at(first), widths.at(second)});
        // Widths of 100 m and 109 m count as one height, as 109 is below 110, while 100 m and 112
        // m do not.
        return most < kSameWidthRatio * least;
    };
    std::vector<ImagePair> pairs;
    std::ranges::copy_if(tried, std::back_inserter(pairs), [&](const ImagePair& pair) {
        const int first = groups[pair.first], second = groups[pair.second];
        return first != second && isLarge(first) && isLarge(second) &&
               !areFromOneHeight(first, second);
    });
    return pairs;
}

std::vector<std::optional<tnl_vector_2>> findCameraPlaces(std::span<const ImageMetadata> records,
                                                          const gis::Geodesy* geodesy) {
    return locate(records, geodesy, [](const auto& record) { return *getPosition(record); });
}

// The area is a copy, as each footprint is worked out by updating it. Its geodesy also serves for
// the local frame.
std::vector<std::optional<tnl_vector_2>> findFootprintCentres(
    std::span<const ImageMetadata> records, gis::FourCorners area) {
    return locate(records, area.getGeodesy(),
                  [&](const auto& record) { return findFootprintCentre(record, area); });
}

}  // namespace quarnel::vision::sim
