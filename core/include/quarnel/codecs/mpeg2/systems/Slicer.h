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

/// Cuts a transport stream of one program into slices that each play alone: a slice begins with
/// the tables and an access point of the MPEG-2 or H.264 video, or rather with the PES packet in
/// which that begins. What comes before the first access point is dropped.
///
/// `read` a chunk and `write` until the answer is `NEED_MORE_DATA`. Where PES packets are not cut
/// at pictures, one may be held back until it is known what it holds: at the end of the stream,
/// `read` once more, without bytes, and `write` the rest. For one thread at a time.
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

    /// Looks for the headers at which decoding can begin, also where two packets share one.
    class HeaderSearch {
    public:
        enum Place { NOWHERE, IN_LAST_PACKET, HERE };

        /// Where the first begins that ends in this packet of the video.
        Place follow(std::span<const std::uint8_t> video, bool isH264);

        /// Whether the video so far, from the start of a PES packet, is more than a picture.
        bool hasSeveralPictures() const { return _pictures > 2; }  // fields, perhaps

    private:
        Bytes _tail;  ///< What may begin one.
        int _pictures = 0;
    };

    /// A table that is repeated before each slice.
    struct Table {
        unsigned short pid;
        Bytes packets;
        unsigned int written = 0;  ///< Packets with a payload, which the continuity counter counts.
    };

    StatusEnum write(Bytes& out, std::size_t room);
    bool synchronize();
    bool awaitsAccessPoint() const;
    std::optional<bool> beginsAccessPoint(Packet packet);
    void process(Packet packet, bool isAccessPoint, Bytes& out);
    void learnTables(Packet packet);
    bool handleProgramAssociationTable(const ProgramAssociationTable& table);
    bool handleProgramMapTable(const ProgramMapTable& table);
    void writeData(std::span<const std::uint8_t> packets, Table* table, Bytes& out);
    std::size_t getRoomNeeded() const;

    bool _initialized = false;
    std::uint64_t _sliceLength = 0;
    std::uint64_t _sliceBytes = 0;
    bool _startPending = true;
    bool _tablesPending = true;

    Bytes _input;
    std::size_t _position = 0;

    TransportStreamDecoder _tableDecoder;
    Table _association{0};  ///< Each is without packets until it is known.
    Table _program{0};
    std::optional<unsigned short> _videoPID;
    bool _isH264 = false;

    HeaderSearch _written;      ///< In the video that has been written.
    bool _isAligned = true;     ///< Whether each PES packet seems to hold one picture.
    HeaderSearch _ahead;        ///< In the PES packet that is held back.
    std::size_t _searched = 0;  ///< How many bytes of input that has seen.
    bool _hasEnded = false;
};

}  // namespace quarnel::codecs::mpeg2
