#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/codecs/mpeg2/systems/Status.h"

namespace quarnel::codecs::mpeg2 {

/// One packet of an elementary stream (ISO/IEC 13818-1 clause 2.4.3.6, or its MPEG-1 form). The
/// payload lies in a borrowed `Buffer`, which must outlive the packet. Times are in 90 kHz ticks.
///
/// A video packet may have a length of 0, for "unbounded". It is read as a series of fragments,
/// each a valid packet with the same header, of which only the first reports the timestamps.
class QUARNEL_API PESPacket {
public:
    using ReadStatusEnum = mpeg2::ReadStatusEnum;

    /// An empty packet to read into. Clears `payload`.
    explicit PESPacket(Buffer* payload);
    /// A packet to write, around all that `payload` stores. A DTS is written only beside a PTS.
    /// Not valid for a stream id below 0xBC, or when the payload does not fit the 16-bit length and
    /// is not video, which then becomes unbounded.
    PESPacket(Buffer* payload, unsigned char streamID, bool hasPTS, std::uint64_t pts, bool hasDTS,
              std::uint64_t dts);

    /// Whether the header and the payload are complete.
    bool isValid() const { return _valid; }
    /// Also empties the payload.
    void reset();

    unsigned char getStreamID() const { return _streamID; }
    bool isVideo() const { return (_streamID & 0xF0) == 0xE0; }
    bool isAudio() const { return (_streamID & 0xE0) == 0xC0; }
    bool isUnbounded() const { return _packetLength == 0 && isVideo(); }
    /// PES_packet_length: the number of bytes that follow that field.
    unsigned short getPacketLength() const { return _packetLength; }
    unsigned short getHeaderLength() const { return _headerLength; }
    /// Appends the header's bytes; false when not valid.
    bool getHeader(Buffer& out) const;
    std::span<const std::uint8_t> getHeaderBytes() const { return {_header.data(), _headerLength}; }
    Buffer* getPayload() const { return _payload; }

    bool hasPresentationTimestamp() const { return _valid && _times.hasPTS; }
    std::uint64_t getPresentationTimestamp() const { return _times.pts; }
    bool hasDecodingTimestamp() const { return _valid && _times.hasDTS; }
    std::uint64_t getDecodingTimestamp() const { return _times.dts; }

    // The getters give 0 and the setters false unless the packet is valid and its header has flags.
    unsigned char getPESScramblingControl() const { return getFlags(SCRAMBLING) >> 4; }
    bool getPESPriority() const { return getFlags(PRIORITY); }
    bool getDataAlignmentIndicator() const { return getFlags(ALIGNMENT); }
    bool getCopyright() const { return getFlags(COPYRIGHT); }
    bool getOriginalOrCopy() const { return getFlags(ORIGINAL); }
    /// `value` is 0 to 3.
    bool setPESScramblingControl(unsigned char value) {
        return value < 4 && setFlags(SCRAMBLING, value << 4);
    }
    bool setPESPriority(bool value) { return setFlags(PRIORITY, value ? PRIORITY : 0); }
    bool setDataAlignmentIndicator(bool value) {
        return setFlags(ALIGNMENT, value ? ALIGNMENT : 0);
    }
    bool setCopyright(bool value) { return setFlags(COPYRIGHT, value ? COPYRIGHT : 0); }
    bool setOriginalOrCopy(bool value) { return setFlags(ORIGINAL, value ? ORIGINAL : 0); }

    /// Goes on reading where the last call stopped, and drops what it uses from the front of
    /// `input`. After `MALFORMED`, or once valid, the packet must be `reset`. Video is unbounded
    /// whatever length it states, unless it `hasVideoLengths`.
    ReadStatusEnum read(std::span<const std::uint8_t>& input, bool hasVideoLengths = true);
    /// Readies `target` to read the next fragment of this video packet.
    void copyHeaderOnly(PESPacket& target) const;
    /// Makes the packet valid with the MPEG-2 header in `header`, which is then rewound. A
    /// malformed header gives false and leaves the packet not valid.
    bool setHeader(Buffer* header);

private:
    enum Flags : std::uint8_t {
        SCRAMBLING = 0x30,
        PRIORITY = 8,
        ALIGNMENT = 4,
        COPYRIGHT = 2,
        ORIGINAL = 1
    };

    struct Times {
        bool hasPTS = false;
        bool hasDTS = false;
        std::uint64_t pts = 0;
        std::uint64_t dts = 0;
    };

    std::uint8_t getFlags(Flags mask) const;
    bool setFlags(Flags mask, int value);
    void clearHeader();
    ReadStatusEnum readHeader(std::span<const std::uint8_t>& input, bool hasVideoLengths);
    void readTimes();

    Buffer* _payload;
    bool _valid = false;
    bool _headerComplete = false;
    unsigned char _streamID = 0;
    unsigned short _packetLength = 0;
    unsigned short _headerLength = 0;
    std::size_t _payloadLeft = 0;
    Times _times;
    std::array<std::uint8_t, 9 + 255> _header{};
};

}  // namespace quarnel::codecs::mpeg2
