/*
 * Parses a sequence parameter set and derives the size of the visible picture from it. As with the
 * picture parameter set, the overloads lead to the one that takes a Buffer, whose helpers must run
 * in the order of the bitstream. Elements that the stream leaves out keep the values that reset()
 * gives them.
 */
#include "quarnel/codecs/h264/SequenceParameterSet.h"

#include <algorithm>
#include <utility>

#include "core/src/codecs/h264/SyntaxReader.h"

namespace quarnel::codecs::h264 {
namespace {

enum ChromaFormat { Monochrome, Chroma420, Chroma422, Chroma444 };

// Only these profiles carry the elements of readSampleFormat(). Reading them for another profile
// would shift everything that follows.
bool statesSampleFormat(std::uint8_t profile) {
    constexpr std::uint8_t kProfiles[] = {44, 83, 86, 100, 110, 118, 122, 128, 244};
    return std::ranges::count(kProfiles, profile) > 0;
}

}  // namespace

bool SequenceParameterSet::read(const NALU& unit) {
    reset();
    if (unit.getType() != NALU::SEQUENCE_PARAMETER_SET) return false;
    RBSP rbsp(unit);
    return read(rbsp.buffer, rbsp.buffer.getLength());
}

bool SequenceParameterSet::read(const unsigned char* rbsp, unsigned int length) {
    RBSP copy(rbsp, length);
    return read(copy.buffer, length);
}

bool SequenceParameterSet::read(Buffer& rbsp, unsigned int length) {
    reset();
    BitBuffer bits;
    if (!bits.initialize(&rbsp, length)) return false;

    SyntaxReader in(bits);
    in.u(_profileIDC, 8);
    for (bool* flag : {&_constraintSet0Flag, &_constraintSet1Flag, &_constraintSet2Flag,
                       &_constraintSet3Flag, &_constraintSet4Flag, &_constraintSet5Flag}) {
        in.flag(*flag);
    }
    // The value is dropped, but the bits must be consumed for the level to be read from the right
    // place.
    in.readU(2);  // reserved_zero_2bits
    in.u(_levelIDC, 8);
    in.ue(_seqParameterSetID, 31);
    if (statesSampleFormat(_profileIDC)) readSampleFormat(in);
    readPictureOrder(in);
    in.ue(_numRefFrames);
    in.flag(_gapsInFrameNumValueAllowedFlag);
    readGeometry(in);
    if (in.flag(_vuiParametersPresentFlag)) in.nested(_vuiParameters);
    return _valid = in.ok();
}

void SequenceParameterSet::readSampleFormat(SyntaxReader& in) {
    if (in.ue(_chromaFormatIDC, Chroma444) == Chroma444) in.flag(_separateColourPlaneFlag);
    in.ue(_bitDepthLumaMinus8, 6);
    in.ue(_bitDepthChromaMinus8, 6);
    in.flag(_qpPrimeYZeroTransformBypassFlag);
    if (in.flag(_seqScalingMatrixPresentFlag)) {
        // Six 4x4 lists, and then two 8x8 ones, or six when the chroma planes have full size.
        in.scalingLists(_chromaFormatIDC == Chroma444 ? 12 : 8, _seqScalingListPresentFlag,
                        _scalingList);
    }
}

void SequenceParameterSet::readPictureOrder(SyntaxReader& in) {
    in.ue(_log2MaxFrameNumMinus4, 12);
    in.ue(_picOrderCntType, 2);
    // Type 2 has no elements here, as the order then follows from the frame number alone.
    if (_picOrderCntType == 0) {
        in.ue(_log2MaxPicOrderCntLSBMinus4, 12);
    } else if (_picOrderCntType == 1) {
        in.flag(_deltaPicOrderAlwaysZeroFlag);
        in.se(_offsetForNonRefPic);
        in.se(_offsetForTopToBottomField);
        in.ue(_numRefFramesInPicOrderCntCycle);
        for (unsigned int frame = 0; frame < _numRefFramesInPicOrderCntCycle; ++frame) {
            in.append(_offsetForRefFrame, in.readSE());
        }
    }
}

void SequenceParameterSet::readGeometry(SyntaxReader& in) {
    in.ue(_picWidthInMBSMinus1);
    in.ue(_picHeightInMapUnitsMinus1);
    // Switching between frame and field macroblocks is only possible where fields are allowed.
    if (!in.flag(_frameMBSOnlyFlag)) in.flag(_mbAdaptiveFrameFieldFlag);
    in.flag(_direct8x8InferenceFlag);
    if (in.flag(_frameCroppingFlag)) {
        // The offsets count cropping units, not pixels; getFrameSize() converts them.
        in.ue(_frameCropLeftOffset);
        in.ue(_frameCropRightOffset);
        in.ue(_frameCropTopOffset);
        in.ue(_frameCropBottomOffset);
    }
}

// H.264 clause 7.4.2.1.1.
Size SequenceParameterSet::getFrameSize() const {
    constexpr std::int64_t kMacroblock = 16;
    // Where fields are allowed, the height is given for one field, so 34 rows of macroblocks make
    // 34 * 16 * 2 = 1088 lines.
    const std::int64_t fields = _frameMBSOnlyFlag ? 1 : 2;
    std::int64_t width = (std::int64_t{_picWidthInMBSMinus1} + 1) * kMacroblock;
    std::int64_t height = (std::int64_t{_picHeightInMapUnitsMinus1} + 1) * kMacroblock * fields;
    if (_frameCroppingFlag) {
        // Separately coded planes are cropped like monochrome pictures, in units of one sample.
        const int chroma = _separateColourPlaneFlag ? int{Monochrome} : _chromaFormatIDC;
        const std::int64_t unitX = chroma == Chroma420 || chroma == Chroma422 ? 2 : 1;
        // Units keep the cut on whole chroma samples and, with fields, on whole pairs of lines.
        // For 4:2:0 with fields a unit is 4 lines, so a bottom offset of 2 turns 1088 into 1080.
        const std::int64_t unitY = (chroma == Chroma420 ? 2 : 1) * fields;
        width -= unitX * (std::int64_t{_frameCropLeftOffset} + _frameCropRightOffset);
        height -= unitY * (std::int64_t{_frameCropTopOffset} + _frameCropBottomOffset);
    }
    // Cropping away more than there is makes a size negative, and huge macroblock counts exceed 32
    // bits. Both give an empty size.
    if (!std::in_range<std::uint32_t>(width) || !std::in_range<std::uint32_t>(height)) {
        return Size(0, 0);
    }
    return Size(static_cast<std::uint32_t>(width), static_cast<std::uint32_t>(height));
}

}  // namespace quarnel::codecs::h264
