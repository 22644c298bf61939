#pragma once

#include <cstdint>
#include <deque>
#include <iosfwd>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

namespace Tessel {

/// One observation of a track. The track-set file stores these 16 bytes as they are.
struct TrackPoint {
    std::uint32_t id = 0;
    float x = 0;
    float y = 0;
    std::int32_t level = 0;  ///< The pyramid level on which the point was measured.

    bool operator==(const TrackPoint&) const = default;
};

/// The frames that a track spans, and the number of points pushed for it.
struct TrackInfo {
    std::int32_t first = 0;
    std::int32_t last = 0;
    std::int32_t length = 0;
};

struct TrackSetStats {
    std::int32_t first = 0;
    std::int32_t last = 0;
    std::int32_t numFrames = 0;
    std::int32_t numFramesAdded = 0;  ///< Purged frames included.
    std::int32_t numTracks = 0;
    std::int32_t medianTrackLength = 0;
    std::int32_t medianPointsPerFrame = 0;
    std::int32_t numBreaks = 0;       ///< Neighbouring frames without a common track.
    double fillRatio = 0;             ///< Points over frames spanned; 1 when no track has a gap.
    double squaredLengthDensity = 0;  ///< medianTrackLength² x numTracks / numFrames.
};

/// Feature tracks, frame by frame. Safe to share between threads.
///
/// A new track is named by a handle from `newHandle`; the first `push` that carries the handle
/// gives the track its canonical id (0, 1, 2, ...). A `uid` is either of the two; results hold
/// canonical ids, ascending unless said otherwise. A frame that the set does not hold gives an
/// empty result. Naming a track that does not exist goes to the assertion hook.
class TrackSet {
public:
    static constexpr std::uint32_t kNoId = 0xFFFFFFFF;

    /// Forgets everything; ids and handles start again.
    void clear();

    std::uint32_t newHandle();

    /// Adds points to a new latest frame, or to the latest one. An older frame is reported and
    /// refused.
    bool push(std::int32_t frmIdx, std::vector<TrackPoint> points);

    /// A deleted track's points take up memory until their frames are purged.
    void deleteTrack(std::uint32_t uid);
    void deleteShortTracks(std::int32_t minLength);
    /// Drops the frames before `frmIdx` and the tracks that end there. The other tracks' lengths
    /// lose the points cut off.
    void purgeBefore(std::int32_t frmIdx);

    std::int32_t numFrames() const;
    std::int32_t numTracks() const;
    /// (2147483647, -2147483647) for a set without frames.
    void getFrameRange(std::int32_t& first, std::int32_t& last) const;
    void getFrames(std::vector<std::int32_t>& frames) const;
    /// In no particular order.
    void getTrackIds(std::vector<std::uint32_t>& ids) const;
    TrackSetStats getStatistics() const;

    // By frame. Only live tracks of at least `minLength` points count.

    void getPoints(std::int32_t frmIdx, std::int32_t minLength,
                   std::vector<TrackPoint>& points) const;
    void getIds(std::int32_t frmIdx, std::int32_t minLength, std::vector<std::uint32_t>& ids) const;
    /// `a[i]` and `b[i]` are the same track.
    void getMatches(std::int32_t frmA, std::int32_t frmB, std::int32_t minLength,
                    std::vector<TrackPoint>& a, std::vector<TrackPoint>& b) const;
    void getCommonIds(std::int32_t frmA, std::int32_t frmB, std::int32_t minLength,
                      std::vector<std::uint32_t>& ids) const;
    /// The tracks of two or more points that lie on at least two of `frames`.
    void getSharedIds(const std::vector<std::int32_t>& frames,
                      std::vector<std::uint32_t>& ids) const;
    /// Sizes `points` like `uids` and writes each track's point at the place of its uid. A track
    /// that is not on the frame is reported, and its place keeps what it held.
    void getPointsOfTracks(std::int32_t frmIdx, const std::vector<std::uint32_t>& uids,
                           std::vector<TrackPoint>& points) const;

    // By track. `points[i]` lies on `frames[i]`.

    bool isActive(std::uint32_t uid) const;
    void getTrackRange(std::uint32_t uid, std::int32_t& first, std::int32_t& last) const;
    std::int32_t getTrackLength(std::uint32_t uid) const;
    void getTrack(std::uint32_t uid, std::vector<std::int32_t>& frames,
                  std::vector<TrackPoint>& points) const;
    /// Both ends are included.
    void getTrackBetween(std::uint32_t uid, std::int32_t from, std::int32_t to,
                         std::vector<std::int32_t>& frames, std::vector<TrackPoint>& points) const;
    /// In the order of `frames`. Also finds the points of a deleted track, by its canonical id.
    void getTrackOnFrames(std::uint32_t uid, const std::vector<std::int32_t>& frames,
                          std::vector<std::int32_t>& foundFrames,
                          std::vector<TrackPoint>& points) const;

    // The track-set file. Both throw `BinaryIO::Exception` when it cannot be opened.

    /// False when the file could not be written in full; an earlier one then stays as it was.
    bool save(const std::string& path) const;
    /// Replaces the frames and adds the file's tracks to those present, so load into an empty set.
    /// False for another version and for a damaged file, except that an array whose two counts
    /// disagree throws `BinaryIO::Exception`. A failed load changes nothing.
    bool load(const std::string& path);

private:
    static constexpr std::uint32_t kHandleBit = 0x80000000;

    struct Frame {
        std::int32_t index = 0;
        std::vector<TrackPoint> points;  ///< By ascending id, those of deleted tracks included.
    };
    struct Track {
        TrackInfo info;
        std::uint32_t handle = 0;  ///< Its key in `_mapHandleToId`; 0 when it has none.
    };
    struct FileContents;
    using FrameIterator = std::deque<Frame>::const_iterator;

    // These are called with the mutex held.
    std::uint32_t canonicalId(std::uint32_t uid) const;
    bool inActiveSet(std::uint32_t id) const { return _activeSet.contains(id); }
    TrackInfo trackInfo(std::uint32_t uid) const;
    FrameIterator firstFrameFrom(std::int32_t frmIdx) const;
    const Frame* findFrame(std::int32_t frmIdx) const;
    static const TrackPoint* findPoint(const Frame& frame, std::uint32_t id);
    std::uint32_t extendOrStartTrack(std::uint32_t uid, std::int32_t frmIdx);
    void eraseTrack(std::uint32_t uid);
    void write(std::ostream& file) const;
    void adopt(FileContents& contents);

    std::deque<Frame> _frames;  ///< By ascending index.
    std::unordered_map<std::uint32_t, std::uint32_t> _mapHandleToId;
    std::unordered_map<std::uint32_t, Track> _activeSet;
    std::uint32_t _nextHandle = kHandleBit;
    std::uint32_t _nextId = 0;
    std::int32_t _numFramesAdded = 0;
    mutable std::recursive_mutex _mutex;
};

}  // namespace Tessel
