// The operations that change a track set, and its look-ups.

#include "libs/matching/trackset/TrackSet.h"

#include <algorithm>

#include "libs/checks/Check.h"

namespace Tessel {

namespace {

// Counts may come from a file, so they can stand anywhere in their range.
void addSaturating(std::int32_t& count, std::int64_t change) {
    // The sum is taken in 64 bits, so a count at INT32_MAX stays there instead of wrapping.
    count = std::clamp<std::int64_t>(count + change, INT32_MIN, INT32_MAX);
}

}  // namespace

void TrackSet::clear() {
    const std::scoped_lock lock(_mutex);
    _frames.clear();
    _mapHandleToId.clear();
    _activeSet.clear();
    // Numbering restarts, so handles given out earlier must not be used again: they would come to
    // name new tracks.
    _nextHandle = kHandleBit;
    _nextId = 0;
    _numFramesAdded = 0;
}

// The handle has no track until its first `push`; until then `canonicalId` gives `kNoId` for it.
std::uint32_t TrackSet::newHandle() {
    const std::scoped_lock lock(_mutex);
    return _nextHandle++;
}

// Frames must arrive in ascending order, which keeps `_frames` sorted for the binary searches.
// Pushing to the last frame again adds to its points.
bool TrackSet::push(std::int32_t frmIdx, std::vector<TrackPoint> points) {
    const std::scoped_lock lock(_mutex);
    if (!QUARNEL_CHECK_AS(_frames.empty() || frmIdx >= _frames.back().index,
                          "frmIdx_.empty() || frmIdx >= maxFrmIdx_")) {
        return false;
    }
    // Reported before anything changes, since the hook may throw.
    for (const TrackPoint& point : points) {
        const std::uint32_t id = canonicalId(point.id);
        QUARNEL_CHECK_AS(id == kNoId || inActiveSet(id),
                         "inActiveSet(uid) && \"Attempt to push to previously deleted track\"");
    }

    // From here on the points carry ids instead of handles, which the sort below and `findPoint`
    // depend on.
    for (TrackPoint& point : points) point.id = extendOrStartTrack(point.id, frmIdx);
    if (_frames.empty() || frmIdx > _frames.back().index) {
        _frames.push_back({frmIdx, {}});
        addSaturating(_numFramesAdded, 1);
    }
    std::vector<TrackPoint>& list = _frames.back().points;
    list.insert(list.end(), points.begin(), points.end());
    // The whole list is sorted since the frame may already have points: 3 and 7 joined by 5 become
    // 3, 5, 7.
    std::ranges::sort(list, {}, &TrackPoint::id);
    return true;
}

// The first use of a handle starts a track under the next id. Length counts points, not frames:
// pushes on frames 10 and 12 give first 10, last 12 and length 2.
std::uint32_t TrackSet::extendOrStartTrack(std::uint32_t uid, std::int32_t frmIdx) {
    const std::uint32_t id = canonicalId(uid);
    if (id == kNoId) {
        _mapHandleToId[uid] = _nextId;
        _activeSet[_nextId] = {{frmIdx, frmIdx, 1}, uid};
        return _nextId++;
    }
    TrackInfo& info = _activeSet[id].info;
    info.last = frmIdx;
    addSaturating(info.length, 1);
    return id;
}

void TrackSet::deleteTrack(std::uint32_t uid) {
    const std::scoped_lock lock(_mutex);
    eraseTrack(uid);
}

// Expects the caller to hold `_mutex`. The track's points stay in their frames; only its entry and
// its handle go.
void TrackSet::eraseTrack(std::uint32_t uid) {
    const std::uint32_t id = canonicalId(uid);
    QUARNEL_CHECK_AS(id != kNoId, "id != kNoId && \"Attempt to delete non-existent track\"");
    const auto track = _activeSet.find(id);
    if (QUARNEL_CHECK_AS(
            track != _activeSet.end(),
            "it != activeSet_.end() && \"Attempt to delete previously deleted track\"")) {
        _mapHandleToId.erase(track->second.handle);
        _activeSet.erase(track);
    }
    // Matters when the track is already gone but a handle still maps to it. A plain id is no key
    // of this map.
    _mapHandleToId.erase(uid);
}

void TrackSet::deleteShortTracks(std::int32_t minLength) {
    const std::scoped_lock lock(_mutex);
    // Collected first, because erasing a track inside the loop would invalidate the loop's
    // iterator.
    std::vector<std::uint32_t> tooShort;
    for (const auto& [id, track] : _activeSet) {
        if (track.info.length < minLength) tooShort.push_back(id);
    }
    for (const std::uint32_t id : tooShort) eraseTrack(id);
}

// A track with points on frames 8 to 12, purged before 10, loses two points and is left with
// length 3 and first 10. One whose last frame is below `frmIdx` ends.
void TrackSet::purgeBefore(std::int32_t frmIdx) {
    const std::scoped_lock lock(_mutex);
    const auto kept = firstFrameFrom(frmIdx);
    for (auto frame = _frames.cbegin(); frame != kept; ++frame) {
        for (const TrackPoint& point : frame->points) {
            const auto track = _activeSet.find(point.id);
            // Points of deleted tracks are still in the frames and have no length to correct.
            if (track != _activeSet.end()) addSaturating(track->second.info.length, -1);
        }
    }
    _frames.erase(_frames.cbegin(), kept);

    std::vector<std::uint32_t> ended;
    for (auto& [id, track] : _activeSet) {
        if (track.info.last < frmIdx) ended.push_back(id);
        // This is a bound: the track may have no point on `frmIdx` itself.
        track.info.first = std::max(track.info.first, frmIdx);
    }
    for (const std::uint32_t id : ended) eraseTrack(id);
}

std::uint32_t TrackSet::canonicalId(std::uint32_t uid) const {
    // An id comes back unchanged even if its track has ended, so callers still have to look it up
    // in `_activeSet`.
    if (!(uid & kHandleBit)) return uid;
    const auto entry = _mapHandleToId.find(uid);
    return entry == _mapHandleToId.end() ? kNoId : entry->second;
}

TrackInfo TrackSet::trackInfo(std::uint32_t uid) const {
    const std::uint32_t id = canonicalId(uid);
    QUARNEL_CHECK_AS(id != kNoId, "id != kNoId && \"Attempt to access invalid track\"");
    const auto track = _activeSet.find(id);
    if (!QUARNEL_CHECK_AS(track != _activeSet.end(),
                          "it != activeSet_.end() && \"Attempt to access deleted track\"")) {
        // An empty range, with last before first, stands for a track that is not there.
        return {.first = 0, .last = -1, .length = 0};
    }
    return track->second.info;
}

// Gives the end when all frames are earlier.
TrackSet::FrameIterator TrackSet::firstFrameFrom(std::int32_t frmIdx) const {
    return std::ranges::lower_bound(_frames, frmIdx, {}, &Frame::index);
}

// The result points into `_frames`, so it must not be kept across a purge.
const TrackSet::Frame* TrackSet::findFrame(std::int32_t frmIdx) const {
    const auto frame = firstFrameFrom(frmIdx);
    return frame != _frames.end() && frame->index == frmIdx ? &*frame : nullptr;
}

// Needs an id, not a handle, and the order by id that `push` keeps.
const TrackPoint* TrackSet::findPoint(const Frame& frame, std::uint32_t id) {
    const auto point = std::ranges::lower_bound(frame.points, id, {}, &TrackPoint::id);
    return point != frame.points.end() && point->id == id ? &*point : nullptr;
}

}  // namespace Tessel
