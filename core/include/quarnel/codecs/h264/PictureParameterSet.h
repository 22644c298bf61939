/*
 * Parses and holds an H.264 picture parameter set, the coding choices shared by the slices that
 * name it. The three forms of reading differ in where the bytes come from, and all need the
 * sequence parameter set, so that one must be parsed first. Two private helpers parse the optional
 * parts from a syntax reader handed to them by reference, so they have to run in stream order.
 * Values can also be set by hand, which leaves the validity flag as it was.
 */
#pragma once

#include <cstdint>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"

namespace quarnel::codecs::h264 {

class NALU;
// Needed for parsing because the number of scaling lists depends on the chroma format, which is
// stored in the sequence set.
class SequenceParameterSet;
class SyntaxReader;

/// pic_parameter_set_rbsp() of H.264 clause 7.3.2.2. The accessors are named after the syntax
/// elements, and the setters check nothing.
class QUARNEL_API PictureParameterSet {
public:
    /// Parses a unit of type 8 that refers to the valid set `sps`. False when it refers to another,
    /// is cut short or has a value out of range: the set is then not valid, and holds the elements
    /// that came before the fault.
    bool read(const NALU& unit, const SequenceParameterSet& sps);
    /// The same for the RBSP that follows the NAL header byte.
    bool read(Buffer& rbsp, unsigned int length, const SequenceParameterSet& sps);
    // The length counts the bytes after the NAL header, with emulation prevention bytes already
    // removed.
    bool read(const unsigned char* rbsp, unsigned int length, const SequenceParameterSet& sps);

    bool isValid() const { return _valid; }
    // Changes the flag alone: no value is checked or cleared.
    void setValidity(bool valid) { _valid = valid; }
    // Replaces the whole object with a new one, so values from an earlier unit cannot linger in
    // elements that the next one omits.
    void reset() { *this = {}; }

    std::uint8_t getPicParameterSetID() const { return _picParameterSetID; }
    void setPicParameterSetID(std::uint8_t value) { _picParameterSetID = value; }
    // Names the sequence set that this one builds on. 0 is a legal identifier, so it does not show
    // that the object is unfilled.
    std::uint8_t getSeqParameterSetID() const { return _seqParameterSetID; }
    void setSeqParameterSetID(std::uint8_t value) { _seqParameterSetID = value; }
    bool getEntropyCodingModeFlag() const { return _entropyCodingModeFlag; }
    void setEntropyCodingModeFlag(bool value) { _entropyCodingModeFlag = value; }
    /// bottom_field_pic_order_in_frame_present_flag
    bool getPicOrderPresentFlag() const { return _picOrderPresentFlag; }
    void setPicOrderPresentFlag(bool value) { _picOrderPresentFlag = value; }

    // 0 means a single slice group, and then the stream carries none of the slice group elements
    // below. Which of them it carries otherwise depends on the map type.
    std::uint32_t getNumSliceGroupsMinus1() const { return _numSliceGroupsMinus1; }
    void setNumSliceGroupsMinus1(std::uint32_t value) { _numSliceGroupsMinus1 = value; }
    std::uint8_t getSliceGroupMapType() const { return _sliceGroupMapType; }
    void setSliceGroupMapType(std::uint8_t value) { _sliceGroupMapType = value; }
    // For map type 0, one entry for each slice group; an entry of 4 is a run of 5 map units.
    std::vector<std::uint32_t> getRunLengthMinus1() const { return _runLengthMinus1; }
    void setRunLengthMinus1(const std::vector<std::uint32_t>& value) { _runLengthMinus1 = value; }
    // For map type 2, paired by index with the bottom right corners. The last group is the
    // background and has no rectangle, so three groups have two pairs.
    std::vector<std::uint32_t> getTopLeft() const { return _topLeft; }
    void setTopLeft(const std::vector<std::uint32_t>& value) { _topLeft = value; }
    std::vector<std::uint32_t> getBottomRight() const { return _bottomRight; }
    void setBottomRight(const std::vector<std::uint32_t>& value) { _bottomRight = value; }
    // This flag and the change rate belong to map types 3 to 5, where the groups evolve from
    // picture to picture.
    bool getSliceGroupChangeDirectionFlag() const { return _sliceGroupChangeDirectionFlag; }
    void setSliceGroupChangeDirectionFlag(bool value) { _sliceGroupChangeDirectionFlag = value; }
    std::uint32_t getSliceGroupChangeRateMinus1() const { return _sliceGroupChangeRateMinus1; }
    void setSliceGroupChangeRateMinus1(std::uint32_t value) { _sliceGroupChangeRateMinus1 = value; }
    // For map type 6, one less than the number of slice group identifiers that follow.
    std::uint32_t getPicSizeInMapUnitsMinus1() const { return _picSizeInMapUnitsMinus1; }
    void setPicSizeInMapUnitsMinus1(std::uint32_t value) { _picSizeInMapUnitsMinus1 = value; }
    // Each identifier is coded in just enough bits for the number of groups: five groups need 3
    // bits.
    std::vector<std::uint32_t> getSliceGroupID() const { return _sliceGroupID; }
    void setSliceGroupID(const std::vector<std::uint32_t>& value) { _sliceGroupID = value; }

    // A default for list 0, one less than the count: 0 means one active reference. A slice header
    // may override it.
    std::uint8_t getNumRefIdxl0ActiveMinus1() const { return _numRefIdxl0ActiveMinus1; }
    void setNumRefIdxl0ActiveMinus1(std::uint8_t value) { _numRefIdxl0ActiveMinus1 = value; }
    std::uint8_t getNumRefIdxl1ActiveMinus1() const { return _numRefIdxl1ActiveMinus1; }
    void setNumRefIdxl1ActiveMinus1(std::uint8_t value) { _numRefIdxl1ActiveMinus1 = value; }
    bool getWeightedPredFlag() const { return _weightedPredFlag; }
    void setWeightedPredFlag(bool value) { _weightedPredFlag = value; }
    // 0 is default weighting, 1 explicit and 2 implicit; the two bits could also hold 3, which the
    // standard does not allow.
    std::uint8_t getWeightedBipredIDC() const { return _weightedBipredIDC; }
    void setWeightedBipredIDC(std::uint8_t value) { _weightedBipredIDC = value; }

