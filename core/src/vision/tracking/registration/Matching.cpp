/*
 * Pairs each reference feature with the most similar current one within reach, if that is clearly
 * better than the second best. The pairs are then taken from the best down, skipping those too
 * near to one already kept, until the wanted count is reached. Matches point into both lists,
 * which must outlive them.
 */
#include "core/src/vision/tracking/registration/Matching.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace quarnel::vision {
namespace {

/// The largest ratio of the best distance to the second best.
constexpr double kRatioThreshold = 0.65;
// Stands for a missing second best, so a sole candidate passes the ratio test.
constexpr double kFar = 1e9;

std::optional<Match> findPartner(const Feature& feature, const std::list<Feature>& candidates,
                                 const Point<double>& displacement, unsigned int searchRadius) {
    const Point<double> expected = feature.getPosition() + displacement;
    const auto isWithinReach = [&](const Feature& other) {
        return searchRadius == 0 || std::hypot(other.getU() - expected.getX(),
                                               other.getV() - expected.getY()) <= searchRadius;
    };
    Match best{&feature, nullptr, kFar};
    double second = kFar;
    for (const Feature& candidate : candidates) {
        if (candidate.getContrastSign() != feature.getContrastSign()) continue;
        const double difference = feature.getDescriptorDistance(candidate);
        if (difference < 0) continue;  // Another kind of descriptor.
        // The ratio test is unaffected, as both of its distances share this divisor. It matters
        // when matches are sorted: features of higher value come earlier.
        const double distance = difference / feature.getValue();
        if (!(distance < best.distance)) {
            second = std::min(second, distance);
        } else if (isWithinReach(candidate)) {
            second = best.distance;
            best = {&feature, &candidate, distance};
        }
    }
    // Distances of 0.2 and 0.4 pass with 0.5, while 0.3 and 0.4 fail with 0.75. Two exact copies
    // give 0 / 0, which fails as well.
    if (best.current && best.distance / second <= kRatioThreshold) return best;
    return std::nullopt;
}

}  // namespace

std::vector<Match> matchFeatures(const std::list<Feature>& reference,
                                 const std::list<Feature>& current,
                                 const Point<double>& displacement,
                                 const MatchingSettings& settings) {
    std::vector<Match> matches;
    for (const Feature& feature : reference) {
        if (const auto match = findPartner(feature, current, displacement, settings.searchRadius)) {
            matches.push_back(*match);
        }
    }
    std::ranges::stable_sort(matches, {}, &Match::distance);

    std::vector<Match> kept;
    for (const Match& match : matches) {
        if (kept.size() == settings.count) break;
        // Only reference positions are compared. A minimum distance of 0 keeps every match, since
        // no distance is below it.
        const auto isClose = [&](const Match& other) {
            return match.reference->getPositionDistance(*other.reference) <
                   settings.minimumDistance;
        };
        if (std::ranges::none_of(kept, isClose)) kept.push_back(match);
    }
    return kept;
}

}  // namespace quarnel::vision
