/*
 * Keeps the optional display, timing, buffering and bitstream limits that an H.264 sequence
 * parameter set can carry. `read` takes its bits from a buffer that the caller has already brought
 * to the right place, and the fields then serve the getters. Many elements belong to a group with
 * a present flag; when that flag is false, the group's getters give defaults, not facts stated by
 * the stream. Setters do not raise these flags, so code that fills a group must set its flag too.
 */
#pragma once

#include <cstdint>

#include "quarnel/Export.h"
#include "quarnel/codecs/h264/HRDParameters.h"

namespace quarnel::codecs::h264 {

// Named here for reference parameters only, in namespace h264; the jpeg2000 namespace has a
// separate class with the same name.
class BitBuffer;
class SyntaxReader;

/// vui_parameters() of H.264 clause E.1.1. The accessors are named after the syntax elements, and
/// the setters check nothing. Absent elements have the values that clause E.2.1 infers, except
/// that `getNumReorderFrames` and `getMaxDecFrameBuffering` are then 0.
class QUARNEL_API VUIParameters {
public:
    /// Parses at the position of `bits`; false when they are cut short or a value is out of range.
    bool read(BitBuffer& bits);

    // Independent of the present flags: an object can be valid with each group absent, and setters
    // never change this.
    bool isValid() const { return _valid; }
    void setValidity(bool valid) { _valid = valid; }
    // Restores the initializers, which are partly non-zero: video_format 5, colour codes 2 and
    // motion vector limits 16, for example.
    void reset() { *this = {}; }

    bool getAspectRatioInfoPresentFlag() const { return _aspectRatioInfoPresentFlag; }
    void setAspectRatioInfoPresentFlag(bool value) { _aspectRatioInfoPresentFlag = value; }
    // Selects a sample shape from a table, where 1 is square. The value 255 means that the shape
    // is given by the SAR width and height instead.
    std::uint8_t getAspectRatioIDC() const { return _aspectRatioIDC; }
    void setAspectRatioIDC(std::uint8_t value) { _aspectRatioIDC = value; }
    // Coded only for aspect_ratio_idc 255. Width and height form a ratio, so 4 and 3 describe
    // samples a third wider than high; with a 0 in either the shape is unspecified.
    std::uint16_t getSARWidth() const { return _sarWidth; }
    void setSARWidth(std::uint16_t value) { _sarWidth = value; }
    std::uint16_t getSARHeight() const { return _sarHeight; }
    void setSARHeight(std::uint16_t value) { _sarHeight = value; }

    bool getOverscanInfoPresentFlag() const { return _overscanInfoPresentFlag; }
    void setOverscanInfoPresentFlag(bool value) { _overscanInfoPresentFlag = value; }
    // Means something only when the info flag is true; false may otherwise just be the default.
    bool getOverscanAppropriateFlag() const { return _overscanAppropriateFlag; }
    void setOverscanAppropriateFlag(bool value) { _overscanAppropriateFlag = value; }

    bool getVideoSignalTypePresentFlag() const { return _videoSignalTypePresentFlag; }
    void setVideoSignalTypePresentFlag(bool value) { _videoSignalTypePresentFlag = value; }
    std::uint8_t getVideoFormat() const { return _videoFormat; }
    void setVideoFormat(std::uint8_t value) { _videoFormat = value; }
    // False means that 8-bit luma runs from 16 to 235, true that it uses 0 to 255. A wrong choice
    // shows as washed-out or crushed blacks and whites.
    bool getVideoFullRangeFlag() const { return _videoFullRangeFlag; }
    void setVideoFullRangeFlag(bool value) { _videoFullRangeFlag = value; }
    // Nested inside the video signal type group, so it can be true in a stream only if that group
    // is present as well.
    bool getColourDescriptionPresentFlag() const { return _colourDescriptionPresentFlag; }
    void setColourDescriptionPresentFlag(bool value) { _colourDescriptionPresentFlag = value; }
    std::uint8_t getColourPrimaries() const { return _colourPrimaries; }
    void setColourPrimaries(std::uint8_t value) { _colourPrimaries = value; }
    std::uint8_t getTransferCharacteristics() const { return _transferCharacteristics; }
    void setTransferCharacteristics(std::uint8_t value) { _transferCharacteristics = value; }
    std::uint8_t getMatrixCoefficients() const { return _matrixCoefficients; }
    void setMatrixCoefficients(std::uint8_t value) { _matrixCoefficients = value; }

