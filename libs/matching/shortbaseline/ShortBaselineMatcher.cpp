/*
 * Pairs the features of two images level by level. For each described feature of A, the prediction
 * gives the centre of a window in B, a grid returns B's features of the same level there, and the
 * epipolar test thins them out. The nearest descriptor becomes a proposal if it passes the
 * difference, ratio, escape and repetition tests. One uniquifier takes the proposals of all
 * levels, and its result becomes the match set. The prediction and the fundamental matrix persist
 * between calls, so they must be set before `match`.
 */
#include "libs/matching/shortbaseline/ShortBaselineMatcher.h"

#include <Eigen/LU>

#include "libs/checks/Check.h"
#include "libs/matching/shortbaseline/MatchUniquifier.h"
#include "libs/matching/shortbaseline/NearestDescriptor.h"
#include "libs/numerics/timing/Timer.h"

namespace Tessel {

void ShortBaselineMatcher::setSearchRadius(int radiusX, int radiusY) {
    _searchRadiusX = radiusX;
    _searchRadiusY = radiusY;
}

void ShortBaselineMatcher::setTranslation(double tx, double ty) {
    setHomography(tnl_matrix_3x3{{1, 0, tx}, {0, 1, ty}, {0, 0, 1}});
    // Must follow `setHomography`, which sets the mode to `Homography`.
    _prediction = Translation;
}

void ShortBaselineMatcher::setHomography(const tnl_matrix_3x3& H) {
    _prediction = Homography;
    _h = H;
    // H must be invertible, since predictions from B to A go through this inverse.
    _hinv = H.inverse();
}

void ShortBaselineMatcher::clearPrediction() {
    _prediction = NoPrediction;
    _h = _hinv = tnl_matrix_3x3::Identity();
}

void ShortBaselineMatcher::predictAtoB(double x, double y, double& xB, double& yB) const {
    const tnl_vector_2 inB = tmv_transfer(_h, tnl_vector_2(x, y));
    xB = inB.x();
    yB = inB.y();
}

void ShortBaselineMatcher::predictBtoA(double x, double y, double& xA, double& yA) const {
    const tnl_vector_2 inA = tmv_transfer(_hinv, tnl_vector_2(x, y));
    xA = inA.x();
    yA = inA.y();
}

tnl_vector_2 ShortBaselineMatcher::predict(const FeaturePoint& feature, Direction direction) const {
    return tmv_transfer(direction == AtoB ? _h : _hinv, tnl_vector_2(feature.x, feature.y));
}

void ShortBaselineMatcher::setFundamental(const tnl_matrix_3x3& F, double threshold) {
    _epipolarMetric.emplace(F);
    _epipolarThreshold = threshold;
}

bool ShortBaselineMatcher::isEpipolarConsistent(const tnl_vector_2& p, const tnl_vector_2& q,
                                                bool backward, double scale) const {
    if (!_epipolarMetric) return true;
    // The metric takes the point of A first, so `backward` swaps the two.
    const double error =
        _epipolarMetric->error(tmv_homogenize(backward ? q : p), tmv_homogenize(backward ? p : q));
    // The limit grows with the square of the scale: a threshold of 2 at scale 3 admits errors
    // below 18.
    return error < scale * scale * _epipolarThreshold;
}

void ShortBaselineMatcher::match(const FeatureSetPtr& featuresA, const FeatureSetPtr& featuresB) {
    const Timer timer(true);
    const FeatureSet &A = *featuresA, &B = *featuresB;
    // This clears the counts of the last call. `stats` refers to the member itself, so what
    // `matchLevel` counts in `_statistics` is seen below.
    Statistics& stats = _statistics = {.featuresA = A.size(), .featuresB = B.size()};

    findEscape(A, B);
    MatchUniquifier uniquifier(A.size(), B.size());
    int rejectedForDifference = 0;
    const int lastLevel = std::min(A.maxLevel(), B.maxLevel());
    // Visits the levels that both ranges span: 0 to 3 and 2 to 5 give 2 and 3. Ranges that do not
    // meet give an empty match set.
    for (int level = std::max(A.minLevel(), B.minLevel()); level <= lastLevel; ++level) {
        for (const Match2View& proposal : matchLevel(A, B, level, rejectedForDifference)) {
            uniquifier.add(proposal, proposal.score);
        }
    }
    std::vector<Match2View> matches;
    uniquifier.getMatches(matches);
    _matchSet = std::make_shared<MatchSet2View>(featuresA, featuresB, std::move(matches));

    stats.matches = stats.descriptorMatches = _matchSet->numMatches();
    stats.percentMatched = percent(stats.matches, std::max(A.size(), B.size()));
    stats.percentDescriptorMatches = 100;
    stats.percentRejectedForDifference = percent(rejectedForDifference, stats.rejected);
    // This share is the remainder, so it also holds the features rejected by `escapes` or
    // `isRepetition`.
    stats.percentRejectedForRatio = percent(stats.rejected - rejectedForDifference, stats.rejected);
    // A fundamental matrix takes precedence in the reported mode, though the prediction still
    // centres the windows.
    stats.mode = _epipolarMetric ? Epipolar : _prediction;
    stats.milliseconds = timer.elapsed_ms();
}

std::vector<Match2View> ShortBaselineMatcher::matchLevel(const FeatureSet& A, const FeatureSet& B,
                                                         int level, int& rejectedForDifference) {
    const PointGrid grid(describedPoints(B, level));
    const int descLen = A.descriptorLength();
    std::vector<GridPoint> candidates;
    std::vector<Match2View> proposals;

    for (const int index : describedFeatures(A, level)) {
        const FeaturePoint& a = A.feature(index);
        const tnl_vector_2 centre = predict(a, AtoB);
        // `radii` scales the window: 2 with a search radius of 50 reaches 100 pixels to each side.
        // Both searches write to the same `candidates`.
        const auto findCandidates = [&](double radii) {
            const double x = radii * _searchRadiusX, y = radii * _searchRadiusY;
            grid.query(centre.x() - x, centre.y() - y, centre.x() + x, centre.y() + y, candidates);
            std::erase_if(candidates, [&](const GridPoint& b) {
                return !isEpipolarConsistent({a.x, a.y}, {b.x, b.y}, false, a.scale);
            });
        };
        findCandidates(1);
        if (candidates.empty()) {
            ++_statistics.withoutCandidate;
            continue;
        }
        QUARNEL_CHECK((descLen & 0x0F) == 0);
        // The lengths belong to the sets, not to the feature, so a mismatch ends the level at the
        // first feature with candidates.
        if (!QUARNEL_CHECK(descLen == B.descriptorLength())) break;

        const Nearest nearest = findNearest(A.descriptor(index, 0), B, candidates);
        const double meanDiff = double{nearest.difference} / descLen;
        // Two perfect candidates give 0 / 0, which is not a number, fails the comparison below and
        // so rejects the feature.
        const double ratio = double{nearest.difference} / nearest.secondDifference;
        // Where the motion exceeds the window, that may hold a repetition of what is sought.
        const auto isRepetition = [&] {
            findCandidates(2);
            const Nearest around = findNearest(A.descriptor(index, 0), B, candidates);
            // With a ratio of 0.75 and a best difference of 400 in the window, anything below 300
            // in the doubled window makes the match doubtful.
            return around.difference < _maxRatio * nearest.difference;
        };
        // `isRepetition` comes last because it searches and compares descriptors again, which the
        // cheaper tests often spare.
        if (meanDiff < _maxMeanAbsDiff && ratio < _maxRatio && !escapes(a, AtoB) &&
            !isRepetition()) {
            proposals.push_back({index, nearest.index, float(meanDiff), float(ratio)});
        } else {
            ++_statistics.rejected;
            // A feature that fails both the difference and the ratio counts here as rejected for
            // its difference.
            rejectedForDifference += !(meanDiff < _maxMeanAbsDiff);
        }
    }
    return proposals;
}

}  // namespace Tessel
