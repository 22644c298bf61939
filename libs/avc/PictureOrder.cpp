/*
 * Turns the wrapping numbers of slice headers into a count in display order. An IDR picture clears
 * the carried state first; then the type of the rules decides whether the order LSBs or the frame
 * number are unwrapped against what earlier pictures left, so the order of calls matters. Sums are
 * unsigned, so that they wrap, and become signed only at the end.
 */
#include "libs/avc/PictureOrder.h"

#include <algorithm>
#include <numeric>

namespace quarnel::avc {
namespace {

/// Clause 8.2.1.2.
std::uint32_t expectOrderCount(std::uint32_t frame, bool isReference, const OrderRules& rules) {
    const auto sumOfFirst = [&](std::size_t count) {
        return std::accumulate(rules.cycle.begin(), rules.cycle.begin() + count, std::uint32_t{0});
    };
    if (!isReference && frame > 0) --frame;
    std::uint32_t count = isReference ? 0 : rules.toNonReference;
    // With the cycle {2, 4}, reference frame 3 gets one full cycle and one step, 6 + 2 = 8. An
    // empty cycle would divide by zero.
    if (const std::size_t length = rules.cycle.size()) {
        count += frame / length * sumOfFirst(length) + sumOfFirst(frame % length);
    }
    return count;
}

}  // namespace

std::int32_t PictureOrder::next(const SlicedPicture& picture, const OrderRules& rules) {
    if (picture.isIDR) *this = {};
    const std::int32_t ownCount = count(picture, rules);
    if (!picture.forgetsReferences) return ownCount;
    // From here on the picture counts as the first, and of its fields the earlier has the count 0.
    *this = {};
    const std::uint32_t toBottom = picture.bottomOrderDelta;
    // A bottomOrderDelta of -1 puts the bottom field at 0 and the top field at 1, and the next LSB
    // is unwrapped from the top.
    if (rules.type == 0 && picture.bottomOrderDelta < 0) _orderLSB = -toBottom;
    return 0;
}

std::int32_t PictureOrder::count(const SlicedPicture& picture, const OrderRules& rules) {
    std::uint32_t top = 0;
    std::uint32_t toBottom = picture.bottomOrderDelta;
    if (rules.type == 0) {
        top = unwrapOrderLSB(picture, rules);
    } else if (rules.type == 1) {
        top = expectOrderCount(unwrapFrameNumber(picture, rules), picture.isReference, rules) +
              picture.orderDelta;
        toBottom += rules.toBottomField;
    } else {
        // Frame 5 gets 10 as a reference and 9 otherwise.
        top = 2 * unwrapFrameNumber(picture, rules) - !picture.isReference;
    }

    const auto topCount = static_cast<std::int32_t>(top);
    const auto bottomCount = static_cast<std::int32_t>(top + toBottom);
    if (!picture.isField) return std::min(topCount, bottomCount);
    return picture.isBottomField ? bottomCount : topCount;
}

/// Clause 8.2.1.1.
std::uint32_t PictureOrder::unwrapOrderLSB(const SlicedPicture& picture, const OrderRules& rules) {
    const std::int64_t range = rules.orderLSBs;
    const std::int64_t step = std::int64_t{picture.orderLSB} - _orderLSB;

    std::uint32_t msb = _orderMSB;
    // In a range of 16, going from 14 to 2 is a step of -12, so the MSB part rises by 16 and the
    // count is 18.
    if (step <= -range / 2) msb += rules.orderLSBs;
    if (step > range / 2) msb -= rules.orderLSBs;
    if (picture.isReference) {
        _orderLSB = picture.orderLSB;
        _orderMSB = msb;
    }
    return msb + picture.orderLSB;
}

std::uint32_t PictureOrder::unwrapFrameNumber(const SlicedPicture& picture,
                                              const OrderRules& rules) {
    // A fall means a wrap: with 16 numbers, 15 and then 0 gives 16. An equal number adds nothing.
    if (_frameNumber > picture.frameNumber) _frameNumberOffset += rules.frameNumbers;
    _frameNumber = picture.frameNumber;
    return _frameNumberOffset + picture.frameNumber;
}

}  // namespace quarnel::avc
