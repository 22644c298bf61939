// The geometric checks of a pipeline's step. Each drops its outliers and says whether enough of
// the tracked points are left.

#include <algorithm>

#include "libs/matching/tracker/TrackingPipeline.h"
#include "libs/matching/tracker/VerifyPairs.h"
#include "libs/numerics/timing/Timer.h"

namespace Tessel {

bool TrackingPipeline::checkShortBaseline() {
    const Timer timer(true);
    std::vector<tnl_vector_2> earlier, later;
    for (const Tracked& point : tracked_) {
        earlier.push_back(point.prev);
        later.push_back(point.cur);
    }
    // Across skipped frames the baseline is no longer short.
    const int model = state_ == SKIP ? params_.verifyModel : kHomography;
    std::vector<Tracked> inliers;
    for (const int i : verifyPairs(earlier, later, model, params_, curPyramid_.level_width(0))) {
        inliers.push_back(tracked_[i]);
    }

    stats_.shortBaselineInliers = inliers.size();
    stats_.shortBaselineFraction = float(inliers.size()) / tracked_.size();
    stats_.msShortBaseline = timer.elapsed_ms();
    tracked_ = std::move(inliers);
    return stats_.shortBaselineInliers > params_.minTracks &&
           stats_.shortBaselineFraction > params_.minInlierFraction;
}

// Finds the points that creep too slowly for the short baseline to show it. Younger tracks are
// not judged, and with too few old ones the check passes unrun.
bool TrackingPipeline::checkLongBaseline() {
    const Timer timer(true);
    const int baseline = framesFor(params_.bootTime);
    if (std::int64_t{curFrame_} - baseline < INT32_MIN) return true;
    std::vector<TrackPoint> past;
    tracks_->getPoints(curFrame_ - baseline, baseline, past);

    std::vector<tnl_vector_2> earlier, later;
    std::vector<std::uint32_t> pairedIds;
    for (const Tracked& point : tracked_) {
        const auto then = std::ranges::lower_bound(past, point.id, {}, &TrackPoint::id);
        if (then == past.end() || then->id != point.id) continue;
        earlier.push_back(atLevel(*then, then->level));
        later.push_back(point.cur);
        pairedIds.push_back(point.id);
    }
    if (pairedIds.empty() || std::ssize(pairedIds) < params_.minTracks) return true;

    const std::vector<int> inliers =
        verifyPairs(earlier, later, params_.verifyModel, params_, curPyramid_.level_width(0));
    std::vector<std::uint32_t> outlierIds;
    for (int i = 0; i < std::ssize(pairedIds); ++i) {
        if (!std::ranges::binary_search(inliers, i)) outlierIds.push_back(pairedIds[i]);
    }
    std::erase_if(tracked_, [&](const Tracked& point) {
        return std::ranges::binary_search(outlierIds, point.id);
    });

    stats_.longBaselineInliers = inliers.size();
    stats_.longBaselineFraction = float(inliers.size()) / pairedIds.size();
    stats_.msLongBaseline = timer.elapsed_ms();
    return stats_.longBaselineFraction > params_.minInlierFraction;
}

}  // namespace Tessel
