#pragma once

#include <cstdint>
#include <deque>

#include "core/src/codecs/stream/ByteWindow.h"

namespace quarnel::codecs::mpeg2 {

/// Collects a stream that arrives last chunk first, and offers it one group of pictures at a time.
class ReverseGroups {
public:
    /// The bytes from one sequence or picture start code to the next.
    struct Unit {
        Bytes bytes;
        std::uint64_t number;  ///< Tells the units of a stream apart.

        bool startsSequence() const;
        /// Whether the picture is one of a frame's two fields.
        bool isField() const;
    };

    /// False when memory is short.
    bool prepend(ByteSpan chunk);
    void clear();

    /// Extends `group` back to the previous sequence header. False when that has yet to arrive.
    bool gather();
    /// In stream order: a group, and what was kept of the one after it.
    const std::deque<Unit>& group() const { return _group; }
    /// The frames before the second sequence header of `group`.
    unsigned countFrames() const;
    /// Keeps up to `count` units at the front of `group`.
    void keepFirst(std::size_t count);

private:
    ByteWindow _uncut;  ///< What lies before the first unit.
    std::deque<Unit> _units;
    std::deque<Unit> _group;
    std::uint64_t _unitCount = 0;
};

}  // namespace quarnel::codecs::mpeg2
