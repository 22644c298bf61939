/*
 * Converts an RTCP sender report body, with the SSRC, times and counts ahead of the reports that
 * ReportPacket handles, and turns the NTP time into a Timestamp.
 */
#include "quarnel/protocols/rtp/SRPacket.h"

#include "core/src/protocols/rtp/Bytes.h"
#include "quarnel/protocols/sdp/TimeDescription.h"

namespace quarnel::protocols::rtp {

bool SRPacket::copy(SRPacket& target) const {
    target = *this;
    return true;
}

Timestamp SRPacket::getNTPTimestamp() const {
    constexpr std::uint64_t kStartOf1970 = 2'208'988'800;
    const std::uint64_t seconds = _ntpTimestamp >> 32;
    // NTP seconds count from 1900, so smaller values lie before 1970 and give an all-zero
    // Timestamp.
    if (seconds < kStartOf1970) return Timestamp(0, 0, 0, 0, 0, 0, 0);
    Timestamp time = sdp::TimeDescription::convert(seconds);
    const std::uint64_t fraction = _ntpTimestamp & UINT32_MAX;
    // A fraction of 0x40000000 is a quarter of 2^32 and gives 250000000 ns.
    time.setNanosecond(static_cast<unsigned int>(fraction * 1'000'000'000 >> 32));
    return time;
}

bool SRPacket::readContent(ByteSpan content, unsigned int count) {
    ByteReader in(content);
    ByteReader sender = in.sub(MINIMUM_LENGTH - 4);
    if (!in.ok() || !readReports(in.rest(), count)) return false;
    // The fields wait until readReports() succeeds, so a failed read changes nothing.
    setSSRC(sender.u32());
    _ntpTimestamp = sender.u64();
    _rtpTimestamp = sender.u32();
    _packetCount = sender.u32();
    _octetCount = sender.u32();
    return true;
}

void SRPacket::writeContent(Bytes& out) const {
    ByteWriter writer(out);
    writer.u32(getSSRC()).u64(_ntpTimestamp).u32(_rtpTimestamp).u32(_packetCount).u32(_octetCount);
    writeReports(out);
}

}  // namespace quarnel::protocols::rtp