    bool getChromaLocInfoPresentFlag() const { return _chromaLocInfoPresentFlag; }
    void setChromaLocInfoPresentFlag(bool value) { _chromaLocInfoPresentFlag = value; }
    // Describes where 4:2:0 chroma samples lie, from 0 to 5. Top and bottom fields have separate
    // values.
    std::uint8_t getChromaSampleLocTypeTopField() const { return _chromaSampleLocTypeTopField; }
    void setChromaSampleLocTypeTopField(std::uint8_t value) {
        _chromaSampleLocTypeTopField = value;
    }
    std::uint8_t getChromaSampleLocTypeBottomField() const {
        return _chromaSampleLocTypeBottomField;
    }
    void setChromaSampleLocTypeBottomField(std::uint8_t value) {
        _chromaSampleLocTypeBottomField = value;
    }

    bool getTimingInfoPresentFlag() const { return _timingInfoPresentFlag; }
    void setTimingInfoPresentFlag(bool value) { _timingInfoPresentFlag = value; }
    // A tick lasts num_units_in_tick / time_scale seconds, and a frame takes two ticks. With 1001
    // and 60000 the rate is 60000 / (2 * 1001), about 29.97 frames per second. Both default to 0,
    // so look at the timing flag before dividing.
    std::uint32_t getNumUnitsInTick() const { return _numUnitsInTick; }
    void setNumUnitsInTick(std::uint32_t value) { _numUnitsInTick = value; }
    std::uint32_t getTimeScale() const { return _timeScale; }
    void setTimeScale(std::uint32_t value) { _timeScale = value; }
    // Without this flag the rate worked out from the tick is not a promise that frames are evenly
    // spaced.
    bool getFixedFrameRateFlag() const { return _fixedFrameRateFlag; }
    void setFixedFrameRateFlag(bool value) { _fixedFrameRateFlag = value; }

    bool getNALHRDParametersPresentFlag() const { return _nalHRDParametersPresentFlag; }
    void setNALHRDParametersPresentFlag(bool value) { _nalHRDParametersPresentFlag = value; }
    // Returns a copy, as does the VCL getter; to alter the stored parameters, pass the changed
    // copy back to the setter.
    HRDParameters getNALHRDParameters() const { return _nalHRDParameters; }
    void setNALHRDParameters(const HRDParameters& value) { _nalHRDParameters = value; }
    bool getVCLHRDParametersPresentFlag() const { return _vclHRDParametersPresentFlag; }
    void setVCLHRDParametersPresentFlag(bool value) { _vclHRDParametersPresentFlag = value; }
    HRDParameters getVCLHRDParameters() const { return _vclHRDParameters; }
    void setVCLHRDParameters(const HRDParameters& value) { _vclHRDParameters = value; }
    // Coded once for both HRD sets, and only when at least one of them is present.
    bool getLowDelayHRDFlag() const { return _lowDelayHRDFlag; }
    void setLowDelayHRDFlag(bool value) { _lowDelayHRDFlag = value; }
    bool getPicStructPresentFlag() const { return _picStructPresentFlag; }
    void setPicStructPresentFlag(bool value) { _picStructPresentFlag = value; }