    // Signed and relative to 26: -4 means a starting parameter of 22, to which each slice adds its
    // own delta.
    std::int8_t getPicInitQPMinus26() const { return _picInitQPMinus26; }
    void setPicInitQPMinus26(std::int8_t value) { _picInitQPMinus26 = value; }
    std::int8_t getPicInitQSMinus26() const { return _picInitQSMinus26; }
    void setPicInitQSMinus26(std::int8_t value) { _picInitQSMinus26 = value; }
    // Applies to Cb, while the second offset further down applies to Cr. The setters are
    // independent, so changing this one leaves the other as it was.
    std::int8_t getChromaQPIndexOffset() const { return _chromaQPIndexOffset; }
    void setChromaQPIndexOffset(std::int8_t value) { _chromaQPIndexOffset = value; }
    // Tells whether slice headers carry deblocking elements, not whether the filter is on.
    bool getDeblockingFilterControlPresentFlag() const {
        return _deblockingFilterControlPresentFlag;
    }
    void setDeblockingFilterControlPresentFlag(bool value) {
        _deblockingFilterControlPresentFlag = value;
    }
    bool getConstrainedIntraPredFlag() const { return _constrainedIntraPredFlag; }
    void setConstrainedIntraPredFlag(bool value) { _constrainedIntraPredFlag = value; }
    bool getRedundantPicCntPresentFlag() const { return _redundantPicCntPresentFlag; }
    void setRedundantPicCntPresentFlag(bool value) { _redundantPicCntPresentFlag = value; }

    // Also decides how many scaling list flags can follow: 6 without it, and with it 8, or 12 for
    // 4:4:4 chroma.
    bool getTransform8x8ModeFlag() const { return _transform8x8ModeFlag; }
    void setTransform8x8ModeFlag(bool value) { _transform8x8ModeFlag = value; }
    bool getPicScalingMatrixPresentFlag() const { return _picScalingMatrixPresentFlag; }
    void setPicScalingMatrixPresentFlag(bool value) { _picScalingMatrixPresentFlag = value; }
    // Runs parallel to the scaling lists by index. It tells the two kinds of empty list apart: a
    // false flag means that the list is absent, a true one that the default matrix is asked for.
    std::vector<bool> getPicScalingListPresentFlag() const { return _picScalingListPresentFlag; }
    void setPicScalingListPresentFlag(const std::vector<bool>& value) {
        _picScalingListPresentFlag = value;
    }
    /// One list for each present flag, of 16 or 64 values in coded order. A list that is absent or
    /// asks for the default matrix is empty; the fall-back rules are not applied.
    std::vector<std::vector<std::uint8_t>> getScalingList() const { return _scalingList; }
    // Does not update the present flags, so a caller who changes the number of lists must set
    // both.
    void setScalingList(const std::vector<std::vector<std::uint8_t>>& value) {
        _scalingList = value;
    }
    std::int8_t getSecondChromaQPIndexOffset() const { return _secondChromaQPIndexOffset; }
    void setSecondChromaQPIndexOffset(std::int8_t value) { _secondChromaQPIndexOffset = value; }

private:
    void readSliceGroups(SyntaxReader& in);
    // These elements end the set and may be missing altogether, so their absence is not a fault.
    void readHighProfileElements(SyntaxReader& in, const SequenceParameterSet& sps);

    // Starts false because the zeros below would otherwise pass for a parsed set.
    bool _valid = false;
    std::uint8_t _picParameterSetID = 0;
    std::uint8_t _seqParameterSetID = 0;
    bool _entropyCodingModeFlag = false;
    bool _picOrderPresentFlag = false;
    std::uint32_t _numSliceGroupsMinus1 = 0;
    std::uint8_t _sliceGroupMapType = 0;
    std::vector<std::uint32_t> _runLengthMinus1;
    std::vector<std::uint32_t> _topLeft;
    std::vector<std::uint32_t> _bottomRight;
    bool _sliceGroupChangeDirectionFlag = false;
    std::uint32_t _sliceGroupChangeRateMinus1 = 0;
    std::uint32_t _picSizeInMapUnitsMinus1 = 0;
    std::vector<std::uint32_t> _sliceGroupID;
    std::uint8_t _numRefIdxl0ActiveMinus1 = 0;
    std::uint8_t _numRefIdxl1ActiveMinus1 = 0;
    bool _weightedPredFlag = false;
    std::uint8_t _weightedBipredIDC = 0;
    // Eight signed bits are enough: even at 14-bit samples the lowest legal value is -(26 + 36) =
    // -62.
    std::int8_t _picInitQPMinus26 = 0;
    std::int8_t _picInitQSMinus26 = 0;
    std::int8_t _chromaQPIndexOffset = 0;
    bool _deblockingFilterControlPresentFlag = false;
    bool _constrainedIntraPredFlag = false;
    bool _redundantPicCntPresentFlag = false;
    bool _transform8x8ModeFlag = false;
    bool _picScalingMatrixPresentFlag = false;
    std::vector<bool> _picScalingListPresentFlag;
    std::vector<std::vector<std::uint8_t>> _scalingList;
    std::int8_t _secondChromaQPIndexOffset = 0;
};

}  // namespace quarnel::codecs::h264
