/*
 * Compares the footprints with chains of registrations, to find one turn and scale that spoil them
 * together and to replace single footprints that their neighbours contradict. `Ways` gathers the
 * chains from a graph whose nodes are the frames. The search for a shared error tries a fixed
 * grid, takes each candidate out with freeOf and keeps the one with the least misfitOf. For single
 * frames, each chain proposes a place instead, and the proposal nearest to the others wins.
 */
#include "core/src/vision/mosaic/video/layout/GrossErrors.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <algorithm>
#include <cmath>
#include <iterator>
#include <numbers>

#include "core/src/vision/mosaic/video/layout/FrameChange.h"

namespace Tarrow {
namespace {

/// From one frame to another, by the registrations between them.
struct Way {
    int from = 0;
    int to = 0;
    Homography map;
};

class Ways {
public:
    Ways(std::size_t frames, const std::vector<MeasuredPair>& pairs) : _neighbours(frames) {
        for (const auto& [a, b, aToB] : pairs) {
            _neighbours[a].emplace_back(b, unitScaled(aToB));
            _neighbours[b].emplace_back(a, unitScaled(aToB.inverse()));
        }
    }

    /// To the nearest others, over which no drift adds up.
    std::vector<Way> shortOnes(int from, std::size_t count) const {
        std::vector<Way> ways{{from, from, Homography::Identity()}};
        std::vector<bool> isReached(_neighbours.size());
        isReached[from] = true;
        // Breadth first, so each frame is reached over the fewest registrations. The limit is
        // tested only between expansions: with a count of 24, a start that has 30 neighbours still
        // returns 31 ways, itself included.
        for (std::size_t i = 0; i < ways.size() && ways.size() <= count; ++i) {
            for (const auto& [next, map] : _neighbours[ways[i].to]) {
                if (isReached[next]) continue;
                isReached[next] = true;
                ways.push_back({from, next, unitScaled(map * ways[i].map)});
            }
        }
        return ways;
    }

private:
    std::vector<std::vector<std::pair<int, Homography>>> _neighbours;
};

/// Counts single wild positions for little.
double misfitOf(const Homographies& footprints, const std::vector<Way>& ways, double scatter) {
    constexpr double kPerWidth = 0.05;
    double sum = 0;
    for (const auto& [from, to, map] : ways) {
        const tnl_vector_2 centre = map.inverse().eval().col(2).hnormalized();
        const tnl_vector_3 there = footprints[from].inverse() * footprints[to].col(2);
        // Allows 5 % of the distance on top of the scatter: at 2 widths and a scatter of 0.1, that
        // is hypot(0.1, 0.1) = 0.14. The way from a frame to itself has distance 0, so the scatter
        // must be above 0.
        const double uncertain = std::hypot(scatter, kPerWidth * centre.norm());
        const double apart = (there.hnormalized() - centre).norm() / uncertain;
        sum += std::log1p(apart * apart);
    }
    return sum;
}

}  // namespace

GrossError findGrossError(const Homographies& footprints, const std::vector<MeasuredPair>& pairs,
                          double focalLength, double scatter) {
    constexpr int kTurns = 24;
    constexpr double kFoot = 0.3048;
    constexpr std::size_t kOrigins = 12, kWays = 24;
    const Ways all(footprints.size(), pairs);
    std::vector<Way> ways;
    // The step keeps the origins to 12 at most: 100 frames give a step of 9 and the origins 0, 9,
    // ..., 99.
    for (std::size_t k = 0; k < footprints.size(); k += footprints.size() / kOrigins + 1) {
        std::ranges::copy(all.shortOnes(static_cast<int>(k), kWays), std::back_inserter(ways));
    }
    GrossError best;
    // An error is reported only if removing it fits strictly better than the footprints as they
    // are.
    double least = misfitOf(footprints, ways, scatter);
    for (const double scale : {1.0, 1.4, 2.0, 1 / kFoot, 0.7, 0.5, kFoot}) {
        for (int turn = 0; turn < kTurns; ++turn) {
            // The remainder keeps turns between -pi and pi: turn 18 of 24 is 270 degrees and
            // becomes -90.
            const GrossError error{
                std::remainder(2 * std::numbers::pi * turn / kTurns, 2 * std::numbers::pi), scale};
            const double misfit = misfitOf(freeOf(error, focalLength, footprints), ways, scatter);
            if (misfit < least) {
                least = misfit;
                best = error;
            }
        }
    }
    return best;
}

Homographies withoutWildOnes(const Homographies& footprints,
                             const std::vector<MeasuredPair>& pairs) {
    constexpr std::size_t kWays = 8;
    constexpr double kWild = 1;
    const Ways all(footprints.size(), pairs);
    Homographies result;
    for (int k = 0; k < std::ssize(footprints); ++k) {
        Homographies proposals;
        for (const auto& [from, to, map] : all.shortOnes(k, kWays)) {
            proposals.push_back(unitScaled(footprints[to] * map));
        }
        const auto dissent = [&](const Homography& H) {
            double sum = 0;
            for (const Homography& other : proposals) {
                // The cap keeps a wild proposal from swaying the choice. If a frame's own place is
                // far off and 8 others agree, its sum is 8, while each of theirs stays near 1.
                sum += std::min(changeOf(H.inverse() * other).norm(), kWild);
            }
            return sum;
        };
        // A tie goes to the first proposal, the frame's own footprint, so a frame without
        // registrations stays where it is.
        result.push_back(*std::ranges::min_element(proposals, {}, dissent));
    }
    return result;
}

Homographies freeOf(const GrossError& error, double focalLength, const Homographies& footprints) {
    const Eigen::DiagonalMatrix<double, 3> toPicture(focalLength, focalLength, 1);
    const Eigen::DiagonalMatrix<double, 3> toRay(1 / focalLength, 1 / focalLength, 1);
    Homographies result;
    for (const Homography& H : footprints) {
        const tnl_vector_3 down = (toPicture * H.row(2).transpose()).normalized();
        const Homography vertical = down * down.transpose();
        // Divides what lies across `down` and keeps what lies along it. The point below the
        // aircraft stays put and, at a scale of 2, ground distances from it halve.
        const Homography scaled = (Homography::Identity() - vertical) / error.scale + vertical;
        const Homography turned = Eigen::AngleAxisd(-error.turn, down).toRotationMatrix();
        result.push_back(H * (toPicture * (scaled * turned) * toRay));
        result.back() /= result.back()(2, 2);
    }
    return result;
}

}  // namespace Tarrow
