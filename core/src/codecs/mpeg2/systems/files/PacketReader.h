#pragma once

#include <optional>

#include "core/src/codecs/mpeg2/systems/files/ByteSource.h"
#include "core/src/codecs/mpeg2/systems/files/Timeline.h"
#include "core/src/codecs/mpeg2/systems/transport/PacketSupply.h"
#include "quarnel/codecs/mpeg2/systems/ProgramDemultiplexer.h"
#include "quarnel/codecs/mpeg2/systems/SystemUtilities.h"

namespace quarnel::codecs {

/// How a file wraps its video.
struct Container {
    mpeg2::SystemUtilities::SystemTypeEnum type;
    std::optional<unsigned short> pid;  ///< In a transport stream; without one, the first video.
};

/// Gives the video packets of a transport or program stream, in either direction.
class PacketReader {
public:
    PacketReader(std::shared_ptr<ByteSource> source, Container container, std::uint64_t from,
                 DirectionEnum direction);

    /// Lasts until the next call; null at the end, and once the source has been read beyond `limit`
    /// bytes.
    const mpeg2::PESPacket* next(std::uint64_t limit = kEndOfFile);
    /// Of the next packet that has any.
    std::optional<Timeline::Packet> nextTimes(std::uint64_t limit = kEndOfFile);

    // Of the packet that was given last.

    /// It must have one.
    Timeline::Packet times() const;
    std::uint64_t offset() const { return _offset; }
    /// Whether parts of the stream are missing, in that packet or before it.
    bool isAfterLoss() const { return _losses != _lossesBefore; }
    std::optional<unsigned short> pid() const { return _pid; }
    /// How far the source has been read.
    std::uint64_t position() const { return _chunks.position(); }
    /// How many of its bytes have been.
    std::uint64_t amount() const { return _amount; }

private:
    /// Whether the packet begins with the header of an MPEG-2 or H.264 sequence.
    bool isSequenceStart() const;
    const mpeg2::PESPacket* decodeTransport();
    const mpeg2::PESPacket* decodeProgram();

    ChunkReader _chunks;
    std::uint64_t _amount = 0;
    std::optional<unsigned short> _pid;
    std::uint64_t _offset = 0;
    const mpeg2::PESPacket* _packet = nullptr;
    std::uint64_t _losses = 0;
    std::uint64_t _lossesBefore = 0;  ///< The packet that was given last.
    mpeg2::PacketSupply _pool;
    std::unique_ptr<mpeg2::TransportDemultiplexer> _transport;  ///< Either this or the next.
    std::unique_ptr<mpeg2::ProgramDemultiplexer> _program;
};

}  // namespace quarnel::codecs
