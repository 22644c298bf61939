// The first stages of a pipeline's step: following points into the current frame.

#include "libs/matching/features/Median.h"
#include "libs/matching/tracker/TrackingPipeline.h"
#include "libs/numerics/timing/Timer.h"

namespace Tessel {

namespace {

bool isInside(const tnl_vector_2& point, const tic_rectangle<int>& region) {
    const double column = std::trunc(point.x()), row = std::trunc(point.y());
    return region.x0 <= column && column < region.x1 && region.y0 <= row && row < region.y1;
}

}  // namespace

tnl_vector_2 TrackingPipeline::estimateShift() {
    const Timer timer(true);
    correlator_.setCurrent(curPyramid_[curPyramid_.n_levels() - 1]);
    if (frameCount_ == 0) return {0, 0};

    float dx, dy, peak, secondPeak;
    correlator_.correlate();
    correlator_.getShift(dx, dy);
    correlator_.getPeaks(peak, secondPeak);
    if (peak > 0) stats_.correlation = 1 - secondPeak / peak;
    stats_.msCorrelation = timer.elapsed_ms();
    return std::ldexp(1.0, curPyramid_.n_levels() - 1) * tnl_vector_2(dx, dy);
}

void TrackingPipeline::loadPreviousTracks() {
    tracks_->getPoints(prevFrame_, 2, prevPoints_);
}

void TrackingPipeline::trackPoints(const tnl_vector_2& shift) {
    const Timer timer(true);
    tracked_.clear();
    for (const TrackPoint& point : prevPoints_) {
        tracked_.push_back({point.id, atLevel(point, params_.finestLevel), {0, 0}});
    }
    for (const tnl_vector_2& corner : newPoints_) {
        tracked_.push_back({TrackSet::kNoId, corner, {0, 0}});
    }
    const float total = tracked_.size();
    if (total == 0) return;

    lk_->set_window_size(params_.lkWindow);
    trackBackward(trackForward(shift));
    stats_.lkLostFraction = (total - tracked_.size()) / total;
    stats_.msTracking = timer.elapsed_ms();
}

// Returns the residuals of the points that it keeps.
std::vector<float> TrackingPipeline::trackForward(const tnl_vector_2& shift) {
    std::vector<tnl_vector_2> starts, guesses, ends;
    for (const Tracked& point : tracked_) {
        starts.push_back(point.prev);
        guesses.push_back(point.prev + shift);
    }
    std::vector<bool> found;
    std::vector<float> residuals, keptResiduals;
    lk_->set_pyramids(prevPyramid_, curPyramid_);
    lk_->track(starts, guesses, ends, found, residuals);

    std::vector<Tracked> kept;
    for (std::size_t i = 0; i < found.size(); ++i) {
        if (found[i] && isInside(ends[i], region_) && residuals[i] <= params_.lkMaxResidual) {
            kept.push_back({tracked_[i].id, starts[i], ends[i]});
            keptResiduals.push_back(residuals[i]);
        }
    }
    tracked_ = std::move(kept);
    return keptResiduals;
}

// Keeps the points that, followed back, return to where they came from.
void TrackingPipeline::trackBackward(const std::vector<float>& forwardResiduals) {
    std::vector<tnl_vector_2> starts, origins, ends;
    for (const Tracked& point : tracked_) {
        starts.push_back(point.cur);
        origins.push_back(point.prev);
    }
    std::vector<bool> found;
    std::vector<float> residuals;
    lk_->set_pyramids(curPyramid_, prevPyramid_);
    lk_->track(starts, origins, ends, found, residuals);

    std::vector<Tracked> kept;
    std::vector<float> allResiduals, squaredMisses;
    for (std::size_t i = 0; i < found.size(); ++i) {
        if (!found[i]) continue;
        const double miss = (ends[i] - origins[i]).norm();
        squaredMisses.push_back(miss * miss);
        allResiduals.insert(allResiduals.end(), {forwardResiduals[i], residuals[i]});
        if (residuals[i] <= params_.lkMaxResidual && miss <= params_.lkMaxForwardBackward) {
            kept.push_back(tracked_[i]);
        }
    }
    tracked_ = std::move(kept);
    stats_.lkResidual = median(std::move(allResiduals));
    stats_.lkForwardBackward = std::sqrt(median(std::move(squaredMisses)));
}

}  // namespace Tessel
