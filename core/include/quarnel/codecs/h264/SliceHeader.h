#pragma once

#include <array>
#include <cstdint>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"

namespace quarnel::codecs::h264 {

class NALU;
class PictureParameterSet;
class SequenceParameterSet;

/// slice_header() of H.264 clause 7.3.3. The accessors are named after the syntax elements, and
/// the setters check nothing. Reference list modifications, prediction weights and reference
/// picture marking are parsed but not kept, except for one operation.
class QUARNEL_API SliceHeader {
public:
    /// Parses a unit of type 1, 2, 5, 19 or (multiview) 20 that refers to the two valid sets. False
    /// when it refers to others, is cut short or has a value out of range: the header is then not
    /// valid, and holds the elements that came before the fault.
    bool read(const NALU& unit, const SequenceParameterSet& sps, const PictureParameterSet& pps);
    /// The same for the RBSP that follows the NAL header. Only type 5 counts as an IDR slice here.
    bool read(Buffer& rbsp, unsigned int length, const SequenceParameterSet& sps,
              const PictureParameterSet& pps, std::uint8_t referenceIDC, std::uint8_t unitType);
    bool read(const unsigned char* rbsp, unsigned int length, const SequenceParameterSet& sps,
              const PictureParameterSet& pps, std::uint8_t referenceIDC, std::uint8_t unitType);

    bool isValid() const { return _valid; }
    void setValidity(bool valid) { _valid = valid; }
    void reset() { *this = {}; }

    std::uint32_t getFirstMBInSlice() const { return _firstMBInSlice; }
    void setFirstMBInSlice(std::uint32_t value) { _firstMBInSlice = value; }
    std::uint8_t getSliceType() const { return _sliceType; }
    void setSliceType(std::uint8_t value) { _sliceType = value; }
    std::uint8_t getPicParameterSetID() const { return _picParameterSetID; }
    void setPicParameterSetID(std::uint8_t value) { _picParameterSetID = value; }
    std::uint8_t getColourPlaneID() const { return _colourPlaneID; }
    void setColourPlaneID(std::uint8_t value) { _colourPlaneID = value; }
    std::uint32_t getFrameNum() const { return _frameNum; }
    void setFrameNum(std::uint32_t value) { _frameNum = value; }
    bool getFieldPicFlag() const { return _fieldPicFlag; }
    void setFieldPicFlag(bool value) { _fieldPicFlag = value; }
    bool getBottomFieldFlag() const { return _bottomFieldFlag; }
    void setBottomFieldFlag(bool value) { _bottomFieldFlag = value; }
    std::uint16_t getIDRPicID() const { return _idrPicID; }
    void setIDRPicID(std::uint16_t value) { _idrPicID = value; }

    std::uint32_t getPicOrderCntLSB() const { return _picOrderCntLSB; }
    void setPicOrderCntLSB(std::uint32_t value) { _picOrderCntLSB = value; }
    std::int32_t getDeltaPicOrderCntBottom() const { return _deltaPicOrderCntBottom; }
    void setDeltaPicOrderCntBottom(std::int32_t value) { _deltaPicOrderCntBottom = value; }
    /// `index` is 0 or 1; any other reads as 0 and is not stored.
    std::int32_t getDeltaPicOrderCnt(unsigned int index) const;
    void setDeltaPicOrderCnt(std::int32_t value, unsigned int index);
    std::uint8_t getRedundantPicCnt() const { return _redundantPicCnt; }
    void setRedundantPicCnt(std::uint8_t value) { _redundantPicCnt = value; }