    bool getBitstreamRestrictionFlag() const { return _bitstreamRestrictionFlag; }
    void setBitstreamRestrictionFlag(bool value) { _bitstreamRestrictionFlag = value; }
    bool getMotionVectorsOverPicBoundariesFlag() const {
        return _motionVectorsOverPicBoundariesFlag;
    }
    void setMotionVectorsOverPicBoundariesFlag(bool value) {
        _motionVectorsOverPicBoundariesFlag = value;
    }
    // A denominator, so a larger value is a tighter limit on the picture's size; 0 means that no
    // limit is stated.
    std::uint8_t getMaxBytesPerPicDenom() const { return _maxBytesPerPicDenom; }
    void setMaxBytesPerPicDenom(std::uint8_t value) { _maxBytesPerPicDenom = value; }
    std::uint8_t getMaxBitsPerMBDenom() const { return _maxBitsPerMBDenom; }
    void setMaxBitsPerMBDenom(std::uint8_t value) { _maxBitsPerMBDenom = value; }
    // An exponent for the range of vectors in quarter samples: 10 allows -1024 to 1023, which is
    // -256 to 255.75 luma samples.
    std::uint8_t getLog2MaxMVLengthHorizontal() const { return _log2MaxMVLengthHorizontal; }
    void setLog2MaxMVLengthHorizontal(std::uint8_t value) { _log2MaxMVLengthHorizontal = value; }
    std::uint8_t getLog2MaxMVLengthVertical() const { return _log2MaxMVLengthVertical; }
    void setLog2MaxMVLengthVertical(std::uint8_t value) { _log2MaxMVLengthVertical = value; }
    // A 0 promises that no frame is reordered only if `getBitstreamRestrictionFlag` is true.
    // Otherwise it says nothing, and output without delay could put frames in the wrong order.
    std::uint8_t getNumReorderFrames() const { return _numReorderFrames; }
    void setNumReorderFrames(std::uint8_t value) { _numReorderFrames = value; }
    std::uint8_t getMaxDecFrameBuffering() const { return _maxDecFrameBuffering; }
    void setMaxDecFrameBuffering(std::uint8_t value) { _maxDecFrameBuffering = value; }

private:
    // The three helpers share one reader and its position, so they must run in the order of the
    // syntax; skipping one would make the next read the wrong bits.
    void readPictureDescription(SyntaxReader& in);
    void readTiming(SyntaxReader& in);
    void readBitstreamRestriction(SyntaxReader& in);

    bool _valid = false;
    bool _aspectRatioInfoPresentFlag = false;
    std::uint8_t _aspectRatioIDC = 0;
    std::uint16_t _sarWidth = 0;
    std::uint16_t _sarHeight = 0;
    bool _overscanInfoPresentFlag = false;
    bool _overscanAppropriateFlag = false;
    bool _videoSignalTypePresentFlag = false;
    // 5 is the code for an unspecified format; 0 would claim component video.
    std::uint8_t _videoFormat = 5;
    bool _videoFullRangeFlag = false;
    bool _colourDescriptionPresentFlag = false;
    // In all three colour fields 2 means unspecified, which leaves the choice to the application.
    // A 0 would be a different statement: for matrix_coefficients it means RGB.
    std::uint8_t _colourPrimaries = 2;
    std::uint8_t _transferCharacteristics = 2;
    std::uint8_t _matrixCoefficients = 2;
    bool _chromaLocInfoPresentFlag = false;
    std::uint8_t _chromaSampleLocTypeTopField = 0;
    std::uint8_t _chromaSampleLocTypeBottomField = 0;
    bool _timingInfoPresentFlag = false;
    std::uint32_t _numUnitsInTick = 0;
    std::uint32_t _timeScale = 0;
    bool _fixedFrameRateFlag = false;
    bool _nalHRDParametersPresentFlag = false;
    HRDParameters _nalHRDParameters;
    bool _vclHRDParametersPresentFlag = false;
    HRDParameters _vclHRDParameters;
    bool _lowDelayHRDFlag = false;
    bool _picStructPresentFlag = false;
    bool _bitstreamRestrictionFlag = false;
    // Starts true, the permissive value, so that a stream without the restriction group is not
    // taken to keep its vectors inside the picture.
    bool _motionVectorsOverPicBoundariesFlag = true;
    std::uint8_t _maxBytesPerPicDenom = 2;
    std::uint8_t _maxBitsPerMBDenom = 1;
    std::uint8_t _log2MaxMVLengthHorizontal = 16;
    std::uint8_t _log2MaxMVLengthVertical = 16;
    std::uint8_t _numReorderFrames = 0;
    std::uint8_t _maxDecFrameBuffering = 0;
};

}  // namespace quarnel::codecs::h264
