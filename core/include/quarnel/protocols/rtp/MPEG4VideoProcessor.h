#pragma once

#include "quarnel/protocols/rtp/VideoProcessor.h"

namespace quarnel::protocols::rtp {

/// Rebuilds MPEG-4 Visual frames from RFC 3016 packets. The decoder configuration is put before
/// each group of VOPs or, in a stream without groups, before each intra frame.
class QUARNEL_API MPEG4VideoProcessor : public VideoProcessor {
public:
    MPEG4VideoProcessor() : VideoProcessor("MP4V-ES") {}

    using VideoProcessor::initialize;
    bool initialize(unsigned int clockRate, const Buffer& configuration);
    void reset() override { *this = {}; }

private:
    bool processPayload(std::span<const std::uint8_t> payload, const RTPPacket& packet) override;
    bool processFMTPAttribute(std::string_view value) override;

    bool finishFrame();
    bool needsConfiguration();

    std::vector<std::uint8_t> _configuration;
    std::uint32_t _timestamp = 0;  ///< Of the frame being assembled.
    bool _hasGroups = false;
};

}  // namespace quarnel::protocols::rtp
