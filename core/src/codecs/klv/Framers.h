#pragma once

#include <deque>

#include "core/src/codecs/klv/Wire.h"
#include "core/src/codecs/stream/ByteWindow.h"

namespace quarnel::codecs::klv {

/// A complete item in a framer's memory, until its next `read`.
struct Packet {
    Kind kind = Kind::Invalid;
    const std::uint8_t* key = nullptr;
    ByteSpan value;
};

class ForwardFramer {
public:
    /// Takes the place of those bytes of the last block that `next` has not looked at.
    bool read(ByteSpan block);
    Packet next(std::uint32_t maximumLength);

private:
    ByteWindow _window;
    std::size_t _unfinished = 0;  ///< The start of an item, which the next block continues.
    std::size_t _searched = 0;    ///< Where in that item its key may stand once more.
};

/// Looks at each byte once, from the last to the first. An item that turns out to enclose others
/// takes their place.
class ReverseFramer {
public:
    static constexpr std::size_t MAXIMUM_BUFFER_LENGTH = 2 * 1024 * 1024;

    bool read(ByteSpan block, std::uint32_t maximumLength);
    Packet next();
    /// Lets `next` hand out the items that were waiting for an earlier block.
    void flush() { _withheld = 0; }

private:
    /// Positions count from the end of the stream, and so are never positive.
    struct Found {
        Kind kind;
        std::int64_t begin;
        std::int64_t value;
        std::int64_t end;
    };

    void makeRoom(std::size_t count);
    void add(const Found& item);
    bool isCutAtItems(std::size_t blockLength) const;
    std::size_t countPossibleMembers() const;

    ByteWindow _window;
    std::int64_t _windowBegin = 0;
    std::deque<Found> _found;   ///< In stream order; they do not overlap.
    std::size_t _waiting = 0;   ///< So many at the front are not handed out yet,
    std::size_t _withheld = 0;  ///< and so many of those may be members of a universal set.
};

}  // namespace quarnel::codecs::klv
