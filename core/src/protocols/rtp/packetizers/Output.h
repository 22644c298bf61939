#pragma once

#include "core/src/codecs/stream/MediaTimes.h"
#include "core/src/protocols/rtp/Bytes.h"
#include "quarnel/protocols/rtp/MediaPacketizer.h"

// What all packetizers put out: packets and their descriptions.
namespace quarnel::protocols::rtp {

using codecs::kTicksPerSecond;

/// Truncates, modulo 2^32. What is not finite gives 0.
std::uint32_t toTimestamp(double ticks);

struct PacketFields {
    std::uint8_t payloadType;
    bool marker;
    std::uint16_t sequenceNumber;
    std::uint32_t timestamp;
    std::uint32_t ssrc;
};

/// Replaces all that the packet held. It must have a payload buffer.
MediaPacketizer::ProcessStatusEnum fillRTPPacketFields(RTPPacket& packet, PacketFields fields,
                                                       ByteSpan payload);

/// A session that has no media yet.
sdp::SessionDescription describeSession();
/// Announces the range that can be played, unless `duration` is 0. Players stop at its end, so it
/// has none while the file `isGrowing`.
void addRange(sdp::SessionDescription& session, double duration, bool isGrowing);
sdp::MediaDescription describeVideo(unsigned int payloadType);
/// Adds a stream, with its bandwidth unless `bitsPerSecond` is absent.
void addStream(sdp::SessionDescription& session, sdp::MediaDescription media,
               const std::string& name, std::optional<unsigned int> bitsPerSecond = {});

}  // namespace quarnel::protocols::rtp
