#include "core/src/protocols/rtp/packetizers/H264Timeline.h"

#include <algorithm>
#include <numeric>

#include "core/src/protocols/rtp/H264Units.h"
#include "core/src/protocols/rtp/packetizers/Output.h"
#include "quarnel/codecs/h264/SliceHeader.h"

namespace quarnel::protocols::rtp {

using nal::NALU;

H264Timeline::H264Timeline(const codecs::h264::SequenceParameterSet& sequence,
                           const codecs::h264::PictureParameterSet& picture, double frameRate)
    : _sequence(sequence),
      _cycle(sequence.getOffsetForRefFrame()),
      _pictureSet(picture),
      _frameTicks(toTimestamp(1 / frameRate * kTicksPerSecond)) {
    // The elements that matter here come before whatever may be wrong with a set.
    _sequence.setValidity(true);
    _pictureSet.setValidity(true);
}

std::optional<H264Timeline::Picture> H264Timeline::parseSliceHeader(ByteSpan slice) const {
    const std::uint8_t type = nal::typeOf(slice);
    const bool isIDR = type == NALU::IDR_SLICE;
    if (!isIDR && type != NALU::NON_IDR_SLICE && type != NALU::SLICE_PARTITION_A) return {};

    // A header that is cut short keeps its first elements, and only those are wanted.
    NALU start;
    start.set(slice.data(), std::min(slice.size(), kSliceStartLength), false);
    codecs::h264::SliceHeader header;
    header.read(start, _sequence, _pictureSet);
    if (header.getPicParameterSetID() != _pictureSet.getPicParameterSetID()) {
        // The stream's other sets are taken to be like its first.
        codecs::h264::PictureParameterSet other = _pictureSet;
        other.setPicParameterSetID(header.getPicParameterSetID());
        header.read(start, _sequence, other);
    }
    return Picture{
        .isReference = nal::isReference(slice),
        .isIDR = isIDR,
        .parameterSetID = header.getPicParameterSetID(),
        .frameNumber = header.getFrameNum(),
        .isField = header.getFieldPicFlag(),
        .isBottomField = header.getBottomFieldFlag(),
        .idrID = header.getIDRPicID(),
        .orderLSB = header.getPicOrderCntLSB(),
        .orderDelta = header.getDeltaPicOrderCnt(0),
        .bottomOrderDelta = header.getDeltaPicOrderCntBottom() + header.getDeltaPicOrderCnt(1)};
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
