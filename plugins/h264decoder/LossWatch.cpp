#include "plugins/h264decoder/LossWatch.h"

#include <algorithm>

namespace quarnel::plugins {
namespace {

constexpr std::size_t kRecentRanks = 64;
constexpr std::uint8_t kBidirectional = 1;

}  // namespace

void LossWatch::follow(std::uint64_t offset, std::int64_t displayRank, const Slice& slice,
                       const codecs::h264::SequenceParameterSet& sps) {
    if (!_referenceNumber && !slice.isReference) return;  // its place is not known yet

    // Clause 7.4.3: frame_num counts the references, and a picture has the number after the last.
    const std::uint32_t largestNumber = (16u << sps.getLog2MaxFrameNumMinus4()) - 1;
    const bool isNext = !_referenceNumber || slice.isIDR ||
                        sps.getGapsInFrameNumValueAllowedFlag() ||
                        ((slice.getFrameNum() - *_referenceNumber) & largestNumber) == 1;
    // After a multiple of the largest number, only the order tells: no two frames have the same
    // place.
    const bool isRepeated =
        !slice.getFieldPicFlag() && std::ranges::count(_recentRanks, displayRank) > 0;
    const bool followsLoss = isBelieved(!isNext || isRepeated);
    if (followsLoss) _latestLoss = offset;

    const std::ptrdiff_t overtaken =
        std::ranges::count_if(_recentRanks, [&](std::int64_t rank) { return rank > displayRank; });
    const bool isBidirectional = slice.getSliceType() % 5 == kBidirectional;
    _awaitsAnchor |= followsLoss;
    if (!_awaitsAnchor) {
        _deepestReordering = std::max(_deepestReordering, overtaken);
    } else if (isRepeated || overtaken > (isBidirectional ? _deepestReordering : 0)) {
        ++_stretch;
        _recentRanks.clear();
    }
    _awaitsAnchor &= isBidirectional;
    _recentRanks.push_back(displayRank);
    if (_recentRanks.size() > kRecentRanks) _recentRanks.pop_front();

    if (slice.hasMemoryManagementControlOperation5()) {
        _referenceNumber.reset();  // the other field may have the same
    } else if (slice.isReference) {
        _referenceNumber = slice.getFrameNum();
    } else if (!isNext) {
        _referenceNumber = (slice.getFrameNum() - 1) & largestNumber;
    }
}

/// Some encoders number all their pictures in ways of their own. Only where most have been in
/// place does one that is not tell of a loss.
bool LossWatch::isBelieved(bool isOdd) {
    constexpr unsigned int kPrice = 8, kMost = 64;
    if (!isOdd) {
        _credit = std::min(_credit + 1, kMost);
        return false;
    }
    const bool isBelieved = _credit >= kPrice;
    _credit = isBelieved ? _credit - kPrice : 0;
    return isBelieved;
}

}  // namespace quarnel::plugins
