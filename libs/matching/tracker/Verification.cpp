// The geometric checks of a pipeline's step. Each drops its outliers and says whether enough of
// the tracked points are left.

#include <algorithm>

#include "libs/matching/tracker/TrackingPipeline.h"
#include "libs/matching/tracker/VerifyPairs.h"
#include "libs/multiview/solvers/HomographyLinearAlgo.h"
#include "libs/numerics/timing/Timer.h"

namespace Tessel {

namespace {

/// The scene moves when this part of the points does. Fewer may be on vehicles.
constexpr double kMovingFraction = 0.25;
constexpr double kLeastSceneMove = 1.5;
/// A symbol's point moves by less than this part of the scene's move, or than its own jitter.
constexpr double kStillFraction = 0.1;
constexpr double kJitter = 0.3;

}  // namespace

// Symbols have the strongest corners of many a video, and would outvote the ground. The slower the
// scene moves, the later it shows that they do not.
void TrackingPipeline::dropBurnedIn() {
    std::vector<const tnl_vector_2*> earlier;
    for (const Tracked& point : _tracked) earlier.push_back(&point.prev);
    dropStandingStill(earlier);

    for (const float seconds : {_params.bootTime, _params.keyFrameMaxGap}) {
        std::vector<TrackPoint> past;
        _tracks->getPoints(_curFrame - framesFor(seconds), 2, past);
        std::vector<tnl_vector_2> positions;
        for (const TrackPoint& point : past) positions.push_back(atLevel(point, point.level));

        earlier.clear();
        for (const Tracked& point : _tracked) {
            const auto then = std::ranges::lower_bound(past, point.id, {}, &TrackPoint::id);
            const bool isOld = then != past.end() && then->id == point.id;
            earlier.push_back(isOld ? &positions[then - past.begin()] : nullptr);
        }
        dropStandingStill(earlier);
    }
}

// Judges the points of which an earlier position is known. Those that move tell how far the scene
// moves at the others: not at all in the middle of a turn or a zoom.
void TrackingPipeline::dropStandingStill(const std::vector<const tnl_vector_2*>& earlier) {
    std::vector<double> moves;
    for (std::size_t i = 0; i < earlier.size(); ++i) {
        if (earlier[i]) moves.push_back((_tracked[i].cur - *earlier[i]).norm());
    }
    if (moves.empty()) return;
    const auto sceneMove = moves.begin() + std::size_t(moves.size() * (1 - kMovingFraction));
    std::ranges::nth_element(moves, sceneMove);
    if (*sceneMove < kLeastSceneMove) return;

    const auto isStill = [&](std::size_t i, double move) {
        return (_tracked[i].cur - *earlier[i]).norm() < std::max(kStillFraction * move, kJitter);
    };
    std::vector<tnl_vector_2> from, to;
    for (std::size_t i = 0; i < earlier.size(); ++i) {
        if (!earlier[i] || isStill(i, *sceneMove)) continue;
        from.push_back(*earlier[i]);
        to.push_back(_tracked[i].cur);
    }
    if (from.size() < 4 || from.size() == moves.size()) return;
    const tnl_matrix_3x3 H = HomographyLinearAlgo::ComputeDLT(from, to);

    std::vector<Tracked> moving;
    for (std::size_t i = 0; i < earlier.size(); ++i) {
        const double move = earlier[i] ? (tmv_transfer(H, *earlier[i]) - *earlier[i]).norm() : 0;
        if (move >= kLeastSceneMove && isStill(i, move)) {
            _burnedIn.push_back({_curFrame, _tracked[i].cur});
        } else {
            moving.push_back(_tracked[i]);
        }
    }
    _tracked = std::move(moving);
}

bool TrackingPipeline::checkShortBaseline() {
    const Timer timer(true);
    std::vector<tnl_vector_2> earlier, later;
    for (const Tracked& point : _tracked) {
        earlier.push_back(point.prev);
        later.push_back(point.cur);
    }
    // Across skipped frames the baseline is no longer short.
    const int model = _state == SKIP ? _params.verifyModel : kHomography;
    std::vector<Tracked> inliers;
    for (const int i : verifyPairs(earlier, later, model, _params, _curPyramid.level_width(0))) {
        inliers.push_back(_tracked[i]);
    }

    _stats.shortBaselineInliers = inliers.size();
    _stats.shortBaselineFraction = float(inliers.size()) / _tracked.size();
    _stats.msShortBaseline = timer.elapsed_ms();
    _tracked = std::move(inliers);
    return _stats.shortBaselineInliers > _params.minTracks &&
           _stats.shortBaselineFraction > _params.minInlierFraction;
}

// Finds the points that creep too slowly for the short baseline to show it. Younger tracks are
// not judged, and with too few old ones the check passes unrun.
bool TrackingPipeline::checkLongBaseline() {
    const Timer timer(true);
    const int baseline = framesFor(_params.bootTime);
    if (std::int64_t{_curFrame} - baseline < INT32_MIN) return true;
    std::vector<TrackPoint> past;
    _tracks->getPoints(_curFrame - baseline, baseline, past);

    std::vector<tnl_vector_2> earlier, later;
    std::vector<std::uint32_t> pairedIds;
    for (const Tracked& point : _tracked) {
        const auto then = std::ranges::lower_bound(past, point.id, {}, &TrackPoint::id);
        if (then == past.end() || then->id != point.id) continue;
        earlier.push_back(atLevel(*then, then->level));
        later.push_back(point.cur);
        pairedIds.push_back(point.id);
    }
    if (pairedIds.empty() || std::ssize(pairedIds) < _params.minTracks) return true;

    const std::vector<int> inliers =
        verifyPairs(earlier, later, _params.verifyModel, _params, _curPyramid.level_width(0));
    std::vector<std::uint32_t> outlierIds;
    for (int i = 0; i < std::ssize(pairedIds); ++i) {
        if (!std::ranges::binary_search(inliers, i)) outlierIds.push_back(pairedIds[i]);
    }
    std::erase_if(_tracked, [&](const Tracked& point) {
        return std::ranges::binary_search(outlierIds, point.id);
    });

    _stats.longBaselineInliers = inliers.size();
    _stats.longBaselineFraction = float(inliers.size()) / pairedIds.size();
    _stats.msLongBaseline = timer.elapsed_ms();
    return _stats.longBaselineFraction > _params.minInlierFraction;
}

}  // namespace Tessel
