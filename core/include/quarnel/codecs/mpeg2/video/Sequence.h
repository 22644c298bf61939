/*
 * Gathers the properties that hold for a whole video sequence. `StreamParser`, the one friend,
 * fills them through separate private parsers for the header and its extensions, while other code
 * reads them through getters. Most getters return a field as it stands; the coded size is worked
 * out on each call from the picture size and the `_mpeg2` and `_progressive` flags. Quantizer
 * matrices are not kept here: `parseHeader` receives them as a separate object.
 */
#pragma once

#include <span>

#include "quarnel/Export.h"

namespace quarnel::codecs::mpeg2 {

// A declaration is enough, as the class is only named in a reference parameter.
class QuantizerMatrices;

/// A sequence header with its extensions (ISO/IEC 13818-2, 6.2.2).
class QUARNEL_API Sequence {
public:
    enum AspectRatioEnum {
        ASPECT_SQUARE = 1,
        ASPECT_4_3 = 2,
        ASPECT_16_9 = 3,
        ASPECT_221_100 = 4,
        ASPECT_OTHER = 5,
    };
    enum ChromaFormatEnum { CHROMA_420 = 1, CHROMA_422 = 2, CHROMA_444 = 3 };
    enum VideoFormatEnum {
        FORMAT_COMPONENT = 0,
        FORMAT_PAL = 1,
        FORMAT_NTSC = 2,
        FORMAT_SECAM = 3,
        FORMAT_MAC = 4,
        FORMAT_UNSPECIFIED = 5,
    };

    bool isMPEG2() const { return _mpeg2; }
    bool hasDisplayExtension() const { return _displayExtension; }

    /// The coded size: whole macroblocks, in each field where there may be fields.
    unsigned int getWidth() const { return roundUp(_pictureWidth, 16); }
    // Interlaced MPEG-2 needs 32 lines because each field takes half of them and must itself fill
    // whole 16-line macroblocks. A height of 720 gives (720 + 31) / 32 * 32 = 736 there, but stays
    // 720 when progressive or MPEG-1.
    unsigned int getHeight() const {
        return roundUp(_pictureHeight, _mpeg2 && !_progressive ? 32 : 16);
    }
    unsigned int getPictureWidth() const { return _pictureWidth; }
    unsigned int getPictureHeight() const { return _pictureHeight; }
    /// The picture size, unless a display extension states another.
    unsigned int getDisplayWidth() const { return _displayWidth; }
    unsigned int getDisplayHeight() const { return _displayHeight; }

    /// Bytes a second; 0 for MPEG-1 at a variable rate.
    unsigned int getByteRate() const { return _byteRate; }
    /// In bytes.
    unsigned int getVBVBufferSize() const { return _vbvBufferSize; }
    AspectRatioEnum getAspectRatio() const { return _aspectRatio; }
    /// In milliseconds; 0 for a reserved frame rate code.
    double getFramePeriod() const { return _framePeriod; }
    bool getConstrainedParametersFlag() const { return _constrainedParameters; }
    unsigned char getProfileLevelID() const { return _profileLevel; }
    bool getProgressiveSequenceFlag() const { return _progressive; }
    ChromaFormatEnum getChromaFormat() const { return _chromaFormat; }
    bool getLowDelayFlag() const { return _lowDelay; }
    VideoFormatEnum getVideoFormat() const { return _videoFormat; }
    bool getColorDescriptionFlag() const { return _colorDescription; }
    unsigned char getColorPrimaries() const { return _colorPrimaries; }
    unsigned char getTransferCharacteristics() const { return _transferCharacteristics; }
    unsigned char getMatrixCoefficients() const { return _matrixCoefficients; }

private:
    friend class StreamParser;

    // Relies on integer division dropping the remainder: 1921 with step 16 gives 1936 / 16 * 16 =
    // 1936, while 1920 and 0 stay as they are. `step` must not be 0.
    static constexpr unsigned int roundUp(unsigned int size, unsigned int step) {
        return (size + step - 1) / step * step;
    }

    bool parseHeader(std::span<const unsigned char> unit, QuantizerMatrices& matrices);
    bool parseExtension(std::span<const unsigned char> unit);
    bool parseDisplayExtension(std::span<const unsigned char> unit);
    void finalize();
    // Assigning a fresh object restores every default below, including `_set`, so a new field
    // needs only an initializer to be covered.
    void reset() { *this = Sequence(); }
    bool isSet() const { return _set; }
    /// Whether `other` continues this sequence; the rates may differ.
    bool isRepeat(const Sequence& other) const;

    bool _set = false;
    bool _mpeg2 = false;
    bool _displayExtension = false;
    unsigned int _pictureWidth = 0;
    unsigned int _pictureHeight = 0;
    unsigned int _displayWidth = 0;
    unsigned int _displayHeight = 0;
    unsigned int _bitRateValue = 0;
    unsigned int _byteRate = 0;
    unsigned int _vbvBufferSize = 0;
    AspectRatioEnum _aspectRatio = ASPECT_SQUARE;
    double _framePeriod = 0.0;
    bool _constrainedParameters = false;
    unsigned char _profileLevel = 0x80;
    // Has no effect on `getHeight` while `_mpeg2` is false, so this default does not force MPEG-1
    // heights to multiples of 32.
    bool _progressive = false;
    // Also right for MPEG-1, which has no other chroma format.
    ChromaFormatEnum _chromaFormat = CHROMA_420;
    bool _lowDelay = false;
    VideoFormatEnum _videoFormat = FORMAT_UNSPECIFIED;
    bool _colorDescription = false;
    unsigned char _colorPrimaries = 0;
    unsigned char _transferCharacteristics = 0;
    unsigned char _matrixCoefficients = 0;
};

}  // namespace quarnel::codecs::mpeg2
