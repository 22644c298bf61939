/*
 * Finds the start codes in what the last packet left over plus the new payload, and turns the
 * units behind them into picture headers. A unit at the end that cannot be judged yet is kept from
 * its start code on and read again with the next packet. Group starts and first fields are
 * remembered between calls, as they bear on a later picture.
 */
#include "core/src/codecs/pictures/PictureHeaders.h"

#include <algorithm>
#include <utility>

#include "core/src/codecs/stream/StartCodes.h"
#include "quarnel/codecs/h264/NALU.h"

namespace quarnel::codecs {

std::vector<PictureHeader> PictureHeaders::read(const Buffer& payload) {
    constexpr std::size_t kLongestHeader = 4096;
    const std::size_t earlier = _rest.size();
    _rest.resize(earlier + payload.getLength());
    payload.peek(_rest.data() + earlier, payload.getLength());

    const ByteSpan bytes = _rest;
    std::vector<PictureHeader> headers;
    // A start code may be cut as well.
    std::size_t done = bytes.size() - std::min(bytes.size(), kStartCodeLength - 1);
    for (auto start = findStartCode(bytes); start;) {
        const std::size_t begin = *start + kStartCodeLength;
        const auto next = findStartCode(bytes, begin);
        const std::size_t end = next.value_or(bytes.size());
        PictureHeader header{.beganEarlier = *start < earlier};
        const ByteSpan unit = bytes.subspan(begin, std::min(end - begin, kLongestHeader));
        const Reading reading = read(unit, header);
        if (reading == Reading::PICTURE) headers.push_back(header);
        const bool mayGoOn = !next && end - begin < kLongestHeader;
        // Only the last unit can grow, and one of 4096 bytes or more is given up, which bounds
        // `_rest`. A picture already reported loses at least the first byte of its start code, so
        // it is not found again.
        if (reading == Reading::UNFINISHED && mayGoOn) done = *start;
        start = next;
    }
    _rest.erase(_rest.begin(), _rest.begin() + done);
    return headers;
}

auto PictureHeaders::read(ByteSpan unit, PictureHeader& header) -> Reading {
    if (unit.empty()) return Reading::UNFINISHED;
    return _codec == VideoCodec::MPEG2 ? readMPEG2(unit, header) : readH264(unit, header);
}

auto PictureHeaders::readMPEG2(ByteSpan unit, PictureHeader& header) -> Reading {
    constexpr int kPicture = 0, kGroup = 0xB8, kBidirectional = 3;
    // Stays set across packets until a picture header takes it.
    _beginsGroup |= unit[0] == kGroup;
    if (unit[0] != kPicture) return Reading::DONE;
    if (unit.size() < 3) return Reading::UNFINISHED;
    header.isReference = (unit[2] >> 3 & 7) != kBidirectional;
    // The number has 10 bits, and the type is in the 3 bits behind it: 01 58 gives place 5 and
    // type 3, a picture that is no reference.
    header.place = unit[1] << 2 | unit[2] >> 6;
    header.beginsGroup = std::exchange(_beginsGroup, false);
    return Reading::PICTURE;
}

auto PictureHeaders::readH264(ByteSpan unit, PictureHeader& header) -> Reading {
    using h264::NALU;
    const ByteSpan bytes = withoutTrailingZeros(unit);
    NALU nalu;
    if (!nalu.set(bytes.data(), static_cast<unsigned int>(bytes.size()), false)) {
        return Reading::UNFINISHED;
    }
    const auto slice = _slices.read(nalu);
    const bool isSet = nalu.getType() == NALU::SEQUENCE_PARAMETER_SET ||
                       nalu.getType() == NALU::PICTURE_PARAMETER_SET;
    // The end of a parameter set shows only at the next start code, so one at the end of the input
    // is kept and read again in full.
    if (isSet) return Reading::UNFINISHED;
    if (nalu.getType() < NALU::NON_IDR_SLICE || nalu.getType() > NALU::IDR_SLICE) {
        return Reading::DONE;
    }
    constexpr std::size_t kLongestSliceHeader = 64;
    // From 64 bytes on, a slice that cannot be read still counts as a picture, but without place
    // or field.
    if (!slice && bytes.size() < kLongestSliceHeader) return Reading::UNFINISHED;
    // Later slices of a picture start at another macroblock and must not count as new pictures.
    if (slice && slice->getFirstMBInSlice() != 0) return Reading::DONE;
    header.isReference = nalu.getReferenceIDC() != 0;
    if (slice && !_slices.allowsGaps()) header.place = static_cast<int>(slice->getFrameNum());
    header.beginsGroup = nalu.getType() == NALU::IDR_SLICE;
    std::optional<Field> field;
    if (slice && slice->getFieldPicFlag()) {
        field = {slice->getFrameNum(), header.isReference, slice->getBottomFieldFlag()};
    }
    pairFields(field, header);
    return Reading::PICTURE;
}

/// The fields of a frame have the same number, as may those of the next one.
void PictureHeaders::pairFields(const std::optional<Field>& field, PictureHeader& header) {
    // Nothing is remembered after a second field, so four fields of frame 7, top and bottom in
    // turn, make two pairs. A whole frame, which comes without a field, also ends the wait and
    // marks the first field as lone.
    const auto first = std::exchange(_firstField, std::nullopt);
    header.isSecondField =
        field && first == Field{field->frame, field->isReference, !field->isBottom};
    header.followsLoneField = first && !header.isSecondField;
    if (!header.isSecondField) _firstField = field;
}

}  // namespace quarnel::codecs
