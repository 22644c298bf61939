/*
 * Holds the last steps that packetizers share: turning ticks into RTP timestamps, filling packets
 * and building SDP descriptions. A description starts with describeSession(), may get a range, and
 * then takes its media through addStream().
 */
#include "core/src/protocols/rtp/packetizers/Output.h"

#include <cmath>
#include <ctime>

#include "core/src/protocols/text/Text.h"

namespace quarnel::protocols::rtp {

std::uint32_t toTimestamp(double ticks) {
    if (!std::isfinite(ticks)) return 0;
    // fmod keeps the sign, and converting a negative double straight to an unsigned type is
    // undefined. By way of the signed type it wraps: -90000 becomes 4294877296.
    return static_cast<std::uint32_t>(static_cast<std::int64_t>(std::fmod(ticks, 0x1p32)));
}

MediaPacketizer::ProcessStatusEnum fillRTPPacketFields(RTPPacket& packet, PacketFields fields,
                                                       ByteSpan payload) {
    Buffer& buffer = *packet.getPayload();
    // Assigning a fresh packet around the same buffer drops all old header fields. The buffer is
    // emptied further down, so `payload` must not be a view into it.
    packet = RTPPacket(&buffer);
    packet.setPayloadType(fields.payloadType);
    packet.setMarker(fields.marker);
    packet.setSequenceNumber(fields.sequenceNumber);
    packet.setTimestamp(fields.timestamp);
    packet.setSSRC(fields.ssrc);
    buffer.clear();
    return appendBytes(buffer, payload) ? MediaPacketizer::PACKET_READY
                                        : MediaPacketizer::PROCESSING_FAILED;
}

sdp::SessionDescription describeSession() {
    sdp::TimeDescription always;
    // In SDP, zero for both start and stop means a session without time bounds.
    always.setActiveTimestamps(0, 0);

    sdp::SessionDescription session;
    session.setProtocolVersion(0);
    session.setOrigin("-", std::to_string(std::clock()), "0", "IN", "IP4", "0.0.0.0");
    session.setSessionName("Quarnel Session");
    session.setConnectionData("IN", "IP4", "0.0.0.0", "");
    session.addTimeDescription(always);
    session.addAttribute("control:*");
    return session;
}

void addRange(sdp::SessionDescription& session, double duration, bool isGrowing) {
    if (duration == 0) return;
    session.addAttribute("range:npt=0-" + (isGrowing ? "" : text::fromDouble(duration)));
}

sdp::MediaDescription describeVideo(unsigned int payloadType) {
    sdp::MediaDescription media;
    media.setDescription("video", "0", "RTP/AVP", {std::to_string(payloadType)});
    return media;
}

void addStream(sdp::SessionDescription& session, sdp::MediaDescription media,
               const std::string& name, std::optional<unsigned int> bitsPerSecond) {
    // AS counts kilobits per second, and the division rounds down: 1500999 becomes 1500.
    if (bitsPerSecond) media.addBandwidth("AS", std::to_string(*bitsPerSecond / 1000));
    media.addAttribute("control:" + name);
    session.addMediaDescription(media);
}

}  // namespace quarnel::protocols::rtp
