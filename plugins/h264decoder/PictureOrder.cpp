/*
 * Computes the display position of a picture from its first slice, with the method that the
 * sequence parameter set selects. `next` clears the state where the numbers restart and leaves the
 * choice of method to `count`. Type 0 builds on the last reference picture, types 1 and 2 on an
 * unwrapped frame_num, so a call out of decoding order would shift later results.
 */
#include "plugins/h264decoder/PictureOrder.h"

#include <algorithm>
#include <numeric>

namespace quarnel::plugins {
namespace {

using codecs::h264::SequenceParameterSet;

// Clause 8.2.1.2. The sums are unsigned, as a hostile stream can make them wrap.
std::uint64_t fromCycle(std::uint64_t frames, const Slice& slice, const SequenceParameterSet& sps) {
    const std::vector<std::int32_t> cycle = sps.getOffsetForRefFrame();
    const auto sumOfFirst = [&](std::size_t count) {
        return std::accumulate(cycle.begin(), cycle.begin() + count, std::uint64_t{0});
    };
    if (!slice.isReference && frames > 0) --frames;

    std::uint64_t top = slice.getDeltaPicOrderCnt(0);
    if (!cycle.empty()) {
        // Whole cycles, then the start of the next one: with offsets of 2 and 4, five frames give
        // 2 * 6 + 2 = 14.
        top += frames / cycle.size() * sumOfFirst(cycle.size()) + sumOfFirst(frames % cycle.size());
    }
    if (!slice.isReference) top += sps.getOffsetForNonRefPic();

    const std::int64_t toBottom =
        std::int64_t{sps.getOffsetForTopToBottomField()} + slice.getDeltaPicOrderCnt(1);
    if (slice.getFieldPicFlag()) return top + (slice.getBottomFieldFlag() ? toBottom : 0);
    // A frame counts as the earlier of its fields, so the bottom one matters only when it comes
    // first.
    return top + std::min<std::int64_t>(toBottom, 0);
}

}  // namespace

std::int32_t PictureOrder::next(const Slice& slice, const SequenceParameterSet& sps) {
    if (slice.isIDR) *this = {};
    const std::int32_t ownCount = count(slice, sps);
    if (!slice.hasMemoryManagementControlOperation5()) return ownCount;
    // From here on the picture counts as the first, and of its fields the earlier has the count 0.
    *this = {};
    // The new count of the top field: 3 if the bottom field comes 3 before it, and 0 if it comes
    // later.
    _referenceLSB = -std::min(slice.getDeltaPicOrderCntBottom(), 0);
    return 0;
}

std::int32_t PictureOrder::count(const Slice& slice, const SequenceParameterSet& sps) {
    switch (sps.getPicOrderCntType()) {
        case 0: return static_cast<std::int32_t>(fromLeastBits(slice, sps));
        case 1: return static_cast<std::int32_t>(fromCycle(countFrames(slice, sps), slice, sps));
        default: return static_cast<std::int32_t>(2 * countFrames(slice, sps) - !slice.isReference);
    }
}

// Clause 8.2.1.1.
std::int64_t PictureOrder::fromLeastBits(const Slice& slice, const SequenceParameterSet& sps) {
    const std::int64_t period = std::int64_t{16} << sps.getLog2MaxPicOrderCntLSBMinus4();
    const std::int64_t lsb = slice.getPicOrderCntLSB();
    std::int64_t msb = _referenceMSB;
    // With a period of 16 and no upper bits yet, a step from 14 to 2 is taken as a wrap, since 12
    // is at least 8: the count becomes 18.
    if (_referenceLSB - lsb >= period / 2) msb += period;
    if (lsb - _referenceLSB > period / 2) msb -= period;
    if (slice.isReference) {
        _referenceMSB = msb;
        _referenceLSB = lsb;
    }
    return msb + lsb + std::min(slice.getDeltaPicOrderCntBottom(), 0);
}

/// frame_num without its wrapping.
std::int64_t PictureOrder::countFrames(const Slice& slice, const SequenceParameterSet& sps) {
    // With 16 numbers, a 0 after the first 15 adds 16 to the offset and gives 16.
    if (slice.getFrameNum() < _frameNum) {
        _frameNumOffset += std::int64_t{16} << sps.getLog2MaxFrameNumMinus4();
    }
    _frameNum = slice.getFrameNum();
    return _frameNumOffset + _frameNum;
}

}  // namespace quarnel::plugins
