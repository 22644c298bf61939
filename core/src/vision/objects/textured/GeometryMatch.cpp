/*
 * Finds how an object lies in a frame from points whose candidates may be wrong. A seed of one
 * pair implies a shift, a seed of two also a turn and a scale; the other points then join if a
 * candidate lies near where that placement expects them. `keepBetter` holds on to the best such
 * match, judged by the summed weights of its pairs. `matchTranslation` goes on to refine its
 * winner with `fit`, while `matchSimilarity` returns its winner as it is. The candidates must have
 * been filled in beforehand, since nothing here looks at the image.
 */
#include "core/src/vision/objects/textured/GeometryMatch.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <ranges>

namespace quarnel::vision::objects {
namespace {

using Pair = GeometryMatch::Pair;
using Points = std::span<TexturePoint* const>;

constexpr unsigned int kDepth = TexturedObject::MATCH_DEPTH;
/// In pixels, however large the frame is: a share of the object's size holds objects no better.
constexpr double kAgreementDistance = 2;
/// The matches after which a point has twice its weight.
constexpr double kTranslationMaturity = 15;
constexpr double kSimilarityMaturity = 25;
/// In square pixels: keeps few or close points from turning or scaling an object.
constexpr double kStiffness = 100;
constexpr int kRefinements = 3;
/// How far the growth of two features may differ on one object.
constexpr double kGrowthRatio = 1.5;

// A new point gets a fixed weight, whatever its candidate or status. Beyond that the weight grows
// with the matches and levels off: with a maturity of 15, the factor is 1.33 after 5 matches and 2
// from 15 on.
double weightOf(const Pair& pair, double maturity) {
    const TexturePoint& point = *pair.point;
    if (point.matchCount < TexturedObject::NEW_FEATURE_MATCH_COUNT) {
        return TexturedObject::NEW_FEATURE_WEIGHT;
    }
    const double trust =
        point.status == TexturePoint::SUSPECT ? TexturedObject::SUSPECT_FEATURE_WEIGHT : 1;
    return (1 + std::min(point.matchCount, maturity) / maturity) * pair.candidate->weight * trust;
}

Vector positionOf(const Pair& pair) {
    return pair.candidate->feature.getPosition();
}

Placement translationOf(const Pair& pair) {
    return {positionOf(pair) - pair.point->offset};
}

// Tested both ways round, so the order of the pairs does not matter. Growths of 1.2 and 0.7 differ
// by a factor of 1.71 and are refused.
bool growAlike(const Pair& a, const Pair& b) {
    const auto growth = [](const Pair& pair) {
        return pair.candidate->feature.getScale() / pair.point->feature.getScale();
    };
    return growth(a) / growth(b) <= kGrowthRatio && growth(b) / growth(a) <= kGrowthRatio;
}

/// A blob of the frame can stand for one point only. Corners are tracked, and each is its own.
bool shareBlob(const Pair& a, const Pair& b) {
    return a.candidate->status != TexturePoint::TRACKED_CORNER &&
           b.candidate->status != TexturePoint::TRACKED_CORNER &&
           a.candidate->feature.getID() == b.candidate->feature.getID();
}

struct Nearest {
    Pair pair{};
    double squaredDistance = std::numeric_limits<double>::infinity();
};

/// Among the first candidates of `point` that are free and suit, the nearest to where `match`
/// expects it.
template <typename Suits>
Nearest nearestCandidate(TexturePoint* point, const GeometryMatch& match, Suits suits) {
    const Vector expected = match.placement(point->offset);
    // Stays infinitely far if no candidate is free and suits. Both callers refuse that distance,
    // so the null pointers of the empty pair are never followed.
    Nearest nearest;
    unsigned int tried = 0;
    for (const TexturePoint& candidate : point->candidates) {
        const Pair pair{point, &candidate};
        const auto takes = [&](const Pair& other) { return shareBlob(pair, other); };
        if (!suits(pair) || std::ranges::any_of(match.pairs, takes)) continue;
        const double distance = squaredDistance(expected, positionOf(pair));
        if (distance < nearest.squaredDistance) nearest = {pair, distance};
        // Counts only candidates that got past the test above, so those taken or unsuitable do not
        // use up the depth.
        if (++tried == kDepth) break;
    }
    return nearest;
}

// Two or more pairs displace a lone one even with a lower score, since one pair alone is confirmed
// by nothing. Otherwise the score must be higher, and a tie keeps the earlier match.
void keepBetter(GeometryMatch& best, GeometryMatch match) {
    if (match.score > best.score || (match.pairs.size() >= 2 && best.pairs.size() < 2)) {
        best = std::move(match);
    }
}

// Each pair is added at once, so a blob taken by one point is no longer free for the points after
// it. The order of `points` can therefore matter.
void gather(GeometryMatch& match, Points points) {
    const TexturePoint* const seed = match.pairs.empty() ? nullptr : match.pairs.front().point;
    for (TexturePoint* point : points) {
        if (point == seed) continue;
        const Nearest nearest = nearestCandidate(point, match, [](const Pair&) { return true; });
        const double distance = std::sqrt(nearest.squaredDistance);
        if (distance > kAgreementDistance) continue;
        match.pairs.push_back(nearest.pair);
        match.spread += distance;
        // Full marks, 1.5, go to errors up to a third of a pixel; half a pixel gives 1, and the
        // limit of two pixels 0.25. The cap also takes care of an error of zero, where the
        // quotient is infinite.
        match.score += weightOf(nearest.pair, kTranslationMaturity) * std::min(0.5 / distance, 1.5);
    }
}

GeometryMatch gatherAround(const Pair& seed, Points points) {
    const double weight = weightOf(seed, kTranslationMaturity);
    // The seed fits its own placement exactly, so its spread comes from its weight instead: 2 for
    // a weight of 0.5, and 3 at the most.
    GeometryMatch match{{seed}, weight, std::min(1 / weight, 3.0), translationOf(seed)};
    gather(match, points);
    return match;
}

/// Brings the points nearest to their candidates.
Placement fit(const std::vector<Pair>& pairs) {
    Vector from, to;
    for (const Pair& pair : pairs) {
        from = from + pair.point->offset * (1.0 / pairs.size());
        to = to + positionOf(pair) * (1.0 / pairs.size());
    }
    // The stiffness acts like extra points that neither turned nor grew. Two points 10 pixels
    // apart with candidates 20 apart in the same direction give 200 / 150, so a scale of 1.33
    // instead of 2.
    double along = kStiffness, across = 0, extent = kStiffness;
    for (const Pair& pair : pairs) {
        const Vector offset = pair.point->offset - from;
        const Vector position = positionOf(pair) - to;
        along += offset.dot(position);
        across += position.cross(offset).getZ();
        extent += offset.dot(offset);
    }
    Placement placement{{}, std::atan2(across, along), std::hypot(along, across) / extent};
    // The centre is still zero here, so `placement(from)` only turns and scales. The mean offset
    // thus lands on the mean position.
    placement.centre = to - placement(from);
    return placement;
}

// Growing and shrinking count alike: scales of 2 and 0.5 both give 1.
double scaleChangeOf(const Placement& placement) {
    return std::max(placement.scale, 1 / placement.scale) - 1;
}

GeometryMatch gatherAround(const Pair& first, const Pair& second, const Placement& placement,
                           Points points, double maximumError) {
    // Unlike in a match by shift, the spread starts with how much the placement turns and
    // rescales, and grows by squared errors.
    GeometryMatch match{
        {first, second},
        weightOf(first, kSimilarityMaturity) + weightOf(second, kSimilarityMaturity),
        scaleChangeOf(placement) + std::abs(placement.angle),
        placement};
    for (TexturePoint* point : points) {
        if (point == first.point || point == second.point) continue;
        const Nearest nearest = nearestCandidate(
            point, match, [&](const Pair& pair) { return growAlike(first, pair); });
        if (nearest.squaredDistance >= maximumError * maximumError) continue;
        match.pairs.push_back(nearest.pair);
        match.spread += nearest.squaredDistance;
        match.score += weightOf(nearest.pair, kSimilarityMaturity);
    }
    return match;
}

void tryPartner(GeometryMatch& best, const Pair& first, TexturePoint* partner, Points points,
                const SimilarityLimits& limits) {
    unsigned int tried = 0;
    for (const TexturePoint& candidate : partner->candidates) {
        const Pair second{partner, &candidate};
        if (shareBlob(first, second) || !growAlike(first, second)) continue;
        if (const auto placement = getSimilarityTransform(first, second)) {
            if (std::abs(placement->angle) > limits.rotation ||
                scaleChangeOf(*placement) > limits.scaleChange) {
                // A pair beyond the limits is passed over without counting towards the depth.
                continue;
            }
            keepBetter(best, gatherAround(first, second, *placement, points, limits.pointError));
        }
        if (++tried == kDepth) break;
    }
}

}  // namespace

// Turns and scales the offset before adding the centre. With a quarter turn and a scale of 1, (10,
// 0) becomes (0, -10). `fit` and `getSimilarityTransform` rely on this sign of the angle.
Vector Placement::operator()(const Vector& offset) const {
    const double along = scale * std::cos(angle);
    const double across = scale * std::sin(angle);
    return centre + Vector(along * offset.getX() + across * offset.getY(),
                           along * offset.getY() - across * offset.getX());
}

GeometryMatch matchAt(const Placement& placement, Points points) {
    GeometryMatch match{{}, 0, 0, placement};
    gather(match, points);
    return match;
}

GeometryMatch matchTranslation(Points points) {
    GeometryMatch best;
    for (TexturePoint* point : points) {
        for (const TexturePoint& candidate : point->candidates | std::views::take(kDepth)) {
            keepBetter(best, gatherAround({point, &candidate}, points));
        }
    }
    // Each round fits the placement to the current pairs and gathers anew, so pairs may drop out
    // or join. The result replaces the match even if it scores less. A fit needs two pairs to tell
    // a turn or a scale.
    for (int i = 0; i < kRefinements && best.pairs.size() > 1; ++i) {
        best = matchAt(fit(best.pairs), points);
    }
    return best;
}

GeometryMatch matchSimilarity(Points points, const SimilarityLimits& limits) {
    GeometryMatch best;
    for (std::size_t i = 0; i < points.size(); ++i) {
        for (const TexturePoint& candidate : points[i]->candidates | std::views::take(kDepth)) {
            const Pair first{points[i], &candidate};
            // A fallback for when no two candidates imply a placement. Its score stays 0, and the
            // first match of two pairs displaces it in `keepBetter`; from then on this branch is
            // not entered.
            if (best.pairs.empty() ||
                (best.pairs.size() == 1 && candidate.error < best.pairs[0].candidate->error)) {
                best.pairs = {first};
                best.placement = translationOf(first);
            }
            // Starting after `i` tries each two points once, not in both orders.
            for (TexturePoint* partner : points.subspan(i + 1)) {
                tryPartner(best, first, partner, points, limits);
            }
        }
    }
    return best;
}

std::optional<Placement> getSimilarityTransform(const Pair& first, const Pair& second) {
    const Vector from = second.point->offset - first.point->offset;
    const Vector to = positionOf(second) - positionOf(first);
    // The slopes below divide by these.
    if (from.getX() == 0 || to.getX() == 0) return std::nullopt;

    const double slopeFrom = from.getY() / from.getX();
    const double slopeTo = to.getY() / to.getX();
    // The tangent of the difference of two angles, got from their slopes. From (10, 0) to (10,
    // -10) the slopes are 0 and -1, which gives 45 degrees and a scale of 1.41.
    Placement placement{{},
                        std::atan2(slopeFrom - slopeTo, 1 + slopeFrom * slopeTo),
                        to.getLength() / from.getLength()};
    if (std::abs(placement.angle) > 3 || placement.scale > 3 || placement.scale < 0.33) {
        return std::nullopt;
    }
    // Slopes do not tell a segment from its reverse.
    if (placement(from).dot(to) < 0) {
        // From (10, 0) to (-10, 10) the slopes give 45 degrees, which leads to (10, -10), the
        // reverse. Half a turn less gives the right -135 degrees; choosing the sign this way keeps
        // the angle within half a turn.
        placement.angle += placement.angle > 0 ? -std::numbers::pi : std::numbers::pi;
    }
    const Vector middle = (first.point->offset + second.point->offset) * 0.5;
    placement.centre = (positionOf(first) + positionOf(second)) * 0.5 - placement(middle);
    return placement;
}

}  // namespace quarnel::vision::objects
