#pragma once

#include <list>
#include <string>

#include "quarnel/protocols/rtp/RTPPacket.h"
#include "quarnel/protocols/sdp/SessionDescription.h"

namespace quarnel::protocols::rtp {

/// Makes RTP packets, on a 90 kHz clock, of the streams in a media file.
///
/// After `initialize` and `enableStream`, `read` the file from its start in chunks of any length,
/// and after each call `packetize` until it needs more data. After the last chunk, `flush` and
/// packetize the rest. For one thread at a time.
class QUARNEL_API MediaPacketizer {
public:
    enum ProcessStatusEnum {
        PACKET_READY = 0,
        NOT_INITIALIZED = 1,
        STREAM_NOT_ENABLED = 2,
        MORE_DATA_NEEDED = 3,
        PROCESSING_FAILED = 4,
    };

    virtual ~MediaPacketizer() = default;

    virtual bool isInitialized() const = 0;
    /// Learns the format from the start of a stream, whose timestamps will come from
    /// `setTimestamp`. The stream is enabled at once.
    virtual bool initialize(Buffer& start, std::uint16_t sequenceNumber) = 0;
    /// `sliced` says that the name is that of a `SlicedFile`.
    virtual bool initialize(const std::string& filename, bool sliced,
                            std::uint16_t sequenceNumber) = 0;

    /// False unless initialised from a file.
    virtual bool generateSessionDescription(sdp::SessionDescription& description) = 0;
    virtual bool generateMediaDescription(sdp::MediaDescription& description) = 0;

    /// In seconds; 0 when unknown.
    virtual double getDuration() = 0;
    virtual std::uint32_t getSSRC() = 0;
    /// Where in the file to go on reading, after a `reset`, to play from a time.
    virtual bool getStartTimeOffset(std::uint64_t& offset, double seconds) = 0;
    virtual bool getRTPTime(std::uint32_t& time, const std::string& stream, double seconds) = 0;
    /// That of the stream's next packet.
    virtual bool getSequenceNumber(std::uint16_t& number, const std::string& stream) = 0;

    /// Appends.
    virtual bool getStreams(std::list<std::string>& names) = 0;
    virtual bool enableStream(const std::string& name) = 0;

    /// Takes `length` bytes out of `data`.
    virtual bool read(Buffer& data, unsigned int length) = 0;
    virtual bool read(const unsigned char* data, unsigned int length) = 0;
    /// Queues the timestamp of one picture.
    virtual void setTimestamp(std::uint32_t timestamp) = 0;
    /// Fills the packet, which needs a payload buffer, and names its stream.
    virtual ProcessStatusEnum packetize(RTPPacket& packet, std::string& stream) = 0;

    /// Marks the end of the input, so that nothing is held back any longer.
    virtual void flush() = 0;
    /// Takes that mark away, for more input to follow.
    virtual void resume() {}
    /// Drops the input, as needed after a seek. Sequence numbers go on, and a `flush` stays.
    virtual void reset() = 0;
};

}  // namespace quarnel::protocols::rtp
