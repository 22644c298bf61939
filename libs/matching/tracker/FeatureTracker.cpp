#include "libs/matching/tracker/FeatureTracker.h"

#include <algorithm>
#include <map>

#include "libs/checks/Check.h"
#include "libs/imagecore/ops/tic_convert.h"
#include "libs/imagecore/pyramid/tic_level_conversions.h"

namespace Tessel {

namespace {

constexpr int kBorder = 32;
constexpr int kMaxLevels = 31;

int halvingsUntilBelow(int width, int limit) {
    int halvings = 0;
    while ((width >> halvings) >= limit) ++halvings;
    return halvings;
}

int finestLevelFor(int width) {
    if (width == 640 || width == 704 || width == 720) return 1;
    if (width == 1440 || width == 1920) return 2;
    return halvingsUntilBelow(width, 1280);
}

bool isUsable(const TrackerParams& params) {
    return params.width > 0 && params.height > 0 && params.finestLevel >= 0 &&
           params.finestLevel < params.numLevels && params.numLevels <= kMaxLevels &&
           params.verifyModel >= kHomography && params.verifyModel <= kEpipolar;
}

bool hasFrameSize(const tic_grey_image& image, const TrackerParams& params) {
    return image.width() == params.width && image.height() == params.height;
}

// By nearest sampling, so that the mask stays two-valued.
tic_grey_image shrinkMask(const tic_grey_image& mask, int level) {
    if (mask.empty()) return {};
    tic_grey_image shrunk(((mask.width() - 1) >> level) + 1, ((mask.height() - 1) >> level) + 1);
    for (int y = 0; y < shrunk.height(); ++y) {
        for (int x = 0; x < shrunk.width(); ++x) shrunk(x, y) = mask(x << level, y << level);
    }
    return shrunk;
}

}  // namespace

bool FeatureTracker::initialize(const Params& params, TrackSet* tracks) {
    Params chosen = params;
    if (!chosen.explicitLevels) {
        chosen.finestLevel = finestLevelFor(chosen.width);
        chosen.numLevels = 1 + halvingsUntilBelow(chosen.width, 176);
    }
    if (!tracks || !isUsable(chosen)) return false;
    params_ = chosen;
    tracks_ = tracks;
    standbyTracks_.clear();
    lastFrame_.reset();
    pyramid_.clear();

    detector_.setQuality(params_.cornerQuality);
    detector_.setDensity(params_.featureDensity);
    detector_.setSubpixel(true);
    detector_.setWindow5x5();
    detector_.setBorder(0);
    primary_->initialize(params_, *tracks_, detector_, lk_);
    standby_->initialize(params_, standbyTracks_, detector_, lk_);
    if (!hasFrameSize(mask_, params_)) mask_ = {};
    shareMask();
    setRegion(defaultRegion(params_.width, params_.height));
    return true;
}

void FeatureTracker::reset() {
    primary_->reset();
    restartStandby();
    lastFrame_.reset();
    setMask({});
    setRegion(defaultRegion(params_.width, params_.height));
}

bool FeatureTracker::setMask(const tic_grey_image& mask) {
    if (!mask.empty() && !hasFrameSize(mask, params_)) return false;
    mask_ = mask.clone();
    shareMask();
    return true;
}

void FeatureTracker::shareMask() {
    const tic_grey_image shrunk = shrinkMask(mask_, params_.finestLevel);
    for (TrackingPipeline& pipeline : pipelines_) pipeline.setUserMask(shrunk);
}

void FeatureTracker::setRegion(const tic_rectangle<int>& region) {
    const auto inFrame =
        tic_rectangle<int>::intersect(region, defaultRegion(params_.width, params_.height));
    for (TrackingPipeline& pipeline : pipelines_) {
        pipeline.setRegion(tic_dyadic_pyramid_convert_rect(0, inFrame, params_.finestLevel));
    }
}

tic_rectangle<int> FeatureTracker::defaultRegion(int width, int height) {
    return {std::min(width - kBorder, kBorder), std::min(height - kBorder, kBorder),
            std::max(width - kBorder, kBorder), std::max(height - kBorder, kBorder)};
}

TrackingState FeatureTracker::processFrame(int frameIndex, const tic_grey_image& frame) {
    if (!QUARNEL_CHECK(tracks_ != nullptr) || !QUARNEL_CHECK(hasFrameSize(frame, params_)) ||
        !QUARNEL_CHECK(!lastFrame_ || frameIndex > *lastFrame_)) {
        return SKIP;
    }
    lastFrame_ = frameIndex;
    buildPyramid(frame);
    const TrackingState state = primary_->step(frameIndex, pyramid_);
    if (state == SKIP) {
        stepStandby(frameIndex);
    } else {
        restartStandby();
    }
    return state;
}

void FeatureTracker::buildPyramid(const tic_grey_image& frame) {
    if (params_.deinterlace) tic_deinterlace(frame, true, deinterlaced_);
    tic_build_dyadic_pyramid(params_.deinterlace ? deinterlaced_ : frame, params_.numLevels,
                             params_.finestLevel, pyramid_);
}

void FeatureTracker::stepStandby(int frameIndex) {
    const TrackingState state = standby_->step(frameIndex, pyramid_);
    if (state == BOOT) {
        standbyTracks_.clear();
    } else if (state == SKIP) {
        restartStandby();
    } else if (state == TRAK &&
               standby_->framesSinceReset() > params_.framesFor(params_.bootTime, 0.9999)) {
        mergeTrackSet();
        std::swap(primary_, standby_);
        primary_->setTrackSet(*tracks_);
        standby_->setTrackSet(standbyTracks_);
        restartStandby();
    }
}

void FeatureTracker::restartStandby() {
    standby_->reset();
    standbyTracks_.clear();
}

void FeatureTracker::mergeTrackSet() {
    std::int32_t firstWritten, lastWritten;
    tracks_->getFrameRange(firstWritten, lastWritten);
    std::vector<std::int32_t> frames;
    standbyTracks_.getFrames(frames);

    std::map<std::uint32_t, std::uint32_t> handles;
    std::vector<TrackPoint> points;
    for (const std::int32_t frame : frames) {
        // The primary also writes the frames that it skips only for their lack of new corners.
        if (frame < lastWritten) continue;
        standbyTracks_.getPoints(frame, 2, points);
        for (TrackPoint& point : points) {
            const auto [entry, isNew] = handles.try_emplace(point.id);
            if (isNew) entry->second = tracks_->newHandle();
            point.id = entry->second;
        }
        tracks_->push(frame, points);
    }
}

}  // namespace Tessel
