#pragma once

#include <map>
#include <optional>

#include "core/src/vision/mosaic/video/tracking/MatchingBase.h"

namespace Tarrow {

/// Keeps prepared frames, up to a fixed amount of memory, so that each is decoded and searched for
/// corners once. Those that were used longest ago make room.
class KeyFrameCache {
public:
    /// Both are borrowed. The first frame that is read starts `matching`.
    KeyFrameCache(IMovieSource& source, MatchingBase& matching)
        : _source(source), _matching(matching) {}

    /// Nothing for a frame that cannot be read at that very time, or is not of the first's size.
    std::optional<PreparedFrame> get(Ticks timestamp);

    bool isFull() const;
    void clear() { _entries.clear(); }
    /// Whether a frame was refused because the mask does not cover it.
    bool isMaskTooSmall() const { return _maskTooSmall; }

private:
    struct Entry {
        std::optional<PreparedFrame> frame;
        std::uint64_t lastUse = 0;
    };

    std::optional<PreparedFrame> read(Ticks timestamp);

    IMovieSource& _source;
    MatchingBase& _matching;
    bool _started = false;
    bool _maskTooSmall = false;
    std::map<Ticks, Entry> _entries;
    std::uint64_t _uses = 0;
};

}  // namespace Tarrow
