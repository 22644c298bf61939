/*
 * Holds an RTCP BYE packet, the sources that leave and an optional reason, and converts it from
 * and to the packet body. Reading fills locals first, so a truncated body leaves the packet as it
 * was.
 */
#include "quarnel/protocols/rtp/BYEPacket.h"

#include "core/src/protocols/rtp/Bytes.h"
#include "core/src/protocols/rtp/packets/SourceText.h"

namespace quarnel::protocols::rtp {

bool BYEPacket::copy(BYEPacket& target) const {
    target = *this;
    return true;
}

// An index past the end gives 0, which a stored source can also be.
std::uint32_t BYEPacket::getSSRCCSRC(unsigned int index) const {
    return index < _sources.size() ? _sources[index] : 0;
}

bool BYEPacket::setSSRCCSRCs(const std::list<std::uint32_t>& sources) {
    if (sources.size() > MAXIMUM_COUNT) return false;
    _sources.assign(sources.begin(), sources.end());
    return true;
}

bool BYEPacket::getReasonForLeaving(std::string& reason) const {
    reason = _reason;
    return !reason.empty();
}

bool BYEPacket::setReasonForLeaving(const std::string& reason) {
    if (reason.size() > kLongestText) return false;
    _reason = reason;
    return true;
}

bool BYEPacket::readContent(ByteSpan content, unsigned int count) {
    ByteReader in(content);
    std::vector<std::uint32_t> sources(count);
    for (std::uint32_t& source : sources) source = in.u32();
    // A body that ends after the sources has no reason, which reads as an empty one.
    const std::string_view reason = in.atEnd() ? "" : in.text(in.u8());
    if (!in.ok()) return false;
    _sources = std::move(sources);
    _reason = reason;
    return true;
}

void BYEPacket::writeContent(Bytes& out) const {
    ByteWriter writer(out);
    for (const std::uint32_t source : _sources) writer.u32(source);
    if (!_reason.empty()) writeText(writer, _reason);
    // One source and a six-letter reason take 4 + 1 + 6 = 11 bytes, so one byte of fill follows.
    writer.fill(bytesToWordEnd(writer.size()));
}

}  // namespace quarnel::protocols::rtp
