/*
 * Implements the two RTCP report types on a shared base. ReportPacket keeps the blocks and the
 * extension; RRPacket puts an SSRC ahead of them, and SRPacket an SSRC, the NTP and RTP times and
 * the packet and octet counts. Both readContent() methods take their leading bytes, pass the rest
 * to readReports() and store their own fields after that succeeds, so a body that is too short
 * leaves the packet as it was. Writing follows the same order.
 */
#include <algorithm>

#include "core/src/protocols/rtp/Bytes.h"
#include "quarnel/protocols/rtp/RRPacket.h"
#include "quarnel/protocols/rtp/SRPacket.h"
#include "quarnel/protocols/sdp/TimeDescription.h"

namespace quarnel::protocols::rtp {

bool ReportPacket::getReport(std::uint32_t& ssrc, std::uint8_t& fractionLost,
                             std::uint32_t& cumulativeLost, std::uint32_t& highestSequenceNumber,
                             std::uint32_t& jitter, std::uint32_t& lastSR,
                             std::uint32_t& delaySinceLastSR, unsigned int index) const {
    // The arguments are not written for an index out of range, so callers have to look at the
    // result first.
    if (index >= _reports.size()) return false;
    const Report& report = _reports[index];
    ssrc = report.ssrc;
    fractionLost = report.fractionLost;
    cumulativeLost = report.cumulativeLost;
    highestSequenceNumber = report.highestSequenceNumber;
    jitter = report.jitter;
    lastSR = report.lastSR;
    delaySinceLastSR = report.delaySinceLastSR;
    return true;
}

ReportPacket::AddStatusEnum ReportPacket::addReport(std::uint32_t ssrc, std::uint8_t fractionLost,
                                                    std::uint32_t cumulativeLost,
                                                    std::uint32_t highestSequenceNumber,
                                                    std::uint32_t jitter, std::uint32_t lastSR,
                                                    std::uint32_t delaySinceLastSR) {
    if (_reports.size() == MAXIMUM_COUNT) return ADD_STATUS_TOO_MANY_REPORTS;
    // A second report for the same SSRC has to wait until removeReport() has taken out the first.
    if (std::ranges::count(_reports, ssrc, &Report::ssrc) != 0) return ADD_STATUS_DUPLICATE;
    if (getRoom() < REPORT_LENGTH) return ADD_STATUS_TOO_LONG;
    _reports.push_back({ssrc, fractionLost, cumulativeLost, highestSequenceNumber, jitter, lastSR,
                        delaySinceLastSR});
    return ADD_STATUS_OK;
}

bool ReportPacket::removeReport(std::uint32_t ssrc) {
    // More than one block can go, because readReports() accepts repeated SSRCs.
    return std::erase_if(_reports, [&](const Report& report) { return report.ssrc == ssrc; }) != 0;
}

bool ReportPacket::getProfileSpecificExtension(Buffer& out) const {
    return appendBytes(out, _extension);
}

bool ReportPacket::readReports(ByteSpan content, unsigned int count) {
    // Three blocks of 24 bytes need 72; a shorter body is refused before _reports is touched.
    if (content.size() < count * REPORT_LENGTH) return false;
    ByteReader in(content);
    _reports.resize(count);
    for (Report& report : _reports) {
        report = {in.u32(), in.u8(), in.u24(), in.u32(), in.u32(), in.u32(), in.u32()};
    }
    // Whatever follows the counted blocks is the extension, which may be empty.
    _extension = toBytes(in.rest());
    return true;
}

void ReportPacket::writeReports(Bytes& out) const {
    ByteWriter writer(out);
    for (const Report& report : _reports) {
        writer.u32(report.ssrc).u8(report.fractionLost).u24(report.cumulativeLost);
        writer.u32(report.highestSequenceNumber).u32(report.jitter);
        writer.u32(report.lastSR).u32(report.delaySinceLastSR);
    }
    writer.bytes(_extension);
}

bool RRPacket::copy(RRPacket& target) const {
    target = *this;
    return true;
}

bool RRPacket::readContent(ByteSpan content, unsigned int count) {
    ByteReader in(content);
    const std::uint32_t ssrc = in.u32();
    // The SSRC has been taken off by now, so readReports() starts at the first block.
    if (!in.ok() || !readReports(in.rest(), count)) return false;
    setSSRC(ssrc);
    return true;
}

void RRPacket::writeContent(Bytes& out) const {
    ByteWriter(out).u32(getSSRC());
    writeReports(out);
}

bool SRPacket::copy(SRPacket& target) const {
    target = *this;
    return true;
}

Timestamp SRPacket::getNTPTimestamp() const {
    constexpr std::uint64_t kStartOf1970 = 2'208'988'800;
    const std::uint64_t seconds = _ntpTimestamp >> 32;
    // The upper half counts seconds from 1900. Values before 1970, 0 among them, give an all-zero
    // Timestamp instead of a conversion.
    if (seconds < kStartOf1970) return Timestamp(0, 0, 0, 0, 0, 0, 0);
    Timestamp time = sdp::TimeDescription::convert(seconds);
    const std::uint64_t fraction = _ntpTimestamp & UINT32_MAX;
    // The lower half is a fraction of 2^32: 0x80000000 gives 500000000 ns. The product stays below
    // 2^62, so 64 bits hold it.
    time.setNanosecond(static_cast<unsigned int>(fraction * 1'000'000'000 >> 32));
    return time;
}

bool SRPacket::readContent(ByteSpan content, unsigned int count) {
    ByteReader in(content);
    // MINIMUM_LENGTH includes the 4-byte header, which RTCPPacket::read() has already consumed.
    // The reads from sender take 4 + 8 + 4 + 4 + 4 = 24 bytes, and a reader of their own lets the
    // reports be checked before a field is stored.
    ByteReader sender = in.sub(MINIMUM_LENGTH - 4);
    if (!in.ok() || !readReports(in.rest(), count)) return false;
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
