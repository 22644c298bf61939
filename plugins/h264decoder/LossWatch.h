#pragma once

#include <deque>
#include <optional>

#include "plugins/h264decoder/Slice.h"
#include "quarnel/codecs/h264/SequenceParameterSet.h"

namespace quarnel::plugins {

/// Notices by the numbers of the pictures where some have been lost from the stream.
class LossWatch {
public:
    /// Takes each picture in decoding order, with its place in display order as far as its own
    /// numbers tell it.
    void follow(std::uint64_t offset, std::int64_t displayRank, const Slice& slice,
                const codecs::h264::SequenceParameterSet& sps);

    /// Whether a reference has been lost since the entry point, which may lie before the stream.
    bool hasLostSince(std::optional<std::uint64_t> entryPoint) const {
        return _latestLoss && entryPoint < _latestLoss;
    }
    /// How often the order counts have gone back because of a loss: they are sent without their
    /// upper bits, and a decoder makes those up from the pictures before.
    unsigned int stretch() const { return _stretch; }

private:
    bool isBelieved(bool isOdd);

    std::optional<std::uint32_t> _referenceNumber;  ///< frame_num of the last reference.
    unsigned int _credit = 0;                       ///< Grows with each picture in its place.
    std::optional<std::uint64_t> _latestLoss;       ///< The first picture behind it.
    std::deque<std::int64_t> _recentRanks;          ///< In this stretch.
    std::ptrdiff_t _deepestReordering = 0;  ///< Before how many earlier pictures one was shown.
    bool _awaitsAnchor = false;             ///< None but B pictures have come since a loss.
    unsigned int _stretch = 0;
};

}  // namespace quarnel::plugins
