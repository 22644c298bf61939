/*
 * Keeps the elements of one H.264 sequence parameter set as plain fields, with a validity flag
 * beside them. The two overloads that take an RBSP and the one that takes a unit all fill these
 * fields, and the getters hand them out. Nothing links the fields to each other: a setter changes
 * one member, so code that builds a set by hand must keep flags, counts and lists in step itself.
 * The frame size is the one value derived from several elements. Lists and the nested VUI
 * parameters are returned as copies.
 */
#pragma once

#include <cstdint>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/base/Size.h"
#include "quarnel/codecs/h264/VUIParameters.h"

namespace quarnel::codecs::h264 {

// A forward declaration is enough for reference parameters; code that passes a unit to `read`
// needs the full type from its own header.
class NALU;
class SyntaxReader;

/// seq_parameter_set_data() of H.264 clause 7.3.2.1.1. The accessors are named after the syntax
/// elements, and the setters check nothing.
class QUARNEL_API SequenceParameterSet {
public:
    /// Parses a unit of type 7. False when it is cut short or a value is out of range: the set is
    /// then not valid, and holds the elements that came before the fault.
    bool read(const NALU& unit);
    /// The same for the RBSP that follows the NAL header byte.
    bool read(Buffer& rbsp, unsigned int length);
    bool read(const unsigned char* rbsp, unsigned int length);

    /// The frame size after cropping; 0 x 0 when the cropping exceeds the picture.
    Size getFrameSize() const;

    // A stored flag, not a check of the fields. A set filled through the setters stays not valid
    // until `setValidity(true)`, and later setters do not clear it.
    bool isValid() const { return _valid; }
    void setValidity(bool valid) { _valid = valid; }
    // Assigns a newly built object, so each member returns to its initializer, and a new member is
    // covered as long as it has one. That is not all zeros: chroma_format_idc goes back to 1.
    void reset() { *this = {}; }

    std::uint8_t getProfileIDC() const { return _profileIDC; }
    void setProfileIDC(std::uint8_t value) { _profileIDC = value; }
    bool getConstraintSet0Flag() const { return _constraintSet0Flag; }
    void setConstraintSet0Flag(bool value) { _constraintSet0Flag = value; }
    bool getConstraintSet1Flag() const { return _constraintSet1Flag; }
    void setConstraintSet1Flag(bool value) { _constraintSet1Flag = value; }
    bool getConstraintSet2Flag() const { return _constraintSet2Flag; }
    void setConstraintSet2Flag(bool value) { _constraintSet2Flag = value; }
    // For profiles 66, 77 and 88, this flag together with level_idc 11 means level 1b rather than
    // level 1.1, so the level cannot be told from level_idc alone.
    bool getConstraintSet3Flag() const { return _constraintSet3Flag; }
    void setConstraintSet3Flag(bool value) { _constraintSet3Flag = value; }
    bool getConstraintSet4Flag() const { return _constraintSet4Flag; }
    void setConstraintSet4Flag(bool value) { _constraintSet4Flag = value; }
    bool getConstraintSet5Flag() const { return _constraintSet5Flag; }
    void setConstraintSet5Flag(bool value) { _constraintSet5Flag = value; }
    // Ten times the level number: 31 stands for level 3.1 and 40 for level 4.
    std::uint8_t getLevelIDC() const { return _levelIDC; }
    void setLevelIDC(std::uint8_t value) { _levelIDC = value; }
    std::uint8_t getSeqParameterSetID() const { return _seqParameterSetID; }
    void setSeqParameterSetID(std::uint8_t value) { _seqParameterSetID = value; }

    // 0 is monochrome, 1 is 4:2:0, 2 is 4:2:2 and 3 is 4:4:4. The value also decides the unit of
    // the cropping offsets.
    std::uint8_t getChromaFormatIDC() const { return _chromaFormatIDC; }
    void setChromaFormatIDC(std::uint8_t value) { _chromaFormatIDC = value; }
    // Coded only with chroma_format_idc 3. When true, the three colour planes are coded like
    // monochrome pictures, and each slice header names its plane.
    bool getSeparateColourPlaneFlag() const { return _separateColourPlaneFlag; }
    void setSeparateColourPlaneFlag(bool value) { _separateColourPlaneFlag = value; }
    // The depth is this plus 8, so 2 means samples of 10 bits. Chroma has its own value, which may
    // differ.
    std::uint8_t getBitDepthLumaMinus8() const { return _bitDepthLumaMinus8; }
    void setBitDepthLumaMinus8(std::uint8_t value) { _bitDepthLumaMinus8 = value; }
    std::uint8_t getBitDepthChromaMinus8() const { return _bitDepthChromaMinus8; }
    void setBitDepthChromaMinus8(std::uint8_t value) { _bitDepthChromaMinus8 = value; }
    bool getQPPrimeYZeroTransformBypassFlag() const { return _qpPrimeYZeroTransformBypassFlag; }
    void setQPPrimeYZeroTransformBypassFlag(bool value) {
        _qpPrimeYZeroTransformBypassFlag = value;
    }

