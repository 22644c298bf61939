#pragma once

#include <map>
#include <optional>

#include "quarnel/codecs/h264/PictureParameterSet.h"
#include "quarnel/codecs/h264/SequenceParameterSet.h"
#include "quarnel/codecs/h264/SliceHeader.h"

namespace quarnel::codecs::h264 {

/// Reads the headers of slices by the parameter sets that have gone by.
class SliceReader {
public:
    /// To be given each unit in order; null for one that is no slice.
    std::optional<SliceHeader> read(const NALU& unit);

    const SequenceParameterSet& sequence() const { return _sequence; }
    /// The greatest frame_num.
    std::uint32_t largestFrameNum() const {
        return (16u << _sequence.getLog2MaxFrameNumMinus4()) - 1;
    }
    /// Whether the encoder may leave numbers out.
    bool allowsGaps() const { return _sequence.getGapsInFrameNumValueAllowedFlag(); }

private:
    SequenceParameterSet _sequence;
    std::map<std::uint8_t, PictureParameterSet> _pictureSets;
};

}  // namespace quarnel::codecs::h264
