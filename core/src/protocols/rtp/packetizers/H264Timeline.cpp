#include "core/src/protocols/rtp/packetizers/H264Timeline.h"

#include <array>
#include <numeric>

#include "core/src/protocols/rtp/H264Units.h"
#include "core/src/protocols/rtp/packetizers/Output.h"
#include "libs/bytes/BitReader.h"
#include "quarnel/protocols/rtp/H264VideoPacketizer.h"

namespace quarnel::protocols::rtp {
namespace {

using nal::NALU;

/// The first bytes after a unit's header, without those of emulation prevention.
auto startOfPayload(ByteSpan unit) {
    std::array<std::uint8_t, H264VideoPacketizer::SLICE_HEADER_SIZE_GUESS> start{};
    std::size_t length = 0;
    for (std::size_t i = 1; i < unit.size() && length < start.size(); ++i) {
        const bool isEscape = i >= 3 && unit[i] == 3 && unit[i - 1] == 0 && unit[i - 2] == 0;
        if (!isEscape) start[length++] = unit[i];
    }
    return start;
}

}  // namespace

H264Timeline::H264Timeline(const codecs::h264::SequenceParameterSet& sequence,
                           const codecs::h264::PictureParameterSet& picture, double frameRate)
    : _sequence(sequence),
      _cycle(sequence.getOffsetForRefFrame()),
      _hasBottomDeltas(picture.getPicOrderPresentFlag()),
      _frameTicks(toTimestamp(1 / frameRate * kTicksPerSecond)) {}

// H.264 clause 7.3.3, as far as the picture order count.
std::optional<H264Timeline::Picture> H264Timeline::parseSliceHeader(ByteSpan slice) const {
    const std::uint8_t type = nal::typeOf(slice);
    Picture picture{.isReference = nal::isReference(slice), .isIDR = type == NALU::IDR_SLICE};
    if (!picture.isIDR && type != NALU::NON_IDR_SLICE && type != NALU::SLICE_PARTITION_A) return {};

    const auto start = startOfPayload(slice);
    bytes::BitReader bits(start);
    bits.ue();  // first_mb_in_slice
    bits.ue();  // slice_type
    picture.parameterSetID = bits.ue();
    if (_sequence.getSeparateColourPlaneFlag()) bits.skip(2);
    picture.frameNumber = bits.read(_sequence.getLog2MaxFrameNumMinus4() + 4);
    picture.isField = !_sequence.getFrameMBSOnlyFlag() && bits.flag();
    picture.isBottomField = picture.isField && bits.flag();
    if (picture.isIDR) picture.idrID = bits.ue();

    if (_sequence.getPicOrderCntType() == 0) {
        picture.orderLSB = bits.read(_sequence.getLog2MaxPicOrderCntLSBMinus4() + 4);
    } else if (_sequence.getPicOrderCntType() == 1 && !_sequence.getDeltaPicOrderAlwaysZeroFlag()) {
        picture.orderDelta = bits.se();
    } else {
        return picture;
    }
    if (_hasBottomDeltas && !picture.isField) picture.bottomOrderDelta = bits.se();
    return picture;
}

bool H264Timeline::isAccessUnitFinished(ByteSpan unit, ByteSpan next) const {
    if (!nal::isSlice(unit)) return false;
    if (!nal::isSlice(next) || nal::isReference(unit) != nal::isReference(next)) return true;
    if ((nal::typeOf(unit) == NALU::IDR_SLICE) != (nal::typeOf(next) == NALU::IDR_SLICE)) {
        return true;
    }
    const auto picture = parseSliceHeader(unit);
    const auto nextPicture = parseSliceHeader(next);
    return picture && nextPicture && *picture != *nextPicture;
}

std::optional<std::uint32_t> H264Timeline::advance(ByteSpan slice) {
    const auto picture = parseSliceHeader(slice);
    if (!picture) return std::nullopt;

    const std::int32_t count = deriveOrderCount(*picture);
    if (count == 0) {
        _progress.base += _progress.elapsed;
        _progress.elapsed = 0;
    }
    _progress.elapsed += picture->isField ? _frameTicks / 2 : _frameTicks;

    // The count advances by two for each frame.
    const std::int64_t twice = std::int64_t{count} * _frameTicks;
    const std::int64_t offset = picture->isField ? twice / 2 : twice - twice / 2;
    return _progress.base + static_cast<std::uint32_t>(offset);
}

// H.264 clause 8.2.1.
std::int32_t H264Timeline::deriveOrderCount(const Picture& picture) {
    std::uint32_t top = 0;
    std::uint32_t toBottom = picture.bottomOrderDelta;
    if (_sequence.getPicOrderCntType() == 0) {
        top = unwrapOrderLSB(picture);
    } else if (_sequence.getPicOrderCntType() == 1) {
        top =
            expectOrderCount(unwrapFrameNumber(picture), picture.isReference) + picture.orderDelta;
        toBottom += _sequence.getOffsetForTopToBottomField();
    } else {
        const std::uint32_t frame = unwrapFrameNumber(picture);
        top = picture.isIDR ? 0 : 2 * frame - !picture.isReference;
    }

    const auto topCount = static_cast<std::int32_t>(top);
    const auto bottomCount = static_cast<std::int32_t>(top + toBottom);
    if (!picture.isField) return std::min(topCount, bottomCount);
    return picture.isBottomField ? bottomCount : topCount;
}

std::uint32_t H264Timeline::unwrapOrderLSB(const Picture& picture) {
    if (picture.isIDR) _progress.orderLSB = _progress.orderMSB = 0;
    const std::int64_t range = 16 << _sequence.getLog2MaxPicOrderCntLSBMinus4();
    const std::int64_t step = std::int64_t{picture.orderLSB} - _progress.orderLSB;

    std::uint32_t msb = _progress.orderMSB;
    if (step <= -range / 2) msb += range;
    if (step > range / 2) msb -= range;
    if (picture.isReference) {
        _progress.orderLSB = picture.orderLSB;
        _progress.orderMSB = msb;
    }
    return msb + picture.orderLSB;
}

std::uint32_t H264Timeline::unwrapFrameNumber(const Picture& picture) {
    if (picture.isIDR) {
        _progress.frameNumberOffset = 0;
    } else if (_progress.frameNumber > picture.frameNumber) {
        _progress.frameNumberOffset += 16 << _sequence.getLog2MaxFrameNumMinus4();
    }
    _progress.frameNumber = picture.frameNumber;
    return _progress.frameNumberOffset + picture.frameNumber;
}

std::uint32_t H264Timeline::expectOrderCount(std::uint32_t frame, bool isReference) const {
    const auto sumOfFirst = [this](std::size_t count) {
        return std::accumulate(_cycle.begin(), _cycle.begin() + count, std::uint32_t{0});
    };
    if (!isReference && frame > 0) --frame;
    std::uint32_t count = isReference ? 0 : _sequence.getOffsetForNonRefPic();
    if (const std::size_t length = _cycle.size()) {
        count += frame / length * sumOfFirst(length) + sumOfFirst(frame % length);
    }
    return count;
}

}  // namespace quarnel::protocols::rtp