    bool getSeqScalingMatrixPresentFlag() const { return _seqScalingMatrixPresentFlag; }
    void setSeqScalingMatrixPresentFlag(bool value) { _seqScalingMatrixPresentFlag = value; }
    // Returned by value, so changing the result leaves the set alone. The syntax has 8 flags, or
    // 12 when chroma_format_idc is 3.
    std::vector<bool> getSeqScalingListPresentFlag() const { return _seqScalingListPresentFlag; }
    void setSeqScalingListPresentFlag(const std::vector<bool>& value) {
        _seqScalingListPresentFlag = value;
    }
    /// One list for each present flag, of 16 or 64 values in coded order. A list that is absent or
    /// asks for the default matrix is empty; the fall-back rules are not applied.
    std::vector<std::vector<std::uint8_t>> getScalingList() const { return _scalingList; }
    // Does not touch the present flags. Set both, with the same number of entries, or an index
    // into one will not fit the other.
    void setScalingList(const std::vector<std::vector<std::uint8_t>>& value) {
        _scalingList = value;
    }

    // Adding 4 gives the width in bits of frame_num in the slice headers: 0 means 4 bits, so that
    // frame_num wraps at 16.
    std::uint8_t getLog2MaxFrameNumMinus4() const { return _log2MaxFrameNumMinus4; }
    void setLog2MaxFrameNumMinus4(std::uint8_t value) { _log2MaxFrameNumMinus4 = value; }
    // Selects which of the following elements count: type 0 uses the LSB width, type 1 the delta
    // flag and the offsets, and type 2 none of them, as output order then follows decoding order.
    std::uint8_t getPicOrderCntType() const { return _picOrderCntType; }
    void setPicOrderCntType(std::uint8_t value) { _picOrderCntType = value; }
    std::uint8_t getLog2MaxPicOrderCntLSBMinus4() const { return _log2MaxPicOrderCntLSBMinus4; }
    void setLog2MaxPicOrderCntLSBMinus4(std::uint8_t value) {
        _log2MaxPicOrderCntLSBMinus4 = value;
    }
    bool getDeltaPicOrderAlwaysZeroFlag() const { return _deltaPicOrderAlwaysZeroFlag; }
    void setDeltaPicOrderAlwaysZeroFlag(bool value) { _deltaPicOrderAlwaysZeroFlag = value; }
    std::int32_t getOffsetForNonRefPic() const { return _offsetForNonRefPic; }
    void setOffsetForNonRefPic(std::int32_t value) { _offsetForNonRefPic = value; }
    std::int32_t getOffsetForTopToBottomField() const { return _offsetForTopToBottomField; }
    void setOffsetForTopToBottomField(std::int32_t value) { _offsetForTopToBottomField = value; }
    std::uint8_t getNumRefFramesInPicOrderCntCycle() const {
        return _numRefFramesInPicOrderCntCycle;
    }
    // Changes the count only; the list from `setOffsetForRefFrame` keeps its length, so the two
    // have to be set together.
    void setNumRefFramesInPicOrderCntCycle(std::uint8_t value) {
        _numRefFramesInPicOrderCntCycle = value;
    }
    std::vector<std::int32_t> getOffsetForRefFrame() const { return _offsetForRefFrame; }
    void setOffsetForRefFrame(const std::vector<std::int32_t>& value) {
        _offsetForRefFrame = value;
    }

    std::uint8_t getNumRefFrames() const { return _numRefFrames; }
    void setNumRefFrames(std::uint8_t value) { _numRefFrames = value; }
    bool getGapsInFrameNumValueAllowedFlag() const { return _gapsInFrameNumValueAllowedFlag; }
    void setGapsInFrameNumValueAllowedFlag(bool value) { _gapsInFrameNumValueAllowedFlag = value; }
    // Counts macroblocks of 16 samples, less one: 119 means (119 + 1) * 16 = 1920 samples before
    // cropping.
    std::uint32_t getPicWidthInMBSMinus1() const { return _picWidthInMBSMinus1; }
    void setPicWidthInMBSMinus1(std::uint32_t value) { _picWidthInMBSMinus1 = value; }
    // A map unit is one macroblock high when frame_mbs_only_flag is set and two otherwise. So 67
    // with the flag and 33 without it both give 1088 lines.
    std::uint32_t getPicHeightInMapUnitsMinus1() const { return _picHeightInMapUnitsMinus1; }
    void setPicHeightInMapUnitsMinus1(std::uint32_t value) { _picHeightInMapUnitsMinus1 = value; }
    bool getFrameMBSOnlyFlag() const { return _frameMBSOnlyFlag; }
    void setFrameMBSOnlyFlag(bool value) { _frameMBSOnlyFlag = value; }
    bool getMBAdaptiveFrameFieldFlag() const { return _mbAdaptiveFrameFieldFlag; }
    void setMBAdaptiveFrameFieldFlag(bool value) { _mbAdaptiveFrameFieldFlag = value; }
    bool getDirect8x8InferenceFlag() const { return _direct8x8InferenceFlag; }
    void setDirect8x8InferenceFlag(bool value) { _direct8x8InferenceFlag = value; }

