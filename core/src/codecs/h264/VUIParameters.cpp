/*
 * Reads the video usability information, which sits at the end of a sequence parameter set, from a
 * bit reader that the caller has already placed at its start. Presence flags open most groups, and
 * `flag` returns false once reading has failed, so later groups are skipped and only the final
 * `ok` decides validity.
 */
#include "quarnel/codecs/h264/VUIParameters.h"

#include "core/src/codecs/h264/SyntaxReader.h"

namespace quarnel::codecs::h264 {

bool VUIParameters::read(BitBuffer& bits) {
    reset();
    SyntaxReader in(bits);
    readPictureDescription(in);
    readTiming(in);
    if (in.flag(_bitstreamRestrictionFlag)) readBitstreamRestriction(in);
    return _valid = in.ok();
}

void VUIParameters::readPictureDescription(SyntaxReader& in) {
    constexpr std::uint8_t kExtendedSAR = 255;
    // Other codes name a ratio from the standard's table; only 255 is followed by an explicit
    // width and height.
    if (in.flag(_aspectRatioInfoPresentFlag) && in.u(_aspectRatioIDC, 8) == kExtendedSAR) {
        in.u(_sarWidth, 16);
        in.u(_sarHeight, 16);
    }
    if (in.flag(_overscanInfoPresentFlag)) in.flag(_overscanAppropriateFlag);
    if (in.flag(_videoSignalTypePresentFlag)) {
        in.u(_videoFormat, 3);
        in.flag(_videoFullRangeFlag);
        if (in.flag(_colourDescriptionPresentFlag)) {
            in.u(_colourPrimaries, 8);
            in.u(_transferCharacteristics, 8);
            in.u(_matrixCoefficients, 8);
        }
    }
    if (in.flag(_chromaLocInfoPresentFlag)) {
        in.ue(_chromaSampleLocTypeTopField, 5);
        in.ue(_chromaSampleLocTypeBottomField, 5);
    }
}

void VUIParameters::readTiming(SyntaxReader& in) {
    if (in.flag(_timingInfoPresentFlag)) {
        in.u(_numUnitsInTick, 32);
        in.u(_timeScale, 32);
        in.flag(_fixedFrameRateFlag);
    }
    // The nested structures read from the same bits, so they must consume exactly their own
    // elements for the next flag to be found.
    if (in.flag(_nalHRDParametersPresentFlag)) in.nested(_nalHRDParameters);
    if (in.flag(_vclHRDParametersPresentFlag)) in.nested(_vclHRDParameters);
    // One flag serves both parameter structures and is sent if either is present.
    if (_nalHRDParametersPresentFlag || _vclHRDParametersPresentFlag) in.flag(_lowDelayHRDFlag);
    in.flag(_picStructPresentFlag);
}

void VUIParameters::readBitstreamRestriction(SyntaxReader& in) {
    in.flag(_motionVectorsOverPicBoundariesFlag);
    in.ue(_maxBytesPerPicDenom, 16);
    in.ue(_maxBitsPerMBDenom, 16);
    in.ue(_log2MaxMVLengthHorizontal, 16);
    in.ue(_log2MaxMVLengthVertical, 16);
    in.ue(_numReorderFrames);
    in.ue(_maxDecFrameBuffering);
}

}  // namespace quarnel::codecs::h264
