/*
 * Rebuilds H.264 pictures, as NAL units behind start codes, from RTP payloads. Single units,
 * aggregates and finished fragments all end up in processNALU, which collects them in _picture and
 * queues it at the marker or when a later timestamp shows that the marker was lost. _fragments
 * holds one split unit between packets and survives only an unbroken run of sequence numbers. The
 * parameter sets from the setup go in ahead of the first slice of an IDR picture.
 */
#include "quarnel/protocols/rtp/H264VideoProcessor.h"

#include <utility>

#include "core/src/protocols/rtp/Bytes.h"
#include "core/src/protocols/rtp/H264Units.h"
#include "core/src/protocols/rtp/depacketizers/FormatParameters.h"
#include "quarnel/base/ConversionUtilities.h"

namespace quarnel::protocols::rtp {
namespace {

using namespace nal;

constexpr std::uint8_t kStartCode[] = {0, 0, 0, 1};
constexpr std::size_t kOrderNumberLength = 2;

bool isParameterSet(ByteSpan unit) {
    const std::uint8_t type = typeOf(unit);
    return type == NALU::SEQUENCE_PARAMETER_SET || type == NALU::PICTURE_PARAMETER_SET;
}

bool startsIDRPicture(ByteSpan unit) {
    // A first_mb_in_slice of 0 is coded as a single one bit.
    return typeOf(unit) == NALU::IDR_SLICE && unit.size() > 1 && (unit[1] & 0x80);
}

}  // namespace

bool H264VideoProcessor::initialize(unsigned int clockRate, const Buffer& parameterSets) {
    start(clockRate);
    // These are copied into pictures as they stand, so they have to bring their own start codes.
    _parameterSets = codecs::storedBytes(parameterSets);
    return true;
}

bool H264VideoProcessor::processFMTPAttribute(std::string_view value) {
    return forEachFormatParameter(value, "sprop-parameter-sets", [this](std::string_view sets) {
        for (const std::string_view base64 : text::split(sets, ',')) {
            Bytes unit;
            ConversionUtilities::convertBase64ToBinary(unit, std::string(base64));
            // Sets from the attribute come bare, so each gets a start code here; one that decodes
            // to nothing is left out.
            if (!unit.empty()) ByteWriter(_parameterSets).bytes(kStartCode).bytes(unit);
        }
    });
}

bool H264VideoProcessor::processPayload(ByteSpan payload, const RTPPacket& packet) {
    // A gap would leave a hole in the split unit, so what there is of it goes. A repeated packet
    // has the same effect.
    if (packet.getSequenceNumber() != _nextSequenceNumber) _fragments.clear();
    _nextSequenceNumber = packet.getSequenceNumber() + 1;
    if (payload.empty()) return false;

    const std::uint8_t type = typeOf(payload);
    // The types are told apart by their order: single units, then the aggregates, then the two
    // kinds of fragments.
    if (type < PACKET_TYPE_NALU_LOW || type > PACKET_TYPE_FU_B) return false;
    if (type >= PACKET_TYPE_FU_A) return processFragment(payload, packet);
    _fragments.clear();
    if (type >= PACKET_TYPE_STAP_A) return processAggregate(payload, packet);
    return processNALU(payload, packet.getTimestamp(), packet.getMarker());
}

// RFC 6184 section 5.7.
bool H264VideoProcessor::processAggregate(ByteSpan payload, const RTPPacket& packet) {
    const std::uint8_t type = typeOf(payload);
    const bool isMultiTime = type >= PACKET_TYPE_MTAP16;
    const std::size_t offsetLength = type == PACKET_TYPE_MTAP16 ? 2 : 3;

    ByteReader in(payload.subspan(1));
    if (type != PACKET_TYPE_STAP_A) in.skip(kOrderNumberLength);
    while (!in.atEnd()) {
        const std::uint16_t size = in.u16();
        if (isMultiTime) in.skip(1 + offsetLength);  // Its order number and time, both unused.
        const ByteSpan unit = in.bytes(size);
        // In a single-time aggregate only the final unit may close the picture: of three units
        // under a marker, two are just added and the third completes it.
        const bool isLast = packet.getMarker() && (isMultiTime || in.atEnd());
        // processNALU reads the first byte of a unit, so an empty one has to stop here.
        if (unit.empty() || !processNALU(unit, packet.getTimestamp(), isLast)) return false;
    }
    return in.ok();
}

// RFC 6184 section 5.8.
bool H264VideoProcessor::processFragment(ByteSpan payload, const RTPPacket& packet) {
    ByteReader in(payload);
    const std::uint8_t indicator = in.u8();
    const std::uint8_t header = in.u8();
    if (typeOf(payload) == PACKET_TYPE_FU_B) in.skip(kOrderNumberLength);
    if (!in.ok()) return false;

    if (header & kFirstFragment) {
        // The unit's own first byte is not sent and is put together again: 0x7C and 0x85 give 0x60
        // | 0x05 = 0x65. Assigning also drops an earlier unit that never ended.
        _fragments.assign(1, (indicator & kReferenceBits) | (header & kTypeBits));
    }
    const bool lostItsStart = _fragments.empty();
    // The rest of a unit without its start is passed over quietly, since loss is no error.
    if (lostItsStart) return true;
    if (!append(_fragments, in.rest())) return false;
    if (!(header & kLastFragment)) return true;

    const bool taken = processNALU(_fragments, packet.getTimestamp(), packet.getMarker());
    _fragments.clear();
    return taken;
}

bool H264VideoProcessor::processNALU(ByteSpan unit, std::uint32_t timestamp, bool isLast) {
    // The old picture is closed under its own timestamp before the new unit is looked at.
    const bool lostItsMarker = !_picture.empty() && _hasSlice && timestamp != _timestamp;
    if (lostItsMarker && !addPicture(_timestamp)) return false;
    if (_picture.empty()) {
        _timestamp = timestamp;
        _hasSlice = false;
    }
    // A stream that brings others has changed since it was described.
    if (isParameterSet(unit) && std::ranges::search(_parameterSets, unit).empty()) {
        // The new set is not kept here; it reaches the output in its place in the stream, by way
        // of _picture.
        _parameterSets.clear();
    }
    // The exchange runs for slices only, so other units ahead of them leave _hasSlice alone.
    const bool isFirstSlice = isSlice(unit) && !std::exchange(_hasSlice, true);
    // The sets land behind whatever the picture already holds, but before its first slice.
    if (isFirstSlice && startsIDRPicture(unit) && !append(_picture, _parameterSets)) return false;
    return append(_picture, kStartCode) && append(_picture, unit) &&
           (!isLast || addPicture(_timestamp));
}

}  // namespace quarnel::protocols::rtp
