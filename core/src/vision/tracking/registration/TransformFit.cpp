#include "core/src/vision/tracking/registration/TransformFit.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "core/src/vision/tracking/registration/Consensus.h"

namespace quarnel::vision {
namespace {

using Transform = cv::Matx33d;

using Subset = std::array<Pair, 4>;
using Side = cv::Point2d Pair::*;

Pair pairOf(const Match& match) {
    return {{match.reference->getU(), match.reference->getV()},
            {match.current->getU(), match.current->getV()}};
}

/// Whether three pairs span less than a square pixel in either image.
bool areCollinear(const Pair& a, const Pair& b, const Pair& c) {
    const auto area = [&](Side side) {
        return std::abs((b.*side - a.*side).cross(c.*side - a.*side)) / 2;
    };
    return area(&Pair::reference) < 1 || area(&Pair::current) < 1;
}

Transform solveSimilarity(const Subset& s) {
    const cv::Point2d from = s[1].current - s[0].current;
    const cv::Point2d to = s[1].reference - s[0].reference;
    const double cosine = to.dot(from) / from.dot(from);  // Both of these are times the scale.
    const double sine = to.cross(from) / from.dot(from);
    const cv::Matx22d linear(cosine, sine, -sine, cosine);
    const cv::Point2d shift = s[0].reference + to / 2 - linear * (s[0].current + from / 2);
    return Transform(cosine, sine, shift.x, -sine, cosine, shift.y, 0, 0, 1);
}

/// The first three points of one image, as homogeneous columns.
cv::Matx33d triangle(const Subset& s, Side side) {
    const cv::Point2d a = s[0].*side;
    const cv::Point2d b = s[1].*side;
    const cv::Point2d c = s[2].*side;
    return {a.x, b.x, c.x, a.y, b.y, c.y, 1, 1, 1};
}

std::optional<Transform> solveAffine(const Subset& s) {
    if (areCollinear(s[0], s[1], s[2])) return std::nullopt;
    Transform h = triangle(s, &Pair::reference) * triangle(s, &Pair::current).inv();
    h(2, 0) = h(2, 1) = 0;  // Without the rounding errors.
    h(2, 2) = 1;
    return h;
}

/// The map from the projective basis to the four points of one image.
cv::Matx33d fromBasis(const Subset& s, Side side) {
    const cv::Matx33d corners = triangle(s, side);
    const cv::Point2d fourth = s[3].*side;
    return corners * cv::Matx33d::diag(corners.inv() * cv::Vec3d(fourth.x, fourth.y, 1));
}

std::optional<Transform> solveProjective(const Subset& s) {
    if (areCollinear(s[0], s[1], s[2]) || areCollinear(s[0], s[1], s[3]) ||
        areCollinear(s[0], s[2], s[3]) || areCollinear(s[1], s[2], s[3])) {
        return std::nullopt;
    }
    const Transform h = fromBasis(s, &Pair::reference) * fromBasis(s, &Pair::current).inv();
    return h / h(2, 2);
}

/// How far a transform may be off anywhere in a region, as a share of its height.
constexpr double kTolerance = 0.015;
/// Matches are taken for mistaken from so many times that on.
constexpr double kReach = 4;
/// A place may lie so many standard errors from where the matches put it.
constexpr double kStandardErrors = 1.5;

/// A grid from corner to corner.
std::vector<cv::Point2d> placesIn(const Rectangle& region) {
    constexpr int kSteps = 8;
    std::vector<cv::Point2d> places;
    for (int i = 0; i <= kSteps; ++i) {
        for (int j = 0; j <= kSteps; ++j) {
            places.emplace_back(region.getX() + region.getWidth() * i / double{kSteps},
                                region.getY() + region.getHeight() * j / double{kSteps});
        }
    }
    return places;
}

/// Visits the subsets in the order of their matches, and remembers the best transform.
class SubsetSearch {
public:
    SubsetSearch(const std::vector<Match>& matches, ImageRegistrar::TransformTypeEnum type,
                 const Constraints& constraints, const std::function<bool()>& shouldStop)
        : _type(type), _constraints(constraints), _shouldStop(shouldStop) {
        for (const Match& match : matches) {
            _pairs.push_back(pairOf(match));
            _middle += _pairs.back().current / static_cast<double>(matches.size());
        }
    }

    /// False if stopped, or if no transform is allowed.
    bool run() { return extend(0, 0) && _best; }

    /// Fits the best transform to all matches near it. False if the result is not allowed, or too
    /// uncertain.
    bool refine(const Regions& regions) {
        const double tolerance = kTolerance * regions.current.getHeight();
        const Consensus consensus(*_best, gatherNear(regions.matches, kReach * tolerance), _type);
        _best = consensus.getTransform();
        return isAllowed(*_best) &&
               std::ranges::all_of(placesIn(regions.current), [&](const cv::Point2d& place) {
                   const cv::Point2d mapped = map(*_best, place);
                   return !regions.reference.contains(Point<double>(mapped.x, mapped.y)) ||
                          kStandardErrors * consensus.getUncertainty(place) <= tolerance;
               });
    }

