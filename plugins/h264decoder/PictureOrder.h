#pragma once

#include <cstdint>

#include "quarnel/codecs/h264/SequenceParameterSet.h"
#include "quarnel/codecs/h264/SliceHeader.h"

namespace quarnel::plugins {

/// A slice header with what its NAL unit header adds.
struct Slice : codecs::h264::SliceHeader {
    bool isIDR = false;
    bool isReference = false;

    /// Whether the picture is shown after all before it, and the numbers start again with it.
    bool restartsOrder() const { return isIDR || hasMemoryManagementControlOperation5(); }
};

/// Derives picture order counts (H.264 clause 8.2.1), which libavcodec keeps to itself.
class PictureOrder {
public:
    /// Takes the first slice of each picture, in decoding order.
    std::int32_t next(const Slice& slice, const codecs::h264::SequenceParameterSet& sps);

private:
    std::int32_t count(const Slice& slice, const codecs::h264::SequenceParameterSet& sps);
    std::int64_t fromLeastBits(const Slice& slice, const codecs::h264::SequenceParameterSet& sps);
    std::int64_t countFrames(const Slice& slice, const codecs::h264::SequenceParameterSet& sps);

    std::int64_t _referenceMSB = 0;
    std::int64_t _referenceLSB = 0;
    std::int64_t _frameNumOffset = 0;
    std::int64_t _frameNum = 0;
};

}  // namespace quarnel::plugins
