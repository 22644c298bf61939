#pragma once

#include <cstdint>
#include <vector>

namespace quarnel::avc {

/// What all slices of an H.264 picture agree in (clause 7.4.1.2.4), as far as it has been read.
/// Absent elements are 0.
struct SlicedPicture {
    /// From a header that has the SDK's names.
    template <class SliceHeader>
    SlicedPicture(const SliceHeader& slice, bool isReferencePicture, bool isIDRPicture)
        : isReference(isReferencePicture),
          isIDR(isIDRPicture),
          forgetsReferences(slice.hasMemoryManagementControlOperation5()),
          parameterSetID(slice.getPicParameterSetID()),
          frameNumber(slice.getFrameNum()),
          isField(slice.getFieldPicFlag()),
          isBottomField(slice.getBottomFieldFlag()),
          idrID(slice.getIDRPicID()),
          orderLSB(slice.getPicOrderCntLSB()),
          orderDelta(slice.getDeltaPicOrderCnt(0)),
          bottomOrderDelta(slice.getDeltaPicOrderCntBottom() + slice.getDeltaPicOrderCnt(1)) {}

    /// Whether the picture is shown after all before it, and the numbers start again with it.
    bool restartsOrder() const { return isIDR || forgetsReferences; }

    bool operator==(const SlicedPicture&) const = default;

    bool isReference;
    bool isIDR;
    bool forgetsReferences;  ///< By memory management control operation 5.
    std::uint32_t parameterSetID;
    std::uint32_t frameNumber;
    bool isField;
    bool isBottomField;
    std::uint32_t idrID;
    std::uint32_t orderLSB;
    std::int32_t orderDelta;
    std::int32_t bottomOrderDelta;
};

/// What a sequence parameter set says of the order of its pictures.
struct OrderRules {
    template <class SequenceParameterSet>
    explicit OrderRules(const SequenceParameterSet& set)
        : type(set.getPicOrderCntType()),
          frameNumbers(16u << set.getLog2MaxFrameNumMinus4()),
          orderLSBs(16u << set.getLog2MaxPicOrderCntLSBMinus4()),
          cycle(set.getOffsetForRefFrame()),
          toNonReference(set.getOffsetForNonRefPic()),
          toBottomField(set.getOffsetForTopToBottomField()) {}

    int type;
    std::uint32_t frameNumbers;  ///< How many there are.
    std::uint32_t orderLSBs;
    std::vector<std::int32_t> cycle;
    std::int32_t toNonReference;
    std::int32_t toBottomField;
};

/// Counts pictures in the order in which they are shown (clause 8.2.1). The count advances by two
/// for each frame, and starts anew with each picture that restarts the order. All of it is taken
/// modulo 2^32, so that no stream can overflow it.
class PictureOrder {
public:
    /// Takes each picture in the order of decoding.
    std::int32_t next(const SlicedPicture& picture, const OrderRules& rules);

private:
    std::int32_t count(const SlicedPicture& picture, const OrderRules& rules);
    std::uint32_t unwrapOrderLSB(const SlicedPicture& picture, const OrderRules& rules);
    std::uint32_t unwrapFrameNumber(const SlicedPicture& picture, const OrderRules& rules);

    std::uint32_t _orderLSB = 0;  ///< Of the last reference.
    std::uint32_t _orderMSB = 0;
    std::uint32_t _frameNumber = 0;
    std::uint32_t _frameNumberOffset = 0;
};

}  // namespace quarnel::avc
