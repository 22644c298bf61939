/*
 * Builds the record of a sequence in stages. `parseHeader` clears it and reads the base values,
 * `parseExtension` adds their high bits, and `parseDisplayExtension` may replace the display size.
 * `finalize` comes after them, because the byte rate needs the complete rate value. `isRepeat`
 * compares two such records.
 */
#include "quarnel/codecs/mpeg2/video/Sequence.h"

#include <algorithm>
#include <limits>
#include <tuple>

#include "core/src/codecs/mpeg2/video/slices/QuantizerMatrices.h"
#include "core/src/codecs/mpeg2/video/stream/HeaderBits.h"
#include "core/src/codecs/stream/GroupTimeCode.h"
#include "libs/bytes/BitReader.h"

namespace quarnel::codecs::mpeg2 {
namespace {

using bytes::BitReader;

/// In milliseconds, by frame_rate_code.
constexpr double kFramePeriods[16] = {
    0.0, 1001.0 / 24, 1000.0 / 24, 40.0, 1001.0 / 30, 1000.0 / 30, 20.0, 1001.0 / 60, 1000.0 / 60};
/// Seven times the largest picture of any level. A header can ask for gigabytes.
constexpr unsigned kMostPixels = 4096 * 4096;
constexpr unsigned kVbvUnit = 2048;
constexpr unsigned kBytesPerRateUnit = 50;
constexpr unsigned kVariableBitRate = 0x3FFFF;

}  // namespace

bool Sequence::parseHeader(std::span<const unsigned char> unit, QuantizerMatrices& matrices) {
    reset();
    BitReader bits(unit);
    _displayWidth = _pictureWidth = bits.read(12);
    _displayHeight = _pictureHeight = bits.read(12);
    const unsigned aspectCode = bits.read(4);
    _aspectRatio = AspectRatioEnum(std::min<unsigned>(aspectCode, ASPECT_OTHER));
    _framePeriod = kFramePeriods[bits.read(4)];
    _bitRateValue = bits.read(18);
    const bool marker = bits.flag();
    _vbvBufferSize = bits.read(10) * kVbvUnit;
    _constrainedParameters = bits.flag();
    matrices.readFromSequenceHeader(bits);
    // The matrices have been read by now, whatever the outcome, so the caller must not put them to
    // use when this is false.
    _set = bits.ok() && marker && _pictureWidth != 0 && _pictureHeight != 0 && aspectCode != 0;
    return _set;
}

bool Sequence::parseExtension(std::span<const unsigned char> unit) {
    BitReader bits = afterIdentifier(unit);
    _mpeg2 = true;
    _profileLevel = bits.read(8);
    _progressive = bits.flag();
    const unsigned chromaCode = bits.read(2);
    _chromaFormat = ChromaFormatEnum(chromaCode);
    _displayWidth = _pictureWidth += bits.read(2) << 12;
    _displayHeight = _pictureHeight += bits.read(2) << 12;
    // These twelve bits sit above the 18 of the header, for a value of 30 bits in all.
    _bitRateValue += bits.read(12) << 18;
    const bool marker = bits.flag();
    // The eight bits go above the ten of the header, and are scaled to bytes like them.
    _vbvBufferSize += (bits.read(8) << 10) * kVbvUnit;
    _lowDelay = bits.flag();
    const unsigned rateNumerator = bits.read(2) + 1;
    const unsigned rateDenominator = bits.read(5) + 1;
    _framePeriod = _framePeriod * rateDenominator / rateNumerator;
    return bits.ok() && marker && chromaCode != 0 && _pictureWidth * _pictureHeight <= kMostPixels;
}

bool Sequence::parseDisplayExtension(std::span<const unsigned char> unit) {
    BitReader bits = afterIdentifier(unit);
    const unsigned formatCode = bits.read(3);
    // Returns before anything is stored, so a reserved format leaves the record as it was.
    if (formatCode > FORMAT_UNSPECIFIED) return false;
    _videoFormat = VideoFormatEnum(formatCode);
    _colorDescription = bits.flag();
    if (_colorDescription) {
        _colorPrimaries = bits.read(8);
        _transferCharacteristics = bits.read(8);
        _matrixCoefficients = bits.read(8);
    }
    // Replaces the size copied from the picture. The picture size itself, which determines the
    // buffers, does not change.
    _displayWidth = bits.read(14);
    const bool marker = bits.flag();
    _displayHeight = bits.read(14);
    _displayExtension = true;
    return bits.ok() && marker;
}

void Sequence::finalize() {
    const bool variable = !_mpeg2 && _bitRateValue == kVariableBitRate;
    // Needs 64 bits: a 30-bit value times 50 can pass 32 bits, and is then capped below. A value
    // of 10,000 gives 500,000 bytes per second, and a variable rate gives 0.
    const std::uint64_t rate = variable ? 0 : std::uint64_t{_bitRateValue} * kBytesPerRateUnit;
    _byteRate = std::min<std::uint64_t>(rate, std::numeric_limits<unsigned>::max());
}

bool Sequence::isRepeat(const Sequence& other) const {
    const auto identity = [](const Sequence& s) {
        return std::tuple(s.getHeight(), s._pictureWidth, s._pictureHeight, s._displayWidth,
                          s._displayHeight, s._vbvBufferSize, s._aspectRatio, s._profileLevel,
                          s._chromaFormat, s._videoFormat, s._colorPrimaries,
                          s._transferCharacteristics, s._matrixCoefficients);
    };
    return identity(*this) == identity(other);
}

}  // namespace quarnel::codecs::mpeg2
