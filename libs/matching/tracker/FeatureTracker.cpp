/*
 * Feeds video frames to two tracking pipelines that share one detector, one Lucas-Kanade tracker
 * and one pyramid. The primary steps on each accepted frame; the standby steps on the same pyramid
 * when the primary returns `SKIP`, and is restarted otherwise. Once the standby has tracked long
 * enough, its tracks are copied into the caller's set and the two swap roles. `initialize` must
 * succeed first, since it fixes the levels to which the mask and the region are converted.
 */
#include "libs/matching/tracker/FeatureTracker.h"

#include <algorithm>
#include <map>

#include "libs/checks/Check.h"
#include "libs/imagecore/ops/tic_convert.h"
#include "libs/imagecore/pyramid/tic_level_conversions.h"
#include "libs/parallel/OnThisThread.h"

namespace Tessel {

namespace {

constexpr int kBorder = 32;
constexpr int kMaxLevels = 31;

// Counts the halvings, rounded down, that bring `width` below `limit`: 1920 with 176 passes 960,
// 480 and 240 and ends at 120, which gives 4. `limit` must be positive, or the loop would not end.
int halvingsUntilBelow(int width, int limit) {
    int halvings = 0;
    while ((width >> halvings) >= limit) ++halvings;
    return halvings;
}

int finestLevelFor(int width) {
    // The widths named here get a coarser level than the rule below would give: 640 would yield 0,
    // and 1920 would yield 1.
    if (width == 640 || width == 704 || width == 720) return 1;
    if (width == 1440 || width == 1920) return 2;
    return halvingsUntilBelow(width, 1280);
}

bool isUsable(const TrackerParams& params) {
    // `numLevels` is a count, so the coarsest level is one less. The upper bound keeps shifts by a
    // level within the width of an `int`.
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
    // Rounds up, so that a remainder at the edge keeps its pixel: width 5 at level 1 gives 3,
    // sampled from columns 0, 2 and 4. The last sample thus stays inside the mask.
    tic_grey_image shrunk(((mask.width() - 1) >> level) + 1, ((mask.height() - 1) >> level) + 1);
    for (int y = 0; y < shrunk.height(); ++y) {
        for (int x = 0; x < shrunk.width(); ++x) shrunk(x, y) = mask(x << level, y << level);
    }
    return shrunk;
}

}  // namespace

bool FeatureTracker::initialize(const Params& params, TrackSet* tracks) {
    // The levels are chosen in a copy, so that a refusal leaves the tracker as it was.
    Params chosen = params;
    if (!chosen.explicitLevels) {
        chosen.finestLevel = finestLevelFor(chosen.width);
        chosen.numLevels = 1 + halvingsUntilBelow(chosen.width, 176);
    }
    if (!tracks || !isUsable(chosen)) return false;
    _params = chosen;
    _tracks = tracks;
    _standbyTracks.clear();
    _lastFrame.reset();
    _pyramid.clear();

    _detector.setQuality(_params.cornerQuality);
    _detector.setDensity(_params.featureDensity);
    _detector.setSubpixel(true);
    _detector.setWindow5x5();
    _detector.setBorder(0);
    // The primary writes to the caller's set and the standby to a private one, so a failed new
    // start leaves no trace in the caller's tracks.
    _primary->initialize(_params, *_tracks, _detector, _lk);
    _standby->initialize(_params, _standbyTracks, _detector, _lk);
    // The mask must be checked against the new `_params`, and shrunk again even if it stays, since
    // the finest level may have changed.
    if (!hasFrameSize(_mask, _params)) _mask = {};
    shareMask();
    setRegion(defaultRegion(_params.width, _params.height));
    return true;
}

void FeatureTracker::reset() {
    _primary->reset();
    restartStandby();
    _lastFrame.reset();
    setMask({});
    setRegion(defaultRegion(_params.width, _params.height));
}

bool FeatureTracker::setMask(const tic_grey_image& mask) {
    if (!mask.empty() && !hasFrameSize(mask, _params)) return false;
    // The full-size copy is kept, and the pipelines get a version shrunk to the finest level.
    _mask = mask.clone();
    shareMask();
    return true;
}

void FeatureTracker::shareMask() {
    const tic_grey_image shrunk = shrinkMask(_mask, _params.finestLevel);
    for (TrackingPipeline& pipeline : _pipelines) pipeline.setUserMask(shrunk);
}

void FeatureTracker::setRegion(const tic_rectangle<int>& region) {
    // Intersects in full-resolution pixels first, then converts, because the pipelines work in
    // pixels of the finest level.
    const auto inFrame =
        tic_rectangle<int>::intersect(region, defaultRegion(_params.width, _params.height));
    for (TrackingPipeline& pipeline : _pipelines) {
        pipeline.setRegion(tic_dyadic_pyramid_convert_rect(0, inFrame, _params.finestLevel));
    }
}

tic_rectangle<int> FeatureTracker::defaultRegion(int width, int height) {
    // Ordering the two borders keeps the rectangle from turning inside out in small frames: a
    // width of 50 gives 18 to 32, not 32 to 18.
    return {std::min(width - kBorder, kBorder), std::min(height - kBorder, kBorder),
            std::max(width - kBorder, kBorder), std::max(height - kBorder, kBorder)};
}

TrackingState FeatureTracker::processFrame(int frameIndex, const tic_grey_image& frame) {
    if (!QUARNEL_CHECK_AS(_tracks != nullptr, "tracks_ != nullptr") ||
        !QUARNEL_CHECK_AS(hasFrameSize(frame, _params), "hasFrameSize(frame, params_)") ||
        !QUARNEL_CHECK_AS(!_lastFrame || frameIndex > *_lastFrame,
                          "!lastFrame_ || frameIndex > *lastFrame_")) {
        return SKIP;
    }
    // Set before tracking, so a frame on which the pipelines give `SKIP` still counts as seen and
    // cannot be sent again.
    _lastFrame = frameIndex;
    buildPyramid(frame);
    const TrackingState state = _primary->step(frameIndex, _pyramid);
    if (state == SKIP) {
        stepStandby(frameIndex);
    } else {
        // A primary that tracks again makes the standby's work void, so its tracks are discarded.
        restartStandby();
    }
    return state;
}

void FeatureTracker::buildPyramid(const tic_grey_image& frame) {
    if (_params.deinterlace) tic_deinterlace(frame, true, _deinterlaced);
    quarnel::parallel::onThisThread([&] {
        tic_build_dyadic_pyramid(_params.deinterlace ? _deinterlaced : frame, _params.numLevels,
                                 _params.finestLevel, _pyramid);
    });
}

void FeatureTracker::stepStandby(int frameIndex) {
    const TrackingState state = _standby->step(frameIndex, _pyramid);
    if (state == BOOT) {
        // Tracks from before a new start must not be merged later as part of the same run.
        _standbyTracks.clear();
    } else if (state == SKIP) {
        restartStandby();
    } else if (state == TRAK &&
               _standby->framesSinceReset() > _params.framesFor(_params.bootTime, 0.9999)) {
        // The order matters: the merge reads `_standbyTracks`, which the restart clears, and the
        // restart must reach the former primary, so it follows the swap. Both pipelines need their
        // track sets exchanged as well, or the new primary would go on writing to the private one.
        mergeTrackSet();
        std::swap(_primary, _standby);
        _primary->setTrackSet(*_tracks);
        _standby->setTrackSet(_standbyTracks);
        restartStandby();
    }
}

void FeatureTracker::restartStandby() {
    _standby->reset();
    _standbyTracks.clear();
}

void FeatureTracker::mergeTrackSet() {
    std::int32_t firstWritten, lastWritten;
    _tracks->getFrameRange(firstWritten, lastWritten);
    std::vector<std::int32_t> frames;
    _standbyTracks.getFrames(frames);

    // Maps the standby's ids to new handles of the caller's set, as the two sets number their
    // tracks independently. The map outlives the loop over frames, so a track with id 7 in frames
    // 40 and 41 gets one handle for both.
    std::map<std::uint32_t, std::uint32_t> handles;
    std::vector<TrackPoint> points;
    for (const std::int32_t frame : frames) {
        // The primary also writes the frames that it skips only for their lack of new corners.
        if (frame < lastWritten) continue;
        _standbyTracks.getPoints(frame, 2, points);
        for (TrackPoint& point : points) {
            const auto [entry, isNew] = handles.try_emplace(point.id);
            if (isNew) entry->second = _tracks->newHandle();
            point.id = entry->second;
        }
        _tracks->push(frame, points);
    }
}

}  // namespace Tessel
