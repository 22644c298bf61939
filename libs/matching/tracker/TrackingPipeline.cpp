/*
 * Moves tracking forward by one frame per `step`. The new pyramid is lined up with that of the
 * last accepted frame, known points are followed across, and the checks thin out `_tracked`. What
 * survives is written to the track set, and the current frame becomes the previous one. A rejected
 * frame leaves `_prevFrame` and `_prevPyramid` alone, so the next one is followed from the last
 * good frame.
 */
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
    _params = params;
    _tracks = &tracks;
    _detector = &detector;
    _lk = &lk;
    reset();
}

// A `_frameCount` of 0 makes the next step accept its frame without tracking. `_burnedIn` and
// `_stats` outlive the reset.
void TrackingPipeline::reset() {
    _frameCount = 0;
    _prevFrame = _curFrame = -1;
    _prevPoints.clear();
    _newPoints.clear();
    _tracked.clear();
    _firstViews.clear();
    _correlator.reset();
    _state = BOOT;
}

TrackingState TrackingPipeline::step(int frameIndex, const tic_grey_pyramid& pyramid) {
    const Timer timer(true);
    _stats = {.frame = frameIndex};
    _keyFrameCause.clear();
    // The gap counts from the last accepted frame: by default 3.5 s give 105 frames, so 106 starts
    // over. This must precede setting `_curFrame`, which `reset` overwrites.
    if (_frameCount > 0 && std::int64_t{frameIndex} - _prevFrame > framesFor(_params.maxFrameGap)) {
        reset();
    }
    _curFrame = frameIndex;
    pyramid.copy_to(_curPyramid);
    const tnl_vector_2 shift = estimateShift();

    bool accepted = true;  // the first frame has nothing to be checked against
    if (_frameCount > 0) {
        loadPreviousTracks();
        trackPoints(shift);
        accepted = verifyFrame();
    }
    if (accepted) acceptFrame();
    // `addedFraction` is 1 at the start of each step, so a step that leaves it alone passes this
    // test.
    advanceState(accepted && _stats.addedFraction > kMinAddedFraction);
    _stats.msTotal = timer.elapsed_ms();
    return _state;
}

bool TrackingPipeline::verifyFrame() {
    const int count = _tracked.size();
    // The 1 added keeps the division finite without previous points. By default 76 followed of 100
    // pass, at 76/101 = 0.752, and 75 do not.
    const bool followed = count > _params.minTracks &&
                          float(count) / (_prevPoints.size() + 1) > _params.minInlierFraction &&
                          _stats.lkForwardBackward < _params.lkMaxForwardBackward;
    if (!followed) return false;
    dropBurnedIn();
    if (!checkShortBaseline()) return false;
    // Culling comes after the verdict, so its random losses cannot fail a frame.
    const bool consistent = checkLongBaseline();
    cullTracks();
    return consistent;
}

// `commitTracks` needs the old `_prevFrame` for the starting points, so the current frame takes
// over last.
void TrackingPipeline::acceptFrame() {
    correctDrift();
    commitTracks();
    measureKeyFrameChange();
    updateKeyFrame();
    _prevFrame = _curFrame;
    std::swap(_prevPyramid, _curPyramid);
    _correlator.swapImages();
}

void TrackingPipeline::cullTracks() {
    const int minAge = framesFor(_params.cullMinAge);
    // The chance to outlive one frame. With 150 frames of half-life it is 0.5^(1/150), about
    // 0.9954.
    const double survival = std::pow(0.5, 1.0 / framesFor(_params.trackHalfLife));
    _stats.died = std::erase_if(_tracked, [&](const Tracked& point) {
        const int length = point.id == TrackSet::kNoId ? 1 : _tracks->getTrackLength(point.id);
        return length >= minAge && double(_random()) / _random.max() >= survival;
    });
}

// A corner becomes a track with two points: where it was detected, and where it is now.
void TrackingPipeline::commitTracks() {
    std::vector<TrackPoint> starts, points;
    for (Tracked& point : _tracked) {
        if (point.id == TrackSet::kNoId) {
            point.id = _tracks->newHandle();
            starts.push_back(atFullResolution(point.id, point.prev, _params.finestLevel));
        }
        points.push_back(atFullResolution(point.id, point.cur, _params.finestLevel));
    }
    // The starts go first because `push` refuses a frame older than its last.
    if (!starts.empty()) _tracks->push(_prevFrame, std::move(starts));
    if (!points.empty()) _tracks->push(_curFrame, std::move(points));
    _newPoints.clear();
    _stats.active = _tracked.size();
}

void TrackingPipeline::advanceState(bool good) {
    // Failed frames count too. By default `bootTime` is 10 frames, so a failure on the ninth
    // starts over and one on the tenth only skips.
    ++_frameCount;
    if (good) {
        _state = _frameCount == 1 ? BOOT : _frameCount == 2 ? STRT : TRAK;
    } else if (_frameCount < framesFor(_params.bootTime)) {
        reset();
    } else {
        _state = SKIP;
    }
}

}  // namespace Tessel
