/*
 * Converts an RTCP receiver report body: the sender's SSRC first, then the report blocks and
 * extension that ReportPacket handles.
 */
#include "quarnel/protocols/rtp/RRPacket.h"

#include "core/src/protocols/rtp/Bytes.h"

namespace quarnel::protocols::rtp {

bool RRPacket::copy(RRPacket& target) const {
    target = *this;
    return true;
}

bool RRPacket::readContent(ByteSpan content, unsigned int count) {
    ByteReader in(content);
    const std::uint32_t ssrc = in.u32();
    if (!in.ok() || !readReports(in.rest(), count)) return false;
    // Set last, so that a body that is too short changes nothing.
    setSSRC(ssrc);
    return true;
}

void RRPacket::writeContent(Bytes& out) const {
    ByteWriter(out).u32(getSSRC());
    writeReports(out);
}

}  // namespace quarnel::protocols::rtp