    bool getFrameCroppingFlag() const { return _frameCroppingFlag; }
    void setFrameCroppingFlag(bool value) { _frameCroppingFlag = value; }
    // Cropping offsets count crop units, not samples. In 4:2:0 a unit is 2 samples across, and 2
    // lines down for frame-only streams or 4 otherwise: a bottom offset of 4 in a frame-only
    // stream removes 8 lines, from 1088 to 1080.
    std::uint32_t getFrameCropLeftOffset() const { return _frameCropLeftOffset; }
    void setFrameCropLeftOffset(std::uint32_t value) { _frameCropLeftOffset = value; }
    std::uint32_t getFrameCropRightOffset() const { return _frameCropRightOffset; }
    void setFrameCropRightOffset(std::uint32_t value) { _frameCropRightOffset = value; }
    std::uint32_t getFrameCropTopOffset() const { return _frameCropTopOffset; }
    void setFrameCropTopOffset(std::uint32_t value) { _frameCropTopOffset = value; }
    std::uint32_t getFrameCropBottomOffset() const { return _frameCropBottomOffset; }
    void setFrameCropBottomOffset(std::uint32_t value) { _frameCropBottomOffset = value; }

    bool getVUIParametersPresentFlag() const { return _vuiParametersPresentFlag; }
    void setVUIParametersPresentFlag(bool value) { _vuiParametersPresentFlag = value; }
    // A copy: calling a setter on the result does not alter the set. Change the copy and pass it
    // to `setVUIParameters`.
    VUIParameters getVUIParameters() const { return _vuiParameters; }
    void setVUIParameters(const VUIParameters& value) { _vuiParameters = value; }

private:
    // These helpers take the reader by reference, so each goes on where the last one stopped and
    // their calls must follow the order of the syntax. They return nothing, so a fault has to
    // reach `read` by another way than a result.
    void readSampleFormat(SyntaxReader& in);
    void readPictureOrder(SyntaxReader& in);
    void readGeometry(SyntaxReader& in);

    bool _valid = false;
    std::uint8_t _profileIDC = 0;
    bool _constraintSet0Flag = false;
    bool _constraintSet1Flag = false;
    bool _constraintSet2Flag = false;
    bool _constraintSet3Flag = false;
    bool _constraintSet4Flag = false;
    bool _constraintSet5Flag = false;
    std::uint8_t _levelIDC = 0;
    std::uint8_t _seqParameterSetID = 0;
    // Starts at 1, since profiles that do not code this element are 4:2:0; a 0 here would turn
    // them into monochrome.
    std::uint8_t _chromaFormatIDC = 1;
    bool _separateColourPlaneFlag = false;
    std::uint8_t _bitDepthLumaMinus8 = 0;
    std::uint8_t _bitDepthChromaMinus8 = 0;
    bool _qpPrimeYZeroTransformBypassFlag = false;
    bool _seqScalingMatrixPresentFlag = false;
    std::vector<bool> _seqScalingListPresentFlag;
    std::vector<std::vector<std::uint8_t>> _scalingList;
    std::uint8_t _log2MaxFrameNumMinus4 = 0;
    std::uint8_t _picOrderCntType = 0;
    std::uint8_t _log2MaxPicOrderCntLSBMinus4 = 0;
    bool _deltaPicOrderAlwaysZeroFlag = false;
    // Signed, like the other order count offsets, because a picture may come before its reference
    // point in output order.
    std::int32_t _offsetForNonRefPic = 0;
    std::int32_t _offsetForTopToBottomField = 0;
    std::uint8_t _numRefFramesInPicOrderCntCycle = 0;
    std::vector<std::int32_t> _offsetForRefFrame;
    std::uint8_t _numRefFrames = 0;
    bool _gapsInFrameNumValueAllowedFlag = false;
    // Being stored less one, 0 is a real size of one macroblock. An empty set therefore cannot be
    // recognised by this field; `isValid` tells.
    std::uint32_t _picWidthInMBSMinus1 = 0;
    std::uint32_t _picHeightInMapUnitsMinus1 = 0;
    bool _frameMBSOnlyFlag = false;
    bool _mbAdaptiveFrameFieldFlag = false;
    bool _direct8x8InferenceFlag = false;
    bool _frameCroppingFlag = false;
    std::uint32_t _frameCropLeftOffset = 0;
    std::uint32_t _frameCropRightOffset = 0;
    std::uint32_t _frameCropTopOffset = 0;
    std::uint32_t _frameCropBottomOffset = 0;
    bool _vuiParametersPresentFlag = false;
    // Held by value, so a copied set is complete in itself. It has its own validity flag, which
    // the set's `setValidity` leaves alone.
    VUIParameters _vuiParameters;
};

}  // namespace quarnel::codecs::h264
