/*
 * Keeps the report blocks and the profile-specific extension that sender and receiver reports have
 * in common. addReport() and removeReport() edit the list, while readReports() and writeReports()
 * convert it for the packet types, which handle the fields ahead of it themselves. addReport()
 * refuses an SSRC that is already listed, but blocks read from the wire are not checked for that.
 */
#include "quarnel/protocols/rtp/ReportPacket.h"

#include <algorithm>

#include "core/src/protocols/rtp/Bytes.h"

namespace quarnel::protocols::rtp {

bool ReportPacket::getReport(std::uint32_t& ssrc, std::uint8_t& fractionLost,
                             std::uint32_t& cumulativeLost, std::uint32_t& highestSequenceNumber,
                             std::uint32_t& jitter, std::uint32_t& lastSR,
                             std::uint32_t& delaySinceLastSR, unsigned int index) const {
    // Past the end, the output arguments keep their values.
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
    // Equality is enough as a limit: reports are added one at a time, and RTCPPacket::read() masks
    // the count it passes on with MAXIMUM_COUNT.
    if (_reports.size() == MAXIMUM_COUNT) return ADD_STATUS_TOO_MANY_REPORTS;
    if (std::ranges::count(_reports, ssrc, &Report::ssrc) != 0) return ADD_STATUS_DUPLICATE;
    if (getRoom() < REPORT_LENGTH) return ADD_STATUS_TOO_LONG;
    _reports.push_back({ssrc, fractionLost, cumulativeLost, highestSequenceNumber, jitter, lastSR,
                        delaySinceLastSR});
    return ADD_STATUS_OK;
}

bool ReportPacket::removeReport(std::uint32_t ssrc) {
    // Removes each match, as a packet that was read can repeat an SSRC.
    return std::erase_if(_reports, [&](const Report& report) { return report.ssrc == ssrc; }) != 0;
}

bool ReportPacket::getProfileSpecificExtension(Buffer& out) const {
    return appendBytes(out, _extension);
}

bool ReportPacket::readReports(ByteSpan content, unsigned int count) {
    // A block takes 4 + 1 + 3 + 4 + 4 + 4 + 4 = 24 bytes, so two blocks in 60 bytes leave 12 for
    // the extension. Checking the size up front keeps the old reports when content is too short.
    if (content.size() < count * REPORT_LENGTH) return false;
    ByteReader in(content);
    _reports.resize(count);
    for (Report& report : _reports) {
        // The braces guarantee reads from left to right, in wire order.
        report = {in.u32(), in.u8(), in.u24(), in.u32(), in.u32(), in.u32(), in.u32()};
    }
    _extension = toBytes(in.rest());
    return true;
}

void ReportPacket::writeReports(Bytes& out) const {
    ByteWriter writer(out);
    for (const Report& report : _reports) {
        // cumulativeLost gets three bytes, so values up to 0xFFFFFF fit.
        writer.u32(report.ssrc).u8(report.fractionLost).u24(report.cumulativeLost);
        writer.u32(report.highestSequenceNumber).u32(report.jitter);
        writer.u32(report.lastSR).u32(report.delaySinceLastSR);
    }
    writer.bytes(_extension);
}

}  // namespace quarnel::protocols::rtp