    Fit getFit() const {
        Fit fit;
        for (const Pair& pair : _pairs) fit.errors.push_back(errorOf(*_best, pair));
        std::ranges::sort(fit.errors);
        fit.medianError = fit.errors[fit.errors.size() / 2];
        fit.transform.setRealValues(_best->val, 3, 3, Homography::ROW_MAJOR);
        return fit;
    }

private:
    /// The matches that the best transform misses by no more than `reach`, or else those it is
    /// from.
    std::vector<Pair> gatherNear(const std::vector<Match>& matches, double reach) const {
        std::vector<Pair> near;
        for (const Match& match : matches) {
            const Pair pair = pairOf(match);
            if (errorOf(*_best, pair) <= reach) near.push_back(pair);
        }
        return near.size() > _pairs.size() ? near : _pairs;
    }

    /// Completes the `chosen` pairs of the subset with those from `next` on. False if stopped.
    bool extend(unsigned int chosen, std::size_t next) {
        if (chosen == 3 && _shouldStop()) return false;
        if (chosen == _type) {
            const std::optional<Transform> candidate = solve();
            if (candidate && isAllowed(*candidate)) consider(*candidate);
            return true;
        }
        for (std::size_t i = next; i < _pairs.size(); ++i) {
            _subset[chosen] = _pairs[i];
            if (!extend(chosen + 1, i + 1)) return false;
        }
        return true;
    }

    std::optional<Transform> solve() const {
        if (_type == ImageRegistrar::SIMILARITY) return solveSimilarity(_subset);
        return _type == ImageRegistrar::AFFINE ? solveAffine(_subset) : solveProjective(_subset);
    }

    /// The same with the middle of the matches as the origin of both images. There a turn or a zoom
    /// of the picture is no shift.
    Transform aboutMiddle(const Transform& h) const {
        const Transform toMiddle(1, 0, _middle.x, 0, 1, _middle.y, 0, 0, 1);
        const Transform fromMiddle(1, 0, -_middle.x, 0, 1, -_middle.y, 0, 0, 1);
        const Transform moved = fromMiddle * h * toMiddle;
        return moved / moved(2, 2);
    }

    bool isAllowed(const Transform& h) const {
        const Transform moved = aboutMiddle(h);
        const bool isSimilarity = _type == ImageRegistrar::SIMILARITY;
        if (isSimilarity && !isWithinSimilarityLimits(moved)) return false;
        if (_constraints.elementsSet) return isWithinBounds(h);
        return isSimilarity || isWithinBounds(moved);
    }

    bool isWithinSimilarityLimits(const Transform& h) const {
        const double shift = std::max(std::abs(h(0, 2)), std::abs(h(1, 2)));
        return std::abs(std::atan2(h(0, 1), h(0, 0))) <= _constraints.maximumRotation &&
               std::abs(std::hypot(h(0, 1), h(0, 0)) - 1) <= _constraints.maximumScaleChange &&
               shift <= _constraints.maximumTranslation;
    }

    bool isWithinBounds(const Transform& h) const {
        for (int i = 0; i < 8; ++i) {
            if (!(h.val[i] >= _constraints.lower(i / 3, i % 3) &&
                  h.val[i] <= _constraints.upper(i / 3, i % 3))) {
                return false;
            }
        }
        return true;
    }

    void consider(const Transform& h) {
        double total = 0;
        for (const Pair& pair : _pairs) {
            total += errorOf(h, pair);
            if (!(total < _leastTotalError)) return;
        }
        _best = h;
        _leastTotalError = total;
    }

    const ImageRegistrar::TransformTypeEnum _type;
    const Constraints& _constraints;
    const std::function<bool()>& _shouldStop;
    std::vector<Pair> _pairs;
    cv::Point2d _middle;  ///< Of their places in the current image.
    Subset _subset;
    std::optional<Transform> _best;
    double _leastTotalError = std::numeric_limits<double>::infinity();
};

}  // namespace

Constraints::Constraints(const Size& size) : maximumTranslation(size.getWidth() / 2.0) {
    const double x = size.getWidth() / 2.0;
    const double y = size.getHeight() / 2.0;
    const double least[3][3] = {{0.5, -0.7, -x}, {-0.7, 0.5, -y}, {-0.01, -0.01, 1}};
    const double most[3][3] = {{1.5, 0.7, x}, {0.7, 1.5, y}, {0.01, 0.01, 1}};
    lower.setValues(least, 3);
    upper.setValues(most, 3);
}

std::optional<Fit> fitTransform(const std::vector<Match>& matches,
                                ImageRegistrar::TransformTypeEnum type,
                                const Constraints& constraints,
                                const std::optional<Regions>& regions,
                                const std::function<bool()>& shouldStop) {
    if (type < ImageRegistrar::SIMILARITY || type > ImageRegistrar::PROJECTIVE) return std::nullopt;
    SubsetSearch search(matches, type, constraints, shouldStop);
    if (!search.run() || (regions && !search.refine(*regions))) return std::nullopt;
    return search.getFit();
}

}  // namespace quarnel::vision
