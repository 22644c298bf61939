// The track-set file, in 32-bit little-endian fields. An array repeats its count.
//
//   version (1), first frame, last frame
//   frame count, array of frame indices (in any order)
//   frame count, then for each frame: point count, array of TrackPoint
//   handle count, then for each: handle, id
//   track count, then for each: id, TrackInfo
//   next handle, next id, frames added

#include <algorithm>
#include <system_error>

#include "libs/files/ReplaceFile.h"
#include "libs/matching/trackset/BinaryIO.h"
#include "libs/matching/trackset/TrackSet.h"

namespace Tessel {

using BinaryIO::Read;
using BinaryIO::Write;

namespace {

// `read` compares this with the first field and gives up on any other value before it parses more.
constexpr std::int32_t kVersion = 1;

struct HandleEntry {
    std::uint32_t handle;
    std::uint32_t id;
};

struct TrackEntry {
    std::uint32_t id;
    TrackInfo info;
};

// Both structs go to the file as raw memory, so padding or an added field would change its layout.
// A TrackEntry is 4 bytes of id and 12 of TrackInfo.
static_assert(sizeof(TrackPoint) == 16 && sizeof(TrackEntry) == 16);

void writeCount(std::ostream& file, std::size_t count) {
    Write(file, static_cast<std::int32_t>(count));
}

template <class T>
void writeArray(std::ostream& file, const std::vector<T>& elements) {
    writeCount(file, elements.size());
    Write(file, elements.data(), elements.size());
}

template <class T>
std::vector<T> readArray(BinaryIO::InputStream& file) {
    std::vector<T> elements(file.readCount(sizeof(T)));
    Read(file, elements.data(), elements.size());
    return elements;
}

// In the two maps a negative count stands for none.
template <class T>
std::vector<T> readEntries(BinaryIO::InputStream& file) {
    // A single count precedes these entries, since `write` puts them out one by one. `readArray`
    // would take the first field of the first entry for the repeated count.
    std::vector<T> entries(file.checkCount(std::max(Read<std::int32_t>(file), 0), sizeof(T)));
    for (T& entry : entries) entry = Read<T>(file);
    return entries;
}

}  // namespace

// Holds a whole parsed file apart from the set, so that `load` can give up before `adopt` without
// having touched a member.
struct TrackSet::FileContents {
    std::deque<Frame> frames;
    std::vector<HandleEntry> handles;
    std::vector<TrackEntry> tracks;
    std::uint32_t nextHandle = 0;
    std::uint32_t nextId = 0;
    std::int32_t numFramesAdded = 0;

    bool read(BinaryIO::InputStream& file) {
        if (Read<std::int32_t>(file) != kVersion) return false;
        file.ignore(8);  // the frame range follows from the frames
        const auto indices = readArray<std::int32_t>(file);
        // Point arrays are matched to the indices by position, so there must be as many of them.
        if (Read<std::uint32_t>(file) != indices.size()) return false;
        for (const std::int32_t index : indices) {
            frames.push_back({index, readArray<TrackPoint>(file)});
            if (!file) return false;
            // Queries such as `getMatches` merge points by id and need this order. Points that
            // share an id stay in file order.
            std::ranges::stable_sort(frames.back().points, {}, &TrackPoint::id);
        }
        // Has to wait until the loop has paired each index with its points.
        std::ranges::sort(frames, {}, &Frame::index);
        handles = readEntries<HandleEntry>(file);
        tracks = readEntries<TrackEntry>(file);
        nextHandle = Read<std::uint32_t>(file);
        nextId = Read<std::uint32_t>(file);
        numFramesAdded = Read<std::int32_t>(file);
        return !file.fail();
    }

    // The top bit alone tells a handle from a canonical id, so neither may turn up in the other's
    // place. A handle may still map to an id without a live track; `adopt` copes with that.
    bool isConsistent() const {
        const auto isHandle = [](std::uint32_t uid) { return (uid & kHandleBit) != 0; };
        const auto holdsHandle = [&](const Frame& frame) {
            return std::ranges::any_of(frame.points, isHandle, &TrackPoint::id);
        };
        // Equal indices are found only as neighbours, which the sort in `read` makes them: 7, 3, 7
        // becomes 3, 7, 7 and is refused.
        return std::ranges::adjacent_find(frames, {}, &Frame::index) == frames.end() &&
               std::ranges::none_of(frames, holdsHandle) &&
               std::ranges::none_of(tracks, isHandle, &TrackEntry::id) &&
               std::ranges::all_of(handles, isHandle, &HandleEntry::handle) &&
               isHandle(nextHandle) && !isHandle(nextId);
    }
};

bool TrackSet::save(const std::string& path) const {
    const std::scoped_lock lock(_mutex);
    // Tells the two failures apart: an error before the callback runs means that the file could
    // not be opened and throws, a later one returns false.
    bool opened = false;
    try {
        quarnel::files::replaceFile(path, [&](std::ostream& file) {
            opened = true;
            write(file);
            return true;
        });
        return true;
    } catch (const std::system_error&) {
        if (!opened) throw BinaryIO::Exception("BinaryIO::OutputStream failed");
        return false;
    }
}

void TrackSet::write(std::ostream& file) const {
    std::int32_t first, last;
    getFrameRange(first, last);
    std::vector<std::int32_t> indices;
    getFrames(indices);

    for (const std::int32_t field : {kVersion, first, last}) Write(file, field);
    writeArray(file, indices);
    writeCount(file, _frames.size());
    for (const Frame& frame : _frames) writeArray(file, frame.points);
    writeCount(file, _mapHandleToId.size());
    for (const auto& [handle, id] : _mapHandleToId) Write(file, HandleEntry{handle, id});
    writeCount(file, _activeSet.size());
    // The track's handle is left out, because `adopt` restores it from the handle entries.
    for (const auto& [id, track] : _activeSet) Write(file, TrackEntry{id, track.info});
    Write(file, _nextHandle);
    Write(file, _nextId);
    Write(file, _numFramesAdded);
}

bool TrackSet::load(const std::string& path) {
    const std::scoped_lock lock(_mutex);
    BinaryIO::InputStream file(path);
    FileContents contents;
    if (!contents.read(file) || !contents.isConsistent()) return false;
    adopt(contents);
    return true;
}

void TrackSet::adopt(FileContents& contents) {
    _frames = std::move(contents.frames);
    // Tracks go in before the handles, whose loop looks them up. An id already present is
    // overwritten and loses its handle.
    for (const auto& [id, info] : contents.tracks) _activeSet[id] = {info};
    for (const auto& [handle, id] : contents.handles) {
        _mapHandleToId[handle] = id;
        // The test comes first because `operator[]` would create an empty track for an unknown id.
        if (inActiveSet(id)) _activeSet[id].handle = handle;
    }
    _nextHandle = contents.nextHandle;
    _nextId = contents.nextId;
    _numFramesAdded = contents.numFramesAdded;
}

}  // namespace Tessel
