/*
 * Adds no state to `ReportPacket`, only the packet type and the two content hooks through which
 * `RTCPPacket` reads and writes.
 */
#pragma once

#include "quarnel/protocols/rtp/ReportPacket.h"

namespace quarnel::protocols::rtp {

/// A receiver report (RFC 3550 section 6.4.2).
class QUARNEL_API RRPacket : public ReportPacket {
public:
    static constexpr std::uint8_t PACKET_TYPE = 201;
    // In bytes: four of header and four of SSRC.
    static constexpr unsigned int MINIMUM_LENGTH = 8;

    RRPacket() : ReportPacket(PACKET_TYPE) {}
    bool copy(RRPacket& target) const;

private:
    bool readContent(std::span<const std::uint8_t> content, unsigned int count) override;
    void writeContent(std::vector<std::uint8_t>& out) const override;
};

}  // namespace quarnel::protocols::rtp
