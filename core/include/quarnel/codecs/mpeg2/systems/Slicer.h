#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "quarnel/base/Buffer.h"
#include "quarnel/codecs/mpeg2/systems/ProgramAssociationTable.h"
#include "quarnel/codecs/mpeg2/systems/ProgramMapTable.h"
#include "quarnel/codecs/mpeg2/systems/TransportStreamDecoder.h"

namespace quarnel::codecs::mpeg2 {

class TransportPacket;

/// Cuts a transport stream of one program into slices that each play alone: a slice begins with
/// the tables and an access point of the MPEG-2 or H.264 video. What comes before the first access
/// point is dropped. The B pictures that lead an open group lean on the slice before, so a slice
/// that is played alone lacks them: as many as stand between two other pictures. Where PES packets
/// are not cut at pictures, the slicer cuts them, and the video's no longer state a length; the
/// first two may stay whole, whatever they hold.
///
/// `read` a chunk and `write` until the answer is `NEED_MORE_DATA`. No whole transport packet is
/// then held back, and of video that is cut at most four bytes, with which an access point may
/// begin. For one thread at a time.
class QUARNEL_API Slicer {
public:
    static constexpr unsigned int MPEG2_TS_PACKET_LENGTH = 188;

    enum StatusEnum {
        NEED_MORE_DATA = 0,  ///< The input is used up, or the room is.
        SLICE_COMPLETE = 1,  ///< What is written next begins a new slice.
        NOT_INITIALIZED = 2,
        UNSUPPORTED_VIDEO = 3,
        INVALID_ARGUMENTS = 4,  ///< Also for room that cannot take the tables and a packet.
    };

    /// A slice ends at the first access point after `sliceLength` bytes; with 0, never. A second
    /// call changes nothing.
    bool initialize(std::uint64_t sliceLength);
    /// With tables that need not be awaited in the stream.
    bool initialize(std::uint64_t sliceLength, const ProgramAssociationTable& association,
                    const ProgramMapTable& program);
    bool isInitialized() const { return _initialized; }

    std::uint64_t getSliceLength() const { return _sliceLength; }
    void setSliceLength(std::uint64_t sliceLength) { _sliceLength = sliceLength; }

    bool read(const unsigned char* data, unsigned int length);
    /// Takes all unread bytes.
    bool read(Buffer& data);

    StatusEnum write(Buffer& out);
    StatusEnum write(unsigned char* out, unsigned int room, unsigned int& length);

    /// Drops the input and waits for an access point again. The tables stay.
    void reset();

private:
    using Bytes = std::vector<std::uint8_t>;
    using Packet = std::span<const std::uint8_t, MPEG2_TS_PACKET_LENGTH>;

    /// A table that is repeated before each slice.
    struct Table {
        unsigned short pid;
        Bytes packets;
        unsigned int written = 0;  ///< Packets with a payload, which the continuity counter counts.
    };

    enum class Slice { AWAITED, NEXT, OPEN };

    StatusEnum write(Bytes& out, std::size_t room);
    TransportPacket next() const;
    bool awaitsAccessPoint() const;
    bool beginsAccessPoint() const;
    bool cutAtAccessPoint();
    std::span<const std::uint8_t> peekVideo() const;
    bool mayEndUnit() const;
    void withholdStart();
    void returnWithheld();
    void replacePacket(Bytes packets);
    bool split(std::size_t videoLength, std::span<const std::uint8_t> rest);
    void process(Packet packet, Bytes& out);
    void follow(const TransportPacket& packet);
    void learnTables(Packet packet);
    bool handleProgramAssociationTable(const ProgramAssociationTable& table);
    bool handleProgramMapTable(const ProgramMapTable& table);
    void writeData(std::span<const std::uint8_t> packets, Table* table, Bytes& out);
    void writeVideo(Packet packet, Bytes& out);
    std::size_t getRoomNeeded() const;

    bool _initialized = false;
    std::uint64_t _sliceLength = 0;
    std::uint64_t _sliceBytes = 0;
    Slice _slice = Slice::AWAITED;  ///< `NEXT` begins with the next packet, and with the tables.

    Bytes _input;
    std::size_t _position = 0;

    TransportStreamDecoder _tableDecoder;
    Table _association{0};  ///< Each is without packets until it is known.
    Table _program{0};
    std::optional<unsigned short> _videoPID;
    unsigned char _videoType = 0;

    Bytes _pesStart;                 ///< Of the present PES packet, until a picture begins in it.
    bool _beginsAmidstUnit = false;  ///< The present PES packet.
    bool _isUnbounded = false;       ///< Whether it states no length.
    bool _cutsPackets = false;       ///< Then no PES packet of the video states its length.
    unsigned int _packetsAdded = 0;  ///< To the video, by cutting PES packets.
    Bytes _lastVideo;                ///< In which a unit may begin.
    Bytes _withheld;                 ///< Video that may begin an access point.
};

}  // namespace quarnel::codecs::mpeg2
