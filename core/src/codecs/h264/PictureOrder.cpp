/*
 * Works out the display position of each picture from the few low bits that its slices carry.
 * Depending on the sequence's order type, next() extends either the order count's low bits or the
 * frame number, using what it remembers of earlier pictures. Pictures must therefore come in
 * decoding order, without leaving any out.
 */
#include "core/src/codecs/h264/PictureOrder.h"

#include <algorithm>
#include <numeric>
#include <vector>

namespace quarnel::codecs::h264 {
namespace {

std::uint32_t expectOrderCount(std::uint32_t frame, bool isReference,
                               const SequenceParameterSet& sequence) {
    // With offsets {2, 4}, reference frame 5 is two full cycles and one step: 2 * 6 + 2 = 14. A
    // non-reference frame takes the count of the frame before it, plus an offset of its own. The
    // sums are unsigned, so that they wrap instead of overflowing.
    const std::vector<std::int32_t> cycle = sequence.getOffsetForRefFrame();
    const auto sumOfFirst = [&](std::size_t count) {
        return std::accumulate(cycle.begin(), cycle.begin() + count, std::uint32_t{0});
    };
    if (!isReference && frame > 0) --frame;
    std::uint32_t count = isReference ? 0 : sequence.getOffsetForNonRefPic();
    if (const std::size_t length = cycle.size()) {
        count += frame / length * sumOfFirst(length) + sumOfFirst(frame % length);
    }
    return count;
}

}  // namespace

// The two deltas of the bottom field belong to different order types. One of them is therefore 0,
// and the sum is the one that is present.
SlicedPicture::SlicedPicture(const SliceHeader& slice, bool isReferencePicture, bool isIDRPicture)
    : isReference(isReferencePicture),
      isIDR(isIDRPicture),
      parameterSetID(slice.getPicParameterSetID()),
      frameNumber(slice.getFrameNum()),
      isField(slice.getFieldPicFlag()),
      isBottomField(slice.getBottomFieldFlag()),
      idrID(slice.getIDRPicID()),
      orderLSB(slice.getPicOrderCntLSB()),
      orderDelta(slice.getDeltaPicOrderCnt(0)),
      bottomOrderDelta(slice.getDeltaPicOrderCntBottom() + slice.getDeltaPicOrderCnt(1)) {}

std::int32_t PictureOrder::next(const SlicedPicture& picture,
                                const SequenceParameterSet& sequence) {
    std::uint32_t top = 0;
    std::uint32_t toBottom = picture.bottomOrderDelta;
    if (sequence.getPicOrderCntType() == 0) {
        top = unwrapOrderLSB(picture, sequence);
    } else if (sequence.getPicOrderCntType() == 1) {
        top =
            expectOrderCount(unwrapFrameNumber(picture, sequence), picture.isReference, sequence) +
            picture.orderDelta;
        toBottom += sequence.getOffsetForTopToBottomField();
    } else {
        const std::uint32_t frame = unwrapFrameNumber(picture, sequence);
        // Non-reference pictures go just before the even count of their frame number: 3 gives 5
        // instead of 6.
        top = picture.isIDR ? 0 : 2 * frame - !picture.isReference;
    }

    const auto topCount = static_cast<std::int32_t>(top);
    const auto bottomCount = static_cast<std::int32_t>(top + toBottom);
    // A frame counts as the earlier of its two fields.
    if (!picture.isField) return std::min(topCount, bottomCount);
    return picture.isBottomField ? bottomCount : topCount;
}

std::uint32_t PictureOrder::unwrapOrderLSB(const SlicedPicture& picture,
                                           const SequenceParameterSet& sequence) {
    if (picture.isIDR) _orderLSB = _orderMSB = 0;
    const std::int64_t range = 16 << sequence.getLog2MaxPicOrderCntLSBMinus4();
    const std::int64_t step = std::int64_t{picture.orderLSB} - _orderLSB;

    // A jump of half the range or more is taken for a wrap. With a range of 16, going from 14 to 2
    // gives 16 + 2 = 18, and going from 2 to 14 gives 14 - 16 = -2.
    std::uint32_t msb = _orderMSB;
    if (step <= -range / 2) msb += range;
    if (step > range / 2) msb -= range;
    // Only reference pictures become the base for later ones.
    if (picture.isReference) {
        _orderLSB = picture.orderLSB;
        _orderMSB = msb;
    }
    return msb + picture.orderLSB;
}

std::uint32_t PictureOrder::unwrapFrameNumber(const SlicedPicture& picture,
                                              const SequenceParameterSet& sequence) {
    if (picture.isIDR) {
        _frameNumberOffset = 0;
    } else if (_frameNumber > picture.frameNumber) {
        // A frame number that falls has wrapped: with a range of 16, 0 after 15 counts as 16.
        _frameNumberOffset += 16 << sequence.getLog2MaxFrameNumMinus4();
    }
    _frameNumber = picture.frameNumber;
    return _frameNumberOffset + picture.frameNumber;
}

}  // namespace quarnel::codecs::h264
