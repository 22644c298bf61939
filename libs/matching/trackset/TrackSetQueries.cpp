/*
 * Answers questions about the frames and live tracks without changing them. By-frame queries build
 * on `getPoints`, which filters one frame by the active set and keeps the ascending id order that
 * the matching and counting rely on. By-track queries resolve the uid to a canonical id first, and
 * whole tracks are gathered by `getTrackOnFrames` from a list of frames. The queries call one
 * another while they hold the mutex, which therefore has to be recursive.
 */
#include <algorithm>
#include <iterator>
#include <span>

#include "libs/checks/Check.h"
#include "libs/matching/trackset/TrackSet.h"
#include "libs/numerics/tnl_median.h"

namespace Tessel {

namespace {

void copyIds(const std::vector<TrackPoint>& points, std::vector<std::uint32_t>& ids) {
    ids.resize(points.size());
    std::ranges::transform(points, ids.begin(), &TrackPoint::id);
}

}  // namespace

std::int32_t TrackSet::numFrames() const {
    const std::scoped_lock lock(_mutex);
    return _frames.size();
}

std::int32_t TrackSet::numTracks() const {
    const std::scoped_lock lock(_mutex);
    return _activeSet.size();
}

void TrackSet::getFrameRange(std::int32_t& first, std::int32_t& last) const {
    const std::scoped_lock lock(_mutex);
    // Without frames, first lies above last, so a loop from one to the other does not run.
    first = _frames.empty() ? INT32_MAX : _frames.front().index;
    last = _frames.empty() ? -INT32_MAX : _frames.back().index;
}

void TrackSet::getFrames(std::vector<std::int32_t>& frames) const {
    const std::scoped_lock lock(_mutex);
    frames.resize(_frames.size());
    std::ranges::transform(_frames, frames.begin(), &Frame::index);
}

void TrackSet::getTrackIds(std::vector<std::uint32_t>& ids) const {
    const std::scoped_lock lock(_mutex);
    ids.clear();
    for (const auto& entry : _activeSet) ids.push_back(entry.first);
}

void TrackSet::getPoints(std::int32_t frmIdx, std::int32_t minLength,
                         std::vector<TrackPoint>& points) const {
    const std::scoped_lock lock(_mutex);
    points.clear();
    // A missing frame leaves `points` empty, since it was cleared beforehand.
    const Frame* frame = findFrame(frmIdx);
    if (!frame) return;
    points.reserve(frame->points.size());
    // Frames keep the points of deleted tracks, so a point counts only if its id is still in the
    // active set. The length compared is that of the whole track, not the part up to this frame.
    std::ranges::copy_if(frame->points, std::back_inserter(points), [&](const TrackPoint& point) {
        const auto track = _activeSet.find(point.id);
        return track != _activeSet.end() && track->second.info.length >= minLength;
    });
}

void TrackSet::getIds(std::int32_t frmIdx, std::int32_t minLength,
                      std::vector<std::uint32_t>& ids) const {
    std::vector<TrackPoint> points;
    getPoints(frmIdx, minLength, points);
    copyIds(points, ids);
}

void TrackSet::getMatches(std::int32_t frmA, std::int32_t frmB, std::int32_t minLength,
                          std::vector<TrackPoint>& a, std::vector<TrackPoint>& b) const {
    // Held across both calls, so that the two frames are seen in the same state.
    const std::scoped_lock lock(_mutex);
    std::vector<TrackPoint> onA, onB;
    getPoints(frmA, minLength, onA);
    getPoints(frmB, minLength, onB);
    a.clear();
    b.clear();
    const auto byId = &TrackPoint::id;
    // The intersection copies from its first range only, hence the second call with the ranges
    // swapped. With ids 1, 4, 7 on A and 4, 7, 9 on B, `a` gets A's points 4 and 7 and `b` gets
    // B's. A repeated id is kept as often as it occurs on both, so the outputs stay aligned.
    std::ranges::set_intersection(onA, onB, std::back_inserter(a), {}, byId, byId);
    std::ranges::set_intersection(onB, onA, std::back_inserter(b), {}, byId, byId);
}

void TrackSet::getCommonIds(std::int32_t frmA, std::int32_t frmB, std::int32_t minLength,
                            std::vector<std::uint32_t>& ids) const {
    std::vector<TrackPoint> a, b;
    getMatches(frmA, frmB, minLength, a, b);
    copyIds(a, ids);
}

void TrackSet::getSharedIds(const std::vector<std::int32_t>& frames,
                            std::vector<std::uint32_t>& ids) const {
    const std::scoped_lock lock(_mutex);
    std::unordered_map<std::uint32_t, int> sightings;
    std::vector<std::uint32_t> onFrame;
    ids.clear();
    for (const std::int32_t frame : frames) {
        getIds(frame, 2, onFrame);
        // Ids arrive in ascending order, so repeats are neighbours and a track counts once for
        // this pass.
        const auto distinctEnd = std::unique(onFrame.begin(), onFrame.end());
        for (const std::uint32_t id : std::span(onFrame.begin(), distinctEnd)) {
            // Testing for exactly 2 adds an id once: a track seen three times is added at the
            // second sighting and ignored at the third.
            if (++sightings[id] == 2) ids.push_back(id);
        }
    }
    std::ranges::sort(ids);
}

void TrackSet::getPointsOfTracks(std::int32_t frmIdx, const std::vector<std::uint32_t>& uids,
                                 std::vector<TrackPoint>& points) const {
    const std::scoped_lock lock(_mutex);
    // Earlier contents survive the resize, and new places hold a default point. For a missing
    // frame nothing more is done or reported.
    points.resize(uids.size());
    const Frame* frame = findFrame(frmIdx);
    if (!frame) return;

    bool allFound = true;
    for (std::size_t i = 0; i < uids.size(); ++i) {
        const std::uint32_t id = canonicalId(uids[i]);
        if (const TrackPoint* point = findPoint(*frame, id)) {
            // `findPoint` also sees points of deleted tracks. Such a point is reported, yet still
            // copied if the hook returns.
            QUARNEL_CHECK_AS(inActiveSet(id),
                             "it != activeSet_.end() && \"Attempt to access a deleted track\"");
            points[i] = *point;
        } else {
            // Fires only when the frame holds a higher id; the check after the loop covers every
            // miss. On a frame with ids 2, 5, 9, asking for 7 is reported here and again at the
            // end, asking for 12 only at the end.
            QUARNEL_CHECK_AS(frame->points.empty() || frame->points.back().id < id,
                             "id <= sortMap[p].first && \"Track not visible on this frame\"");
            allFound = false;
        }
    }
    QUARNEL_CHECK_AS(allFound, "p == sortMap.size() && \"Track not visible on this frame\"");
}

bool TrackSet::isActive(std::uint32_t uid) const {
    const std::scoped_lock lock(_mutex);
    return inActiveSet(canonicalId(uid));
}

void TrackSet::getTrackRange(std::uint32_t uid, std::int32_t& first, std::int32_t& last) const {
    const std::scoped_lock lock(_mutex);
    const TrackInfo info = trackInfo(uid);
    first = info.first;
    last = info.last;
}

std::int32_t TrackSet::getTrackLength(std::uint32_t uid) const {
    const std::scoped_lock lock(_mutex);
    return trackInfo(uid).length;
}

void TrackSet::getTrack(std::uint32_t uid, std::vector<std::int32_t>& frames,
                        std::vector<TrackPoint>& points) const {
    getTrackBetween(uid, INT32_MIN, INT32_MAX, frames, points);
}

void TrackSet::getTrackBetween(std::uint32_t uid, std::int32_t from, std::int32_t to,
                               std::vector<std::int32_t>& frames,
                               std::vector<TrackPoint>& points) const {
    const std::scoped_lock lock(_mutex);
    const TrackInfo info = trackInfo(uid);
    std::vector<std::int32_t> spanned;
    // The request is clipped to the track's own span: for a track on frames 10 to 20, asking for 5
    // to 15 visits 10 to 15.
    for (auto frame = firstFrameFrom(std::max(from, info.first));
         frame != _frames.end() && frame->index <= std::min(to, info.last); ++frame) {
        spanned.push_back(frame->index);
    }
    // Frames in a gap of the track are dropped by this call. It clears its output before reading
    // its input, so `spanned` must be a vector of its own.
    getTrackOnFrames(uid, spanned, frames, points);
}

void TrackSet::getTrackOnFrames(std::uint32_t uid, const std::vector<std::int32_t>& frames,
                                std::vector<std::int32_t>& foundFrames,
                                std::vector<TrackPoint>& points) const {
    const std::scoped_lock lock(_mutex);
    const std::uint32_t id = canonicalId(uid);
    foundFrames.clear();
    points.clear();
    for (const std::int32_t frmIdx : frames) {
        const Frame* frame = findFrame(frmIdx);
        // The active set is not consulted, which is why points of deleted tracks turn up. Frames
        // that are missing or lack the track are skipped in both outputs.
        if (const TrackPoint* point = frame ? findPoint(*frame, id) : nullptr) {
            foundFrames.push_back(frmIdx);
            points.push_back(*point);
        }
    }
}

TrackSetStats TrackSet::getStatistics() const {
    const std::scoped_lock lock(_mutex);
    TrackSetStats stats{
        .numFrames = numFrames(), .numFramesAdded = _numFramesAdded, .numTracks = numTracks()};
    getFrameRange(stats.first, stats.last);

    std::vector<std::int32_t> lengths;
    double totalLength = 0, totalSpan = 0;
    for (const auto& [id, track] : _activeSet) {
        lengths.push_back(track.info.length);
        totalLength += track.info.length;
        // Both ends count, so frames 3 to 7 span 5. Starting from 1.0 keeps the arithmetic in
        // double, where the difference cannot overflow.
        totalSpan += 1.0 + track.info.last - track.info.first;
    }
    if (!lengths.empty()) stats.medianTrackLength = tnl_median(lengths);
    // Tracks of 4 points over 5 frames and 3 points over 3 give 7 / 8 = 0.875.
    if (totalSpan > 0) stats.fillRatio = totalLength / totalSpan;

    std::vector<std::int32_t> pointsPerFrame;
    std::vector<std::uint32_t> ids;
    for (std::size_t i = 0; i < _frames.size(); ++i) {
        // The lowest possible minimum lets every live track through, whatever its length.
        getIds(_frames[i].index, INT32_MIN, ids);
        pointsPerFrame.push_back(ids.size());
        if (i == 0) continue;
        // Neighbours are adjacent in the set, not in number: frames 3 and 8 are compared when none
        // lies between them.
        getCommonIds(_frames[i - 1].index, _frames[i].index, 2, ids);
        stats.numBreaks += ids.empty();
    }
    if (!pointsPerFrame.empty()) stats.medianPointsPerFrame = tnl_median(pointsPerFrame);

    if (stats.numFrames > 0) {
        // As a double, it avoids integer overflow and truncation: median 10, 50 tracks and 20
        // frames give 250.
        const double median = stats.medianTrackLength;
        stats.squaredLengthDensity = median * median * stats.numTracks / stats.numFrames;
    }
    return stats;
}

}  // namespace Tessel
