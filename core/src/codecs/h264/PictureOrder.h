#pragma once

#include <cstdint>

#include "quarnel/codecs/h264/SequenceParameterSet.h"
#include "quarnel/codecs/h264/SliceHeader.h"

namespace quarnel::codecs::h264 {

/// What all slices of a picture agree in (H.264 clause 7.4.1.2.4). Absent elements are 0.
struct SlicedPicture {
    SlicedPicture(const SliceHeader& slice, bool isReference, bool isIDR);

    bool isReference;
    bool isIDR;
    std::uint32_t parameterSetID;
    std::uint32_t frameNumber;
    bool isField;
    bool isBottomField;
    std::uint32_t idrID;
    std::uint32_t orderLSB;
    std::int32_t orderDelta;
    std::int32_t bottomOrderDelta;

    bool operator==(const SlicedPicture&) const = default;
};

/// Counts pictures in the order in which they are shown (clause 8.2.1). The count advances by two
/// for each frame, and starts anew at IDR pictures. All of it is taken modulo 2^32, so that no
/// stream can overflow it.
class PictureOrder {
public:
    /// Takes each picture in the order of decoding.
    std::int32_t next(const SlicedPicture& picture, const SequenceParameterSet& sequence);

private:
    std::uint32_t unwrapOrderLSB(const SlicedPicture& picture,
                                 const SequenceParameterSet& sequence);
    std::uint32_t unwrapFrameNumber(const SlicedPicture& picture,
                                    const SequenceParameterSet& sequence);

    std::uint32_t _orderLSB = 0;
    std::uint32_t _orderMSB = 0;
    std::uint32_t _frameNumber = 0;
    std::uint32_t _frameNumberOffset = 0;
};

}  // namespace quarnel::codecs::h264
