/*
 * Turns MPEG-4 Visual units, pushed in stream order, into coded pictures that carry their headers,
 * frame period and dependences. A layer header supplies the tick rate and size that the VOP
 * headers behind it need, so VOPs are dropped until a usable one has come. Units other than VOPs
 * and stuffing wait in _headers and leave in front of the next coded VOP. The histories of ticks
 * and I-VOPs run on across layers; copy takes them along, while makeFresh starts without them.
 */
#include "plugins/mpeg4decoder/MPEG4Syntax.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "libs/bytes/BitReader.h"
#include "plugins/support/AspectRatios.h"

namespace quarnel::plugins {
namespace {

// ISO/IEC 14496-2 table 6-3.
constexpr std::uint8_t kFirstLayerCode = 0x20;
constexpr std::uint8_t kLastLayerCode = 0x2F;
constexpr std::uint8_t kVOPCode = 0xB6;
constexpr std::uint8_t kStuffingCode = 0xC3;

// Table 6-20.
constexpr int kIntraVOP = 0;
constexpr int kBidirectionalVOP = 2;

constexpr unsigned int kExtendedPAR = 15;
constexpr unsigned int kRectangularShape = 0;
constexpr unsigned int kVBVParameterBits = 79;

bool isLayerCode(std::uint8_t code) {
    return code >= kFirstLayerCode && code <= kLastLayerCode;
}

// Ticks run from 0 to ticksPerSecond - 1: 25 a second need bit_width(24) = 5 bits. One a second
// would need none, yet the field still has one bit. A rate of 0 would wrap round, so readLayer
// turns it away beforehand.
unsigned int bitsOfTick(unsigned int ticksPerSecond) {
    return std::max<unsigned int>(std::bit_width(ticksPerSecond - 1), 1);
}

std::uint32_t readBehindMarker(bytes::BitReader& bits, unsigned int count) {
    bits.skip(1);
    return bits.read(count);
}

Size readAspectRatio(bytes::BitReader& bits) {
    const unsigned int code = bits.read(4);
    // Codes past the last known one, but below 15, count as 0. In the explicit form below, braces
    // fix the order of the two reads: width, then height.
    if (code != kExtendedPAR) return sampleAspectRatio(code <= kLastMPEG4AspectRatio ? code : 0);
    return Size{bits.read(8), bits.read(8)};
}

}  // namespace

std::unique_ptr<StreamSyntax> MPEG4Syntax::makeFresh() const {
    return std::make_unique<MPEG4Syntax>();
}

std::unique_ptr<StreamSyntax> MPEG4Syntax::copy() const {
    return std::make_unique<MPEG4Syntax>(*this);
}

UnitRole MPEG4Syntax::roleOf(ByteSpan payload) const {
    if (payload.size() < 2) return UnitRole::Other;
    if (isLayerCode(payload[0])) return UnitRole::SequenceHeader;
    if (payload[0] != kVOPCode) return UnitRole::Other;
    // The coding type is the top two bits behind the start code: 0x10 gives 0, an I-VOP, and 0x50
    // gives 1, a P-VOP. The key picture is open since B-VOPs behind it may lean on the reference
    // before it.
    return payload[1] >> 6 == 0 ? UnitRole::OpenKeyPicture : UnitRole::DependentPicture;
}

void MPEG4Syntax::push(const Unit& unit, Pictures& complete) {
    if (unit.payload().empty() || unit.payload().front() == kStuffingCode) return;
    const std::uint8_t code = unit.payload().front();
    const ByteSpan header = unit.payload().subspan(1);

    if (isLayerCode(code)) {
        // An unusable header empties _layer too, lest later VOPs be read with the tick rate of the
        // old one.
        _layer = readLayer(header);
        _layerHeaders.reset();
    }
    // Copied before the VOP itself joins _headers. Pictures already handed out share the former
    // copy, so a new layer gets a new object instead of a change to the old one.
    if (code == kVOPCode && !_layerHeaders) _layerHeaders = std::make_shared<Bytes>(_headers);
    // Only a coded VOP empties _headers, so a stream without any would let it grow for ever.
    if (_headers.size() > kLongestCodedPicture) _headers.clear();
    if (code != kVOPCode) return append(_headers, unit.bytes);

    const auto info = _layer ? readVOP(header) : std::nullopt;
    // The headers stay for the next VOP when this one is dropped.
    if (!info) return;
    append(_headers, unit.bytes);
    complete.push_back({.bytes = std::exchange(_headers, {}),
                        .offset = unit.offset,
                        .beginning = unit.offset,
                        .info = std::make_shared<PictureInfo>(*info),
                        .dependence = followReferences(info->codingType, unit.offset)});
}

// A B-VOP may lean on the two references before it in the stream, so that an I-VOP serves as a
// beginning for those behind the next reference only.
Dependence MPEG4Syntax::followReferences(int codingType, std::uint64_t offset) {
    const bool isIntra = codingType == kIntraVOP;
    const bool isReference = codingType != kBidirectionalVOP;
    if (isReference) _settledEntry = _lastIntra;
    if (isIntra) _lastIntra = offset;
    return {.earliest = isIntra ? offset : _settledEntry,
            .earliestForLater = _settledEntry,
            .isReference = isReference,
            .hidesMissingReferences = isIntra && _layer->isInterlaced,
            .parameterSets = _layerHeaders};
}

// VideoObjectLayer() of clause 6.2.3, as far as the interlaced flag.
std::optional<MPEG4Syntax::Layer> MPEG4Syntax::readLayer(ByteSpan header) {
    bytes::BitReader bits(header);
    Layer layer;
    bits.skip(1 + 8);                   // random_accessible_vol, video_object_type_indication
    if (bits.flag()) bits.skip(4 + 3);  // version and priority
    layer.info.sampleAspectRatio = readAspectRatio(bits);
    if (bits.flag()) {     // vol_control_parameters
        bits.skip(2 + 1);  // chroma_format, low_delay
        if (bits.flag()) bits.skip(kVBVParameterBits);
    }
    if (bits.read(2) != kRectangularShape) return std::nullopt;

    layer.ticksPerSecond = readBehindMarker(bits, 16);
    // The rate is a divisor below and in readVOP.
    if (layer.ticksPerSecond == 0) return std::nullopt;
    if (readBehindMarker(bits, 1)) {  // fixed_vop_rate
        const unsigned int ticks = bits.read(bitsOfTick(layer.ticksPerSecond));
        // For instance, 1001 ticks at 30000 a second make 33.37 ms. Without a fixed rate the
        // period stays unset, and readVOP fills in a measured one.
        if (ticks > 0) layer.info.framePeriod = 1000.0 * ticks / layer.ticksPerSecond;
    }
    layer.info.size = Size{readBehindMarker(bits, 13), readBehindMarker(bits, 13)};
    layer.isInterlaced = readBehindMarker(bits, 1);
    if (!bits.ok() || !isDecodable(layer.info.size)) return std::nullopt;
    return layer;
}

// VideoObjectPlane() of clause 6.2.5, as far as vop_coded.
std::optional<PictureInfo> MPEG4Syntax::readVOP(ByteSpan header) {
    bytes::BitReader bits(header);
    PictureInfo info = _layer->info;
    info.codingType = bits.read(2);
    bool sameSecond = true;
    while (bits.flag()) sameSecond = false;  // modulo_time_base

    const int tick = readBehindMarker(bits, bitsOfTick(_layer->ticksPerSecond));
    if (!readBehindMarker(bits, 1)) return std::nullopt;
    // Uncoded VOPs have returned by now and leave no trace in the history.
    const std::optional<int> lastTick = std::exchange(_lastTick, tick);
    // Ticks start again with each second, so only those of the same second are compared. B-VOPs
    // come behind a later reference, hence the absolute value: at 25 a second, ticks 3, 1, 2 give
    // 80 ms, then 40 ms, and the shorter stays.
    if (sameSecond && lastTick && tick != *lastTick) {
        const double period = 1000.0 * std::abs(tick - *lastTick) / _layer->ticksPerSecond;
        _shortestPeriod = std::min(period, _shortestPeriod.value_or(period));
    }
    if (!info.framePeriod) info.framePeriod = _shortestPeriod;
    return info;
}

std::shared_ptr<const PictureInfo> MPEG4Syntax::latestInfo() const {
    return _layer ? std::make_shared<PictureInfo>(_layer->info) : nullptr;
}

CodecContext MPEG4Syntax::makeDecoder(bool reorder) const {
    CodecContext decoder = makeContext(avcodec_find_decoder(AV_CODEC_ID_MPEG4));
    if (!decoder) return nullptr;
    // Low delay makes libavcodec hand out pictures without holding them back for B-VOPs.
    if (!reorder) decoder->flags |= AV_CODEC_FLAG_LOW_DELAY;
    // Encoders of this codec keep to BT.601 at any size, and hardly one writes a colour
    // description.
    decoder->colorspace = AVCOL_SPC_SMPTE170M;
    return decoder;
}

}  // namespace quarnel::plugins
