#pragma once

#include <deque>
#include <optional>

#include "core/src/codecs/mpeg2/systems/files/ByteSource.h"
#include "core/src/codecs/mpeg2/systems/files/Timeline.h"

namespace quarnel::codecs {

/// Gives the references of a transport stream's program clock, in either direction.
class ClockReader {
public:
    /// Without a PID, that of the first reference.
    ClockReader(std::shared_ptr<ByteSource> source, std::optional<unsigned short> pid,
                std::uint64_t from, DirectionEnum direction);

    /// Nothing at the end, and once the source has been read beyond `limit` bytes.
    std::optional<Timeline::Packet> next(std::uint64_t limit = kEndOfFile);
    std::optional<unsigned short> pid() const { return _pid; }
    /// How many of the source's bytes have been read.
    std::uint64_t amount() const { return _amount; }

private:
    void scan(const Chunk& chunk);

    std::optional<unsigned short> _pid;
    const DirectionEnum _direction;
    ChunkReader _chunks;
    std::uint64_t _amount = 0;
    std::deque<Timeline::Packet> _found;  ///< In the order in which they are given.
};

}  // namespace quarnel::codecs
