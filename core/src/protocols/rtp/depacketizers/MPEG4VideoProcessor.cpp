/*
 * Joins payloads into MPEG-4 video frames, which end at the marker or, if that was lost, at the
 * next timestamp. finishFrame puts the configuration ahead of intra frames, so that decoding can
 * start there, and only ahead of groups once the stream has shown any.
 */
#include "quarnel/protocols/rtp/MPEG4VideoProcessor.h"

#include "core/src/protocols/rtp/Bytes.h"
#include "core/src/protocols/rtp/depacketizers/FormatParameters.h"

namespace quarnel::protocols::rtp {
namespace {

// Start codes, with their prefix.
constexpr std::uint32_t kGroupOfVOPs = 0x1B3;
constexpr std::uint32_t kVOP = 0x1B6;

}  // namespace

bool MPEG4VideoProcessor::initialize(unsigned int clockRate, const Buffer& configuration) {
    start(clockRate);
    _configuration = codecs::storedBytes(configuration);
    return true;
}

bool MPEG4VideoProcessor::processFMTPAttribute(std::string_view value) {
    return forEachFormatParameter(value, "config", [this](std::string_view digits) {
        _configuration.clear();
        // Two hex digits make a byte, so "000001B0" gives 0, 0, 1, 0xB0; an odd digit at the end
        // is ignored.
        for (; digits.size() >= 2; digits.remove_prefix(2)) {
            _configuration.push_back(text::toInteger<std::uint8_t>(digits.substr(0, 2), 16));
        }
    });
}

bool MPEG4VideoProcessor::processPayload(ByteSpan payload, const RTPPacket& packet) {
    const bool lostItsMarker = !_picture.empty() && packet.getTimestamp() != _timestamp;
    if (lostItsMarker && !finishFrame()) return false;

    // Every start code begins with the bytes 0, 0, 1: 0x000001B6 >> 8 is 1.
    const bool hasStartCode = ByteReader(payload).u32() >> 8 == 1;
    if (_picture.empty() && !hasStartCode) return true;
    _timestamp = packet.getTimestamp();
    return append(_picture, payload) && (!packet.getMarker() || finishFrame());
}

bool MPEG4VideoProcessor::finishFrame() {
    if (needsConfiguration()) {
        _picture.insert(_picture.begin(), _configuration.begin(), _configuration.end());
    }
    return addPicture(_timestamp);
}

bool MPEG4VideoProcessor::needsConfiguration() {
    ByteReader frame(_picture);
    const std::uint32_t code = frame.u32();
    // The top two bits after the VOP code are its coding type, 0 for intra.
    const bool isIntra = frame.u8() >> 6 == 0;
    if (!frame.ok()) return false;
    // Both remembers the group and returns true.
    if (code == kGroupOfVOPs) return _hasGroups = true;
    return code == kVOP && isIntra && !_hasGroups;
}

}  // namespace quarnel::protocols::rtp
