// The part of `ShortBaselineMatcher` that notices motion beyond the search window. There repeated
// structures match their next repetition, and agree on it as well as true matches would.

#include <Eigen/LU>
#include <algorithm>

#include "libs/matching/shortbaseline/MatchUniquifier.h"
#include "libs/matching/shortbaseline/NearestDescriptor.h"
#include "libs/matching/shortbaseline/ShortBaselineMatcher.h"
#include "libs/multiview/estimation/tmv_msac.h"

namespace Tessel {

namespace {

/// About so many features tell the motion of all.
constexpr int kProbes = 500;
/// Fewer matches than these, or than this share, may agree by chance.
constexpr int kFewestFollowers = 12;
constexpr double kLeastShare = 0.1;
/// The largest group of repetitions, as a share of the matches that follow the true motion.
constexpr double kRepetitions = 0.25;

struct Step {
    FeaturePoint from;
    tnl_vector_2 to;
};

/// Matches features wherever they lie. Their descriptors differ by less than `limit`.
std::vector<Step> matchAnywhere(const FeatureSet& A, const FeatureSet& B, double limit) {
    MatchUniquifier uniquifier(A.size(), B.size());
    const int stride = 1 + A.size() / kProbes;
    const int lastLevel = std::min(A.maxLevel(), B.maxLevel());
    for (int level = std::max(A.minLevel(), B.minLevel()); level <= lastLevel; ++level) {
        const std::vector<GridPoint> inB = describedPoints(B, level);
        const std::vector<int> inA = describedFeatures(A, level);
        for (std::size_t i = 0; i < inA.size(); i += stride) {
            const Nearest nearest = findNearest(A.descriptor(inA[i], 0), B, inB);
            if (nearest.difference >= limit) continue;
            uniquifier.add({inA[i], nearest.index}, nearest.difference);
        }
    }
    std::vector<Match2View> matches;
    uniquifier.getMatches(matches);
    std::vector<Step> steps;
    for (const Match2View& match : matches) {
        const FeaturePoint& to = B.feature(match.idxB);
        steps.push_back({A.feature(match.idxA), {to.x, to.y}});
    }
    return steps;
}

/// The similarity that most steps follow, within `tolerance` pixels. Those come to the front.
std::pair<tnl_matrix_3x3, int> commonMotion(std::vector<Step>& steps, double tolerance) {
    std::vector<tnl_vector_3> a, b;
    for (const Step& step : steps) {
        a.emplace_back(step.from.x, step.from.y, 1);
        b.push_back(tmv_homogenize(step.to));
    }
    tmv_msac_S estimator;
    estimator.set_threshold(tolerance * tolerance);
    estimator.set_refine(true);
    estimator.set_correspondences(a, b);
    estimator.run();
    const tnl_matrix_3x3& motion = estimator.model();
    const auto others = std::partition(steps.begin(), steps.end(), [&](const Step& step) {
        const tnl_vector_2 from(step.from.x, step.from.y);
        return (tmv_transfer(motion, from) - step.to).norm() < tolerance;
    });
    return {motion, others - steps.begin()};
}

}  // namespace

void ShortBaselineMatcher::findEscape(const FeatureSet& A, const FeatureSet& B) {
    _escape.reset();
    if (A.descriptorLength() != B.descriptorLength()) return;
    const double tolerance = std::max(3.0, std::min(_searchRadiusX, _searchRadiusY) / 5.0);
    std::vector<Step> steps = matchAnywhere(A, B, _maxMeanAbsDiff * A.descriptorLength());
    const auto [motion, followers] = commonMotion(steps, tolerance);

    _escape = {motion, false};
    const int escaping = std::count_if(steps.begin(), steps.begin() + followers,
                                       [&](const Step& step) { return escapes(step.from, AtoB); });
    std::vector<Step> others(steps.begin() + followers, steps.end());
    std::erase_if(others, [&](const Step& step) { return !isInWindow(step.from, step.to, AtoB); });
    const int repetitions = commonMotion(others, tolerance).second;
    if (escaping < kFewestFollowers || escaping < kLeastShare * steps.size() ||
        repetitions > kRepetitions * escaping) {
        _escape.reset();
        return;
    }
    // A strip of the picture says little about the rest.
    _escape->isOfMost = escaping > followers / 2;
}

bool ShortBaselineMatcher::escapes(const FeaturePoint& feature, Direction direction) const {
    if (!_escape || _escape->isOfMost) return _escape.has_value();
    const tnl_matrix_3x3 motion = direction == AtoB ? _escape->motion : _escape->motion.inverse();
    const tnl_vector_2 place = tmv_transfer(motion, tnl_vector_2(feature.x, feature.y));
    return !isInWindow(feature, place, direction);
}

bool ShortBaselineMatcher::isInWindow(const FeaturePoint& feature, const tnl_vector_2& place,
                                      Direction direction) const {
    const tnl_vector_2 miss = (place - predict(feature, direction)).cwiseAbs();
    return miss.x() <= _searchRadiusX && miss.y() <= _searchRadiusY;
}

}  // namespace Tessel
