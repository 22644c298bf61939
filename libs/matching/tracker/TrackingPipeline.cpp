#include "libs/matching/tracker/TrackingPipeline.h"

#include "libs/numerics/timing/Timer.h"

namespace Tessel {

namespace {

/// A key frame that yields no more than this part of the wanted corners counts as a failure.
constexpr double kMinAddedFraction = 0.9;

TrackPoint atFullResolution(std::uint32_t id, const tnl_vector_2& position, int level) {
    return {id, float(std::ldexp(position.x(), level)), float(std::ldexp(position.y(), level)),
            level};
}

}  // namespace

void TrackingPipeline::initialize(const TrackerParams& params, TrackSet& tracks,
                                  FeatureDetectorShiTomasi& detector,
                                  tic_multiscale_lucas_kanade_ipp& lk) {
    params_ = params;
    tracks_ = &tracks;
    detector_ = &detector;
    lk_ = &lk;
    reset();
}

void TrackingPipeline::reset() {
    frameCount_ = 0;
    prevFrame_ = curFrame_ = -1;
    prevPoints_.clear();
    newPoints_.clear();
    tracked_.clear();
    correlator_.reset();
    state_ = BOOT;
}

TrackingState TrackingPipeline::step(int frameIndex, const tic_grey_pyramid& pyramid) {
    const Timer timer(true);
    stats_ = {.frame = frameIndex};
    keyFrameCause_.clear();
    if (frameCount_ > 0 && std::int64_t{frameIndex} - prevFrame_ > framesFor(params_.maxFrameGap)) {
        reset();
    }
    curFrame_ = frameIndex;
    pyramid.copy_to(curPyramid_);
    const tnl_vector_2 shift = estimateShift();

    bool accepted = true;  // the first frame has nothing to be checked against
    if (frameCount_ > 0) {
        loadPreviousTracks();
        trackPoints(shift);
        accepted = verifyFrame();
    }
    if (accepted) acceptFrame();
    advanceState(accepted && stats_.addedFraction > kMinAddedFraction);
    stats_.msTotal = timer.elapsed_ms();
    return state_;
}

bool TrackingPipeline::verifyFrame() {
    const int count = tracked_.size();
    const bool followed = count > params_.minTracks &&
                          float(count) / (prevPoints_.size() + 1) > params_.minInlierFraction &&
                          stats_.lkForwardBackward < params_.lkMaxForwardBackward;
    if (!followed || !checkShortBaseline()) return false;
    const bool consistent = checkLongBaseline();
    cullTracks();
    return consistent;
}

void TrackingPipeline::acceptFrame() {
    commitTracks();
    measureKeyFrameChange();
    updateKeyFrame();
    prevFrame_ = curFrame_;
    std::swap(prevPyramid_, curPyramid_);
    correlator_.swapImages();
}

void TrackingPipeline::cullTracks() {
    const int minAge = framesFor(params_.cullMinAge);
    const double survival = std::pow(0.5, 1.0 / framesFor(params_.trackHalfLife));
    stats_.died = std::erase_if(tracked_, [&](const Tracked& point) {
        const int length = point.id == TrackSet::kNoId ? 1 : tracks_->getTrackLength(point.id);
        return length >= minAge && double(random_()) / random_.max() >= survival;
    });
}

// A corner becomes a track with two points: where it was detected, and where it is now.
void TrackingPipeline::commitTracks() {
    std::vector<TrackPoint> starts, points;
    for (Tracked& point : tracked_) {
        if (point.id == TrackSet::kNoId) {
            point.id = tracks_->newHandle();
            starts.push_back(atFullResolution(point.id, point.prev, params_.finestLevel));
        }
        points.push_back(atFullResolution(point.id, point.cur, params_.finestLevel));
    }
    if (!starts.empty()) tracks_->push(prevFrame_, std::move(starts));
    if (!points.empty()) tracks_->push(curFrame_, std::move(points));
    newPoints_.clear();
    stats_.active = tracked_.size();
}

void TrackingPipeline::advanceState(bool good) {
    ++frameCount_;
    if (good) {
        state_ = frameCount_ == 1 ? BOOT : frameCount_ == 2 ? STRT : TRAK;
    } else if (frameCount_ < framesFor(params_.bootTime)) {
        reset();
    } else {
        state_ = SKIP;
    }
}

}  // namespace Tessel
