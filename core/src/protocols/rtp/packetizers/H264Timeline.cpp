/*
 * Works out from slice headers where one picture ends and at what time each is shown. Both answers
 * rest on parseSliceHeader, which reads the start of a slice against the stream's first parameter
 * sets. The times build up in _progress, so advance must see each picture once and in stream order
 * until restart clears it.
 */
#include "core/src/protocols/rtp/packetizers/H264Timeline.h"

#include <algorithm>

#include "core/src/protocols/rtp/H264Units.h"
#include "core/src/protocols/rtp/packetizers/Output.h"
#include "quarnel/codecs/h264/SliceHeader.h"

namespace quarnel::protocols::rtp {

using nal::NALU;

H264Timeline::H264Timeline(const codecs::h264::SequenceParameterSet& sequence,
                           const codecs::h264::PictureParameterSet& picture, double frameRate)
    : _sequence(sequence),
      _pictureSet(picture),
      _frameTicks(toTimestamp(1 / frameRate * kTicksPerSecond)) {
    // The elements that matter here come before whatever may be wrong with a set.
    _sequence.setValidity(true);
    _pictureSet.setValidity(true);
}

std::optional<avc::SlicedPicture> H264Timeline::parseSliceHeader(ByteSpan slice) const {
    const std::uint8_t type = nal::typeOf(slice);
    const bool isIDR = type == NALU::IDR_SLICE;
    if (!isIDR && type != NALU::NON_IDR_SLICE && type != NALU::SLICE_PARTITION_A) return {};

    // A header that is cut short keeps its first elements, and only those are wanted.
    NALU start;
    start.set(slice.data(), std::min(slice.size(), kSliceStartLength), false);
    codecs::h264::SliceHeader header;
    header.read(start, _sequence, _pictureSet);
    // The ID stands before all that depends on the set, so it is right even when read with the
    // wrong one. The rest has to be read again.
    if (header.getPicParameterSetID() != _pictureSet.getPicParameterSetID()) {
        // The stream's other sets are taken to be like its first.
        codecs::h264::PictureParameterSet other = _pictureSet;
        other.setPicParameterSetID(header.getPicParameterSetID());
        header.read(start, _sequence, other);
    }
    return avc::SlicedPicture(header, nal::isReference(slice), isIDR);
}

bool H264Timeline::isAccessUnitFinished(ByteSpan unit, ByteSpan next) const {
    // Units ahead of the first slice, such as parameter sets, belong to the picture that follows
    // and cannot end one.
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

    // At 30 frames a second a frame lasts 3000 ticks. Frames with the counts 0, 4 and 2 get the
    // times 0, 6000 and 3000 and last 9000 together, which becomes the time of the next frame with
    // the count 0.
    const std::int32_t count = _progress.order.next(*picture, avc::OrderRules(_sequence));
    if (count == 0) {
        _progress.base += _progress.elapsed;
        _progress.elapsed = 0;
    }
    _progress.elapsed += picture->isField ? _frameTicks / 2 : _frameTicks;

    // The count advances by two for each frame.
    const std::int64_t twice = std::int64_t{count} * _frameTicks;
    // A negative count gives a time before the base, which works because the cast and the sum wrap
    // alike.
    const std::int64_t offset = picture->isField ? twice / 2 : twice - twice / 2;
    return _progress.base + static_cast<std::uint32_t>(offset);
}

}  // namespace quarnel::protocols::rtp
