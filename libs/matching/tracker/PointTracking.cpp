// The first stages of a pipeline's step: following points into the current frame.

#include "libs/matching/tracker/TrackingPipeline.h"
#include "libs/numerics/timing/Timer.h"
#include "libs/numerics/tnl_median.h"

namespace Tessel {

namespace {

bool isInside(const tnl_vector_2& point, const tic_rectangle<int>& region) {
    // Cuts off the fraction, so 99.9 is still inside a region that ends before 100. The comparison
    // stays in `double`, as a wild coordinate might not fit an `int`.
    const double column = std::trunc(point.x()), row = std::trunc(point.y());
    return region.x0 <= column && column < region.x1 && region.y0 <= row && row < region.y1;
}

}  // namespace

tnl_vector_2 TrackingPipeline::estimateShift() {
    const Timer timer(true);
    // Comes before the early return, so that the correlator receives the first frame too.
    _correlator.setCurrent(_curPyramid[_curPyramid.n_levels() - 1]);
    if (_frameCount == 0) return {0, 0};

    float dx, dy, peak, secondPeak;
    _correlator.correlate();
    _correlator.getShift(dx, dy);
    _correlator.getPeaks(peak, secondPeak);
    // Tells how clearly the best peak stands out: peaks of 0.8 and 0.2 give 0.75, and two equal
    // ones give 0. The test avoids a division by zero.
    if (peak > 0) _stats.correlation = 1 - secondPeak / peak;
    _stats.msCorrelation = timer.elapsed_ms();
    // Scales the shift from the coarsest level to the pyramid's finest: with 5 levels the factor
    // is 16, so 1.5 pixels become 24. `trackForward` adds it to positions of that level.
    return std::ldexp(1.0, _curPyramid.n_levels() - 1) * tnl_vector_2(dx, dy);
}

void TrackingPipeline::loadPreviousTracks() {
    _tracks->getPoints(_prevFrame, 2, _prevPoints);
}

void TrackingPipeline::trackPoints(const tnl_vector_2& shift) {
    const Timer timer(true);
    _tracked.clear();
    for (const TrackPoint& point : _prevPoints) {
        // Stored tracks are converted to the finest level, where the new corners already lie.
        _tracked.push_back({point.id, atLevel(point, _params.finestLevel), {0, 0}});
    }
    for (const tnl_vector_2& corner : _newPoints) {
        _tracked.push_back({TrackSet::kNoId, corner, {0, 0}});
    }
    const float total = _tracked.size();
    // Also keeps the lost fraction below from dividing by zero.
    if (total == 0) return;

    _lk->set_window_size(_params.lkWindow);
    // The forward pass runs first and cuts `_tracked` down to its survivors; the backward pass
    // cuts it further. `total` was taken before both, so 150 left of 200 give a lost fraction of
    // 0.25.
    trackBackward(trackForward(shift));
    _stats.lkLostFraction = (total - _tracked.size()) / total;
    _stats.msTracking = timer.elapsed_ms();
}

// Returns the residuals of the points that it keeps.
std::vector<float> TrackingPipeline::trackForward(const tnl_vector_2& shift) {
    std::vector<tnl_vector_2> starts, guesses, ends;
    for (const Tracked& point : _tracked) {
        starts.push_back(point.prev);
        guesses.push_back(point.prev + shift);
    }
    std::vector<bool> found;
    std::vector<float> residuals, keptResiduals;
    _lk->set_pyramids(_prevPyramid, _curPyramid);
    _lk->track(starts, guesses, ends, found, residuals);

    std::vector<Tracked> kept;
    for (std::size_t i = 0; i < found.size(); ++i) {
        if (found[i] && isInside(ends[i], _region) && residuals[i] <= _params.lkMaxResidual) {
            kept.push_back({_tracked[i].id, starts[i], ends[i]});
            // Grows in step with `kept`, because `trackBackward` pairs the residuals with
            // `_tracked` by index.
            keptResiduals.push_back(residuals[i]);
        }
    }
    _tracked = std::move(kept);
    return keptResiduals;
}

// Keeps the points that, followed back, return to where they came from.
void TrackingPipeline::trackBackward(const std::vector<float>& forwardResiduals) {
    std::vector<tnl_vector_2> starts, origins, ends;
    for (const Tracked& point : _tracked) {
        starts.push_back(point.cur);
        origins.push_back(point.prev);
    }
    std::vector<bool> found;
    std::vector<float> residuals;
    // The pyramids change places for the way back, and the known origins serve as guesses instead
    // of a shift.
    _lk->set_pyramids(_curPyramid, _prevPyramid);
    _lk->track(starts, origins, ends, found, residuals);

    std::vector<Tracked> kept;
    std::vector<float> allResiduals, squaredMisses;
    for (std::size_t i = 0; i < found.size(); ++i) {
        if (!found[i]) continue;
        const double miss = (ends[i] - origins[i]).norm();
        // The statistics take in each point that was found again, even one that the limits below
        // then drop, so they show the tracking before the selection.
        squaredMisses.push_back(miss * miss);
        allResiduals.insert(allResiduals.end(), {forwardResiduals[i], residuals[i]});
        if (residuals[i] <= _params.lkMaxResidual && miss <= _params.lkMaxForwardBackward) {
            // Keeps the forward result as it is; the position found on the way back serves just
            // for the test.
            kept.push_back(_tracked[i]);
        }
    }
    _tracked = std::move(kept);
    _stats.lkResidual = tnl_mean_median(std::move(allResiduals));
    // The root turns the squared distance back into pixels.
    _stats.lkForwardBackward = std::sqrt(tnl_mean_median(std::move(squaredMisses)));
}

void TrackingPipeline::correctDrift() {
    std::vector<tnl_vector_2> starts, ends;
    for (const Tracked& point : _tracked) {
        starts.push_back(point.prev);
        ends.push_back(point.cur);
    }
    // Must precede the return below, so that `_firstViews` also advances on frames without tracks.
    _firstViews.advance();
    if (ends.empty()) return;
    _firstViews.correct(_prevPyramid[0], _curPyramid[0], _params.lkWindow, starts,
                        std::vector<bool>(_tracked.size(), true), ends);
    // `correct` adjusts `ends` in place, so the positions are written back by index; ids and
    // previous positions stay.
    for (std::size_t i = 0; i < ends.size(); ++i) _tracked[i].cur = ends[i];
}

}  // namespace Tessel
