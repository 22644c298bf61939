#pragma once

#include "quarnel/protocols/rtp/VideoProcessor.h"

namespace quarnel::protocols::rtp {

/// Rebuilds MPEG-1 and MPEG-2 pictures from RFC 2250 packets. One that has lost a packet comes out
/// short.
class QUARNEL_API MPEG2VideoProcessor : public VideoProcessor {
public:
    MPEG2VideoProcessor() : VideoProcessor("MPV") {}

    using VideoProcessor::initialize;
    bool initialize(unsigned int clockRate) { return start(clockRate); }
    void reset() override { *this = {}; }

private:
    bool processPayload(std::span<const std::uint8_t> payload, const RTPPacket& packet) override;
    bool processFMTPAttribute(std::string_view) override { return true; }

    // Of the picture being assembled.
    std::uint32_t _identity = 0;  ///< Its temporal reference and type.
    std::uint32_t _timestamp = 0;
};

}  // namespace quarnel::protocols::rtp
