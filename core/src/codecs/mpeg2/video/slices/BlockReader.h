/*
 * Decodes the variable-length codes of a block and stores the scaled coefficients where the scan
 * puts them. The picture fixes the tables, the quantizer scale holds until the next one is read,
 * and the DC predictors carry over from one intra block to the next of the same component. Intra
 * blocks begin with a DC difference, and both kinds then share one coefficient loop, specialised
 * at compile time for the standard and the kind.
 */
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

#include "core/src/codecs/mpeg2/video/slices/CodeTables.h"
#include "core/src/codecs/mpeg2/video/slices/QuantizerMatrices.h"
#include "quarnel/codecs/mpeg2/video/Picture.h"

namespace quarnel::codecs::mpeg2 {

enum class Standard { Mpeg1, Mpeg2 };

/// Reads and reconstructs the coefficients of blocks (ISO/IEC 13818-2, 7.2 to 7.4, and ISO/IEC
/// 11172-2, 2.4.4). A block must be zero on entry; damage ends it early. `component` is 0 for
/// luma, 1 for Cb and 2 for Cr.
class BlockReader {
public:
    void startPicture(const Picture& picture, const QuantizerMatrices& matrices) {
        _matrices = matrices.current();
        _scan = matrices.scan(picture.getAlternateScanFlag());
        _intraTable = &kCoefficientTables[picture.getIntraVLCFormatFlag()];
        _dcStep = 8 >> picture.getIntraDCPrecision();
        _nonLinearScale = picture.getQScaleTypeFlag();
    }

    void readQuantizerScale(SliceBits& bits) {
        const unsigned code = bits.read(5);
        // Depends on the scale type from `startPicture`, so the picture has to be started first.
        _scale = _nonLinearScale ? kNonLinearScales[code] : 2 * code;
    }

    // Predictors are kept in coefficient units, after scaling by the step, so 1024 suits every
    // precision; alone in a block it makes samples of 1024 / 8 = 128.
    void resetDCPredictors() { _dcPredictors.fill(1024); }

    /// All that the blocks of a D picture have.
    void readDC(SliceBits& bits, int component, std::int16_t* block) {
        bits.refill();
        const unsigned size = (component == 0 ? kLumaDCSizes : kChromaDCSizes).read(bits);
        const int negative = ~bits.maskAt(1);
        // A leading 0 bit marks a negative difference: of size 3, 101 gives 5 and 010 gives 2 - 7
        // = -5. Size 0 gives 0.
        const int difference = static_cast<int>(bits.read(size)) - (negative & ((1 << size) - 1));
        std::int16_t& predictor = _dcPredictors[component];
        block[0] = predictor = bytes::signExtend(predictor + difference * _dcStep, 12);
    }

    template <Standard Syntax>
    void readIntra(SliceBits& bits, int component, std::int16_t* block) {
        readDC(bits, component, block);
        const auto kind = component ? QuantizerMatrices::ChromaIntra : QuantizerMatrices::Intra;
        readCoefficients<Syntax, true>(bits, *_intraTable, _matrices[kind], block);
    }

    /// Returns the `last` of `IDCT::transformAdd`.
    template <Standard Syntax>
    int readNonIntra(SliceBits& bits, int component, std::int16_t* block) const {
        const auto kind =
            component ? QuantizerMatrices::ChromaNonIntra : QuantizerMatrices::NonIntra;
        return readCoefficients<Syntax, false>(bits, kCoefficientTables[0], _matrices[kind], block);
    }

private:
    // Table 7-6.
    static constexpr std::uint8_t kNonLinearScales[32] = {
        0,  1,  2,  3,  4,  5,  6,  7,  8,  10, 12, 14, 16, 18, 20,  22,
        24, 28, 32, 36, 40, 44, 48, 52, 56, 64, 72, 80, 88, 96, 104, 112};
    /// The short code that only the first coefficient of a non-intra block can have.
    static constexpr CoefficientTable::Entry kFirstOne{.length = 2, .step = 1, .level = 1};

    template <Standard Syntax>
    static int readEscapedLevel(SliceBits& bits) {
        if (Syntax == Standard::Mpeg2) return bytes::signExtend(bits.read(12), 12);
        const int level = bytes::signExtend(bits.read(8), 8);
        // A first byte of 0 or -128 announces a second for larger magnitudes: 0 then 200 is 200,
        // and -128 then 56 is -200.
        if (level == 0) return bits.read(8);
        if (level == -128) return static_cast<int>(bits.read(8)) - 256;
        return level;
    }

    /// `sign` is 0 or -1.
    template <Standard Syntax, bool Intra>
    static int dequantize(int level, int sign, int step) {
        // With a level of 1 and a step of 128, intra gives 8 and non-intra (3 * 128) >> 5 = 12,
        // which MPEG-1 makes odd towards zero, 11. The limit below is 2047, or 2048 for a negative
        // value.
        int magnitude = Intra ? (level * step) >> 4 : ((2 * level + 1) * step) >> 5;
        if (Syntax == Standard::Mpeg1 && magnitude != 0) magnitude = (magnitude - 1) | 1;
        magnitude = std::min(magnitude, 2047 - sign);
        return (magnitude ^ sign) - sign;
    }

    template <Standard Syntax, bool Intra>
    [[gnu::always_inline]] int readCoefficients(SliceBits& source, const CoefficientTable& table,
                                                const std::uint8_t* weights,
                                                std::int16_t* block) const {
        SliceBits bits = source;  // stays in registers
        const std::uint8_t* const scan = _scan;
        const int scale = _scale;
        int parity = Intra ? block[0] : 0;
        // Steps count from the previous position, so an intra block goes on after its DC, while
        // another can begin at 0 with a step of 1.
        std::ptrdiff_t position = Intra ? 0 : -1;

        bits.refill();
        const CoefficientTable::Entry* code = &table.find(bits);
        if (!Intra) code = bits.peek(1) ? &kFirstOne : code;
        while (true) {
            int level = code->level;
            int sign;
            position += code->step;
            // An escape and the end of the block both step past 63, so ordinary codes need just
            // this one test.
            if (position < 64) [[likely]] {
                sign = bits.maskAt(code->length);
                bits.skip(code->length);
            } else {
                if (code->step != CoefficientTable::kEscape) break;
                // The escape's own step is taken out again and the run, the low 6 of the 12 bits,
                // put in: from position 5, a run of 3 leads to 9.
                position += static_cast<int>(bits.peek(12) & 63) + 1 - CoefficientTable::kEscape;
                if (position >= 64) break;
                bits.skip(12);
                level = readEscapedLevel<Syntax>(bits);
                sign = level >> 31;
                level = std::abs(level);
            }
            code = &table.find(bits);  // enough bits are left, so it need not wait for the refill
            bits.refill();

            const unsigned index = scan[position];
            const int value = dequantize<Syntax, Intra>(level, sign, scale * weights[index]);
            block[index] = static_cast<std::int16_t>(value);
            parity ^= value;
        }
        // Flips the lowest bit of the last coefficient when the sum is even: a block with only a 6
        // in front gets a 1 there.
        if (Syntax == Standard::Mpeg2) block[63] ^= ~parity & 1;  // mismatch control
        bits.skip(table.endOfBlockLength);
        source = bits;
        return position;
    }

    const QuantizerMatrices::Matrix* _matrices = nullptr;
    const std::uint8_t* _scan = nullptr;
    const CoefficientTable* _intraTable = nullptr;
    int _dcStep = 8;
    bool _nonLinearScale = false;
    int _scale = 0;
    std::array<std::int16_t, 3> _dcPredictors{};
};

}  // namespace quarnel::codecs::mpeg2
