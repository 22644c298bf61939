// The header records. Each parser takes the bytes after a start code, and fails when they end
// early.

#include <algorithm>
#include <limits>
#include <tuple>

#include "core/src/codecs/mpeg2/video/slices/QuantizerMatrices.h"
#include "core/src/codecs/stream/GroupTimeCode.h"
#include "libs/bytes/BitReader.h"
#include "quarnel/codecs/mpeg2/video/GOP.h"
#include "quarnel/codecs/mpeg2/video/Picture.h"
#include "quarnel/codecs/mpeg2/video/Sequence.h"

namespace quarnel::codecs::mpeg2 {
namespace {

using bytes::BitReader;

/// In milliseconds, by frame_rate_code.
constexpr double kFramePeriods[16] = {
    0.0, 1001.0 / 24, 1000.0 / 24, 40.0, 1001.0 / 30, 1000.0 / 30, 20.0, 1001.0 / 60, 1000.0 / 60};
/// Seven times the largest picture of any level. A header can ask for gigabytes.
constexpr unsigned kMostPixels = 4096 * 4096;
// In bytes: the header counts the buffer in units of 16,384 bits.
constexpr unsigned kVbvUnit = 2048;
// The header counts the rate in units of 400 bits per second.
constexpr unsigned kBytesPerRateUnit = 50;
// All 18 bits set, which in MPEG-1 stands for a variable rate.
constexpr unsigned kVariableBitRate = 0x3FFFF;

BitReader afterIdentifier(std::span<const unsigned char> extension) {
    BitReader bits(extension);
    bits.skip(4);
    return bits;
}

}  // namespace

// Resets first, because `parseExtension` adds to these fields. They are filled in even on failure,
// and `_set` tells whether they hold a usable header.
bool Sequence::parseHeader(std::span<const unsigned char> unit, QuantizerMatrices& matrices) {
    reset();
    BitReader bits(unit);
    _displayWidth = _pictureWidth = bits.read(12);
    _displayHeight = _pictureHeight = bits.read(12);
    const unsigned aspectCode = bits.read(4);
    // Codes beyond `ASPECT_OTHER` are folded into it, while code 0 makes the header fail below.
    _aspectRatio = AspectRatioEnum(std::min<unsigned>(aspectCode, ASPECT_OTHER));
    // Code 3 gives 40 ms. Code 0 and the codes past the listed periods give 0 and are not a
    // failure.
    _framePeriod = kFramePeriods[bits.read(4)];
    _bitRateValue = bits.read(18);
    const bool marker = bits.flag();
    _vbvBufferSize = bits.read(10) * kVbvUnit;
    _constrainedParameters = bits.flag();
    matrices.readFromSequenceHeader(bits);
    _set = bits.ok() && marker && _pictureWidth != 0 && _pictureHeight != 0 && aspectCode != 0;
    return _set;
}

// Must run once after `parseHeader`: it adds high bits to what is there, so a second run would add
// them again.
bool Sequence::parseExtension(std::span<const unsigned char> unit) {
    BitReader bits = afterIdentifier(unit);
    _mpeg2 = true;
    _profileLevel = bits.read(8);
    _progressive = bits.flag();
    const unsigned chromaCode = bits.read(2);
    _chromaFormat = ChromaFormatEnum(chromaCode);
    // The two bits land above the twelve of the header: 1000 with an extension of 1 becomes 1000 +
    // 4096 = 5096. The display size follows until a display extension sets its own.
    _displayWidth = _pictureWidth += bits.read(2) << 12;
    _displayHeight = _pictureHeight += bits.read(2) << 12;
    _bitRateValue += bits.read(12) << 18;
    const bool marker = bits.flag();
    _vbvBufferSize += (bits.read(8) << 10) * kVbvUnit;
    _lowDelay = bits.flag();
    const unsigned rateNumerator = bits.read(2) + 1;
    const unsigned rateDenominator = bits.read(5) + 1;
    // The rate is multiplied by numerator over denominator, so the period is multiplied by the
    // inverse. Coded values 1 and 0 mean 2/1, which turns 40 ms into 20 ms.
    _framePeriod = _framePeriod * rateDenominator / rateNumerator;
    // Only the extension needs the size limit, since twelve bits a side give at most 4095 x 4095.
    // With fourteen bits a side the product still fits in 32 bits.
    return bits.ok() && marker && chromaCode != 0 && _pictureWidth * _pictureHeight <= kMostPixels;
}

bool Sequence::parseDisplayExtension(std::span<const unsigned char> unit) {
    BitReader bits = afterIdentifier(unit);
    const unsigned formatCode = bits.read(3);
    if (formatCode > FORMAT_UNSPECIFIED) return false;
    _videoFormat = VideoFormatEnum(formatCode);
    _colorDescription = bits.flag();
    // Without a colour description the three codes keep the values they had.
    if (_colorDescription) {
        _colorPrimaries = bits.read(8);
        _transferCharacteristics = bits.read(8);
        _matrixCoefficients = bits.read(8);
    }
    _displayWidth = bits.read(14);
    const bool marker = bits.flag();
    _displayHeight = bits.read(14);
    _displayExtension = true;
    return bits.ok() && marker;
}

void Sequence::finalize() {
    // Only MPEG-1 gives this value a special meaning. In MPEG-2 it is a rate like others, as the
    // extension may have put more bits above it.
    const bool variable = !_mpeg2 && _bitRateValue == kVariableBitRate;
    const std::uint64_t rate = variable ? 0 : std::uint64_t{_bitRateValue} * kBytesPerRateUnit;
    _byteRate = std::min<std::uint64_t>(rate, std::numeric_limits<unsigned>::max());
}

// Bit rate and frame period are not compared, so a header that changes only these still counts as
// a repeat.
bool Sequence::isRepeat(const Sequence& other) const {
    const auto identity = [](const Sequence& s) {
        return std::tuple(s.getHeight(), s._pictureWidth, s._pictureHeight, s._displayWidth,
                          s._displayHeight, s._vbvBufferSize, s._aspectRatio, s._profileLevel,
                          s._chromaFormat, s._videoFormat, s._colorPrimaries,
                          s._transferCharacteristics, s._matrixCoefficients);
    };
    return identity(*this) == identity(other);
}

bool GOP::parseHeader(std::span<const unsigned char> unit) {
    BitReader bits(unit);
    const GroupTimeCode time(bits);
    _dropFrame = time.dropFrame;
    _hours = time.hours;
    _minutes = time.minutes;
    _seconds = time.seconds;
    _pictures = time.pictures;
    _closed = bits.flag();
    _brokenLink = bits.flag();
    return bits.ok() && time.marker;
}

// Leaves both outputs untouched when the index is out of range, so the caller must set them
// beforehand.
void Picture::getDisplayOffset(unsigned int index, int& horizontal, int& vertical) const {
    if (index >= _displayOffsets.size()) return;
    horizontal = _displayOffsets[index].horizontal;
    vertical = _displayOffsets[index].vertical;
}

bool Picture::parseHeader(std::span<const unsigned char> unit) {
    BitReader bits(unit);
    _temporalReference = bits.read(10);
    const unsigned type = bits.read(3);
    // Rejects reserved types before the cast, so `_codingType` keeps a listed value.
    if (type < CODING_I || type > CODING_D) return false;
    _codingType = CodingTypeEnum(type);
    _vbvDelay = bits.read(16);
    const int directions = type == CODING_B ? 2 : type == CODING_P ? 1 : 0;
    for (VectorCoding& coding : std::span(_vectorCodings).first(directions)) {
        coding.fullPel = bits.flag();
        coding.fCode = bits.read(3);
    }
    // MPEG-1 pictures have no coding extension and are whole frames. In MPEG-2
    // `parseCodingExtension` overwrites this.
    _structure = STRUCTURE_FRAME;
    return bits.ok();
}

bool Picture::parseCodingExtension(std::span<const unsigned char> unit) {
    BitReader bits = afterIdentifier(unit);
    _hasCodingExtension = true;
    for (auto& direction : _fCodes) {
        for (unsigned char& code : direction) code = bits.read(4);
    }
    _intraDCPrecision = bits.read(2);
    _structure = StructureEnum(bits.read(2));
    // The flags are listed in the order of their bits in the stream, so the list must not be
    // rearranged. The last one decides whether the composite fields follow.
    for (bool* flag : {&_topFieldFirst, &_framePredictionFrameDCT, &_concealmentMotionVectors,
                       &_qScaleType, &_intraVLCFormat, &_alternateScan, &_repeatFirstField,
                       &_chroma420Type, &_progressiveFrame, &_compositeDisplay}) {
        *flag = bits.flag();
    }
    if (_compositeDisplay) {
        _vAxis = bits.read(1);
        _fieldSequence = bits.read(3);
        _subCarrier = bits.read(1);
        _burstAmplitude = bits.read(7);
        _subCarrierPhase = bits.read(8);
    }
    // A structure of 0 is reserved.
    return bits.ok() && _structure != StructureEnum{};
}

bool Picture::parseDisplayExtension(std::span<const unsigned char> unit, bool progressiveSequence,
                                    DisplayOffset& last) {
    BitReader bits = afterIdentifier(unit);
    // One offset for each field shown, or for each frame in a progressive sequence: 6 fields make
    // 3 offsets there. The count rests on flags from the coding extension, which must be parsed
    // first.
    const unsigned count = getNumberOfFields(progressiveSequence) / (progressiveSequence ? 2 : 1);
    for (unsigned index = 0; index < _displayOffsets.size(); ++index) {
        if (index < count) {
            DisplayOffset offset;
            offset.horizontal = bits.read(16);
            const bool marker = bits.flag();
            offset.vertical = bits.read(16);
            if (!marker || !bits.flag()) return false;
            last = offset;
        }
        // Entries past the count repeat the last offset. The caller owns `last`, so it can carry
        // over to later pictures.
        _displayOffsets[index] = last;
    }
    return true;
}

unsigned int Picture::getNumberOfFields(bool progressiveSequence) const {
    if (_structure != STRUCTURE_FRAME) return 1;
    if (!_repeatFirstField) return 2;
    if (!progressiveSequence) return 3;
    return _topFieldFirst ? 6 : 4;
}

}  // namespace quarnel::codecs::mpeg2
