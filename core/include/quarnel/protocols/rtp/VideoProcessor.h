#pragma once

#include <deque>
#include <span>
#include <string_view>

#include "quarnel/protocols/rtp/RTPPacket.h"
#include "quarnel/protocols/sdp/MediaDescription.h"

namespace quarnel::protocols::rtp {

/// What the depacketizers have in common: `process` the packets of one RTP stream in sequence
/// order, and `write` out the coded pictures. Losses are not concealed. For one thread at a time.
class QUARNEL_API VideoProcessor {
public:
    /// The most bytes held for one picture, and also for all those that wait for `write`.
    static constexpr unsigned int MAXIMUM_BUFFERED_LENGTH = 32 << 20;

    virtual ~VideoProcessor() = default;

    /// False unless it describes video, and any "rtpmap" names the encoding of the class.
    bool initialize(const sdp::MediaDescription& description);
    bool isInitialized() const { return _initialized; }
    /// Drops all data and settings, so that it needs `initialize` again.
    virtual void reset() = 0;
    unsigned int getClockRate() const { return _clockRate; }

    /// Takes the packet's payload. False when that is malformed, or when a picture had to be
    /// dropped for the limit above; the pictures that were complete stay.
    bool process(const RTPPacket& packet);
    /// Appends the oldest complete picture; false when there is none.
    bool write(Buffer& out, std::uint32_t& timestamp);

protected:
    static constexpr unsigned int DEFAULT_CLOCK_RATE = 90000;

    explicit VideoProcessor(std::string_view encoding) : _encoding(encoding) {}

    bool start(unsigned int clockRate);
    /// Appends to `assembly`, or empties it when it would grow beyond the limit.
    static bool append(std::vector<std::uint8_t>& assembly, std::span<const std::uint8_t> bytes);
    /// Queues the picture that was assembled, and starts the next.
    bool addPicture(std::uint32_t timestamp);

    std::vector<std::uint8_t> _picture;

private:
    struct Picture {
        std::uint32_t timestamp;
        std::vector<std::uint8_t> bytes;

        std::size_t cost() const { return sizeof(Picture) + bytes.size(); }
    };

    virtual bool processPayload(std::span<const std::uint8_t> payload, const RTPPacket& packet) = 0;
    /// Gets what follows "fmtp:".
    virtual bool processFMTPAttribute(std::string_view value) = 0;

    bool processAttributes(const sdp::MediaDescription& description);
    bool processRTPMapAttribute(std::string_view value);

    std::string_view _encoding;
    bool _initialized = false;
    unsigned int _clockRate = DEFAULT_CLOCK_RATE;
    std::deque<Picture> _queue;
    std::size_t _queueCost = 0;
};

}  // namespace quarnel::protocols::rtp
