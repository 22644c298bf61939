/*
 * Joins RFC 2250 payloads into MPEG video pictures. The marker ends a picture; if it was lost, a
 * change in the temporal reference or picture type, which are kept in _identity, ends it instead.
 */
#include "quarnel/protocols/rtp/MPEG2VideoProcessor.h"

#include "core/src/protocols/rtp/Bytes.h"

namespace quarnel::protocols::rtp {
namespace {

// Start codes, with their prefix.
constexpr std::uint32_t kPicture = 0x100;
constexpr std::uint32_t kSequenceHeader = 0x1B3;
constexpr std::uint32_t kGroupOfPictures = 0x1B8;

// Fields of the video-specific header (RFC 2250 section 3.4).
constexpr std::uint32_t kHasExtension = 0x0400'0000;
constexpr std::uint32_t kTemporalReferenceAndType = 0x03FF'0700;

}  // namespace

bool MPEG2VideoProcessor::processPayload(ByteSpan payload, const RTPPacket& packet) {
    ByteReader in(payload);
    const std::uint32_t header = in.u32();
    if (header & kHasExtension) in.skip(4);
    if (!in.ok()) return false;

    const std::uint32_t identity = header & kTemporalReferenceAndType;
    if (!_picture.empty() && identity != _identity && !addPicture(_timestamp)) return false;
    if (_picture.empty()) {
        const auto code = in.peek<std::uint32_t>();
        // A picture can only begin at one of these codes. Other payloads are the remains of one
        // whose start was lost, and are dropped without an error. Peeking leaves the code in place
        // for the append below.
        if (code != kPicture && code != kSequenceHeader && code != kGroupOfPictures) return true;
        _identity = identity;
        _timestamp = packet.getTimestamp();
    }
    return append(_picture, in.rest()) &&
           (!packet.getMarker() || addPicture(packet.getTimestamp()));
}

}  // namespace quarnel::protocols::rtp
