#pragma once

#include "quarnel/protocols/rtp/VideoProcessor.h"

namespace quarnel::protocols::rtp {

/// Rebuilds the access units of an Annex B byte stream from RFC 6184 packets, in the order of
/// their transmission. The parameter sets are put before each IDR picture, until the stream brings
/// others. A NAL unit that has lost a fragment is dropped; an access unit that has lost its marker
/// ends at the next timestamp.
class QUARNEL_API H264VideoProcessor : public VideoProcessor {
public:
    static constexpr std::uint8_t PACKET_TYPE_NALU_LOW = 1;
    static constexpr std::uint8_t PACKET_TYPE_NALU_HIGH = 23;
    static constexpr std::uint8_t PACKET_TYPE_STAP_A = 24;
    static constexpr std::uint8_t PACKET_TYPE_STAP_B = 25;
    static constexpr std::uint8_t PACKET_TYPE_MTAP16 = 26;
    static constexpr std::uint8_t PACKET_TYPE_MTAP24 = 27;
    static constexpr std::uint8_t PACKET_TYPE_FU_A = 28;
    static constexpr std::uint8_t PACKET_TYPE_FU_B = 29;

    H264VideoProcessor() : VideoProcessor("H264") {}

    using VideoProcessor::initialize;
    /// Each of the parameter sets stands behind its start code.
    bool initialize(unsigned int clockRate, const Buffer& parameterSets);
    void reset() override { *this = {}; }

private:
    bool processPayload(std::span<const std::uint8_t> payload, const RTPPacket& packet) override;
    bool processFMTPAttribute(std::string_view value) override;

    bool processAggregate(std::span<const std::uint8_t> payload, const RTPPacket& packet);
    bool processFragment(std::span<const std::uint8_t> payload, const RTPPacket& packet);
    bool processNALU(std::span<const std::uint8_t> unit, std::uint32_t timestamp, bool isLast);

    std::vector<std::uint8_t> _parameterSets;
    std::vector<std::uint8_t> _fragments;
    std::uint16_t _nextSequenceNumber = 0;
    std::uint32_t _timestamp = 0;  ///< Of the picture being assembled.
    bool _hasSlice = false;
};

}  // namespace quarnel::protocols::rtp
