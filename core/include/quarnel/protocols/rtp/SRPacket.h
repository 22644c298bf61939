#pragma once

#include "quarnel/base/Timestamp.h"
#include "quarnel/protocols/rtp/ReportPacket.h"

namespace quarnel::protocols::rtp {

/// A sender report (RFC 3550 section 6.4.1).
class QUARNEL_API SRPacket : public ReportPacket {
public:
    static constexpr std::uint8_t PACKET_TYPE = 200;
    static constexpr unsigned int MINIMUM_LENGTH = 28;

    SRPacket() : ReportPacket(PACKET_TYPE) {}
    bool copy(SRPacket& target) const;

    /// The start of the year 0 for a time before 1970.
    Timestamp getNTPTimestamp() const;
    /// Seconds since 1900 in the upper half, and their fraction in the lower.
    std::uint64_t getNTPTimestampUInt64() const { return _ntpTimestamp; }
    void setNTPTimestamp(std::uint64_t timestamp) { _ntpTimestamp = timestamp; }
    std::uint32_t getRTPTimestamp() const { return _rtpTimestamp; }
    void setRTPTimestamp(std::uint32_t timestamp) { _rtpTimestamp = timestamp; }
    std::uint32_t getSendersPacketCount() const { return _packetCount; }
    void setSendersPacketCount(std::uint32_t count) { _packetCount = count; }
    std::uint32_t getSendersOctetCount() const { return _octetCount; }
    void setSendersOctetCount(std::uint32_t count) { _octetCount = count; }

private:
    bool readContent(std::span<const std::uint8_t> content, unsigned int count) override;
    void writeContent(std::vector<std::uint8_t>& out) const override;

    std::uint64_t _ntpTimestamp = 0;
    std::uint32_t _rtpTimestamp = 0;
    std::uint32_t _packetCount = 0;
    std::uint32_t _octetCount = 0;
};

}  // namespace quarnel::protocols::rtp