    bool getDirectSpatialMVPredFlag() const { return _directSpatialMVPredFlag; }
    void setDirectSpatialMVPredFlag(bool value) { _directSpatialMVPredFlag = value; }
    bool getNumRefIdxActiveOverrideFlag() const { return _numRefIdxActiveOverrideFlag; }
    void setNumRefIdxActiveOverrideFlag(bool value) { _numRefIdxActiveOverrideFlag = value; }
    std::uint8_t getNumRefIdxl0ActiveMinus1() const { return _numRefIdxl0ActiveMinus1; }
    void setNumRefIdxl0ActiveMinus1(std::uint8_t value) { _numRefIdxl0ActiveMinus1 = value; }
    std::uint8_t getNumRefIdxl1ActiveMinus1() const { return _numRefIdxl1ActiveMinus1; }
    void setNumRefIdxl1ActiveMinus1(std::uint8_t value) { _numRefIdxl1ActiveMinus1 = value; }

    std::uint8_t getCABACInitIDC() const { return _cabacInitIDC; }
    void setCABACInitIDC(std::uint8_t value) { _cabacInitIDC = value; }
    std::int32_t getSliceQPDelta() const { return _sliceQPDelta; }
    void setSliceQPDelta(std::int32_t value) { _sliceQPDelta = value; }
    bool getSPForSwitchFlag() const { return _spForSwitchFlag; }
    void setSPForSwitchFlag(bool value) { _spForSwitchFlag = value; }
    std::int32_t getSliceQSDelta() const { return _sliceQSDelta; }
    void setSliceQSDelta(std::int32_t value) { _sliceQSDelta = value; }

    std::uint8_t getDisableDeblockingFilterIDC() const { return _disableDeblockingFilterIDC; }
    void setDisableDeblockingFilterIDC(std::uint8_t value) { _disableDeblockingFilterIDC = value; }
    std::int8_t getSliceAlphaC0OffsetDiv2() const { return _sliceAlphaC0OffsetDiv2; }
    void setSliceAlphaC0OffsetDiv2(std::int8_t value) { _sliceAlphaC0OffsetDiv2 = value; }
    std::int8_t getSliceBetaOffsetDiv2() const { return _sliceBetaOffsetDiv2; }
    void setSliceBetaOffsetDiv2(std::int8_t value) { _sliceBetaOffsetDiv2 = value; }
    std::uint32_t getSliceGroupChangeCycle() const { return _sliceGroupChangeCycle; }
    void setSliceGroupChangeCycle(std::uint32_t value) { _sliceGroupChangeCycle = value; }

    /// Whether memory_management_control_operation 5 is among the markings. The picture then
    /// forgets all references, and frame_num and the order counts start again with it, as at an IDR
    /// picture.
    bool hasMemoryManagementControlOperation5() const { return _restartsNumbers; }

private:
    class Parser;

    bool _valid = false;
    std::uint32_t _firstMBInSlice = 0;
    std::uint8_t _sliceType = 0;
    std::uint8_t _picParameterSetID = 0;
    std::uint8_t _colourPlaneID = 0;
    std::uint32_t _frameNum = 0;
    bool _fieldPicFlag = false;
    bool _bottomFieldFlag = false;
    std::uint16_t _idrPicID = 0;
    std::uint32_t _picOrderCntLSB = 0;
    std::int32_t _deltaPicOrderCntBottom = 0;
    std::uint8_t _redundantPicCnt = 0;
    bool _directSpatialMVPredFlag = false;
    bool _numRefIdxActiveOverrideFlag = false;
    std::uint8_t _numRefIdxl0ActiveMinus1 = 0;
    std::uint8_t _numRefIdxl1ActiveMinus1 = 0;
    std::uint8_t _cabacInitIDC = 0;
    std::int32_t _sliceQPDelta = 0;
    bool _spForSwitchFlag = false;
    bool _restartsNumbers = false;
    std::int32_t _sliceQSDelta = 0;
    std::uint8_t _disableDeblockingFilterIDC = 0;
    std::int8_t _sliceAlphaC0OffsetDiv2 = 0;
    std::int8_t _sliceBetaOffsetDiv2 = 0;
    std::uint32_t _sliceGroupChangeCycle = 0;
    std::array<std::int32_t, 2> _deltaPicOrderCnt{};
};

}  // namespace quarnel::codecs::h264
