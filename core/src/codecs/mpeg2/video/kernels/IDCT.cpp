/*
 * Turns 8x8 blocks of DCT coefficients into samples and stores them in a picture or adds them to
 * it. A block is transformed in place, rows first and then columns, and is left zeroed for the
 * next one. The line transform expects the even frequencies before the odd, so coefficients must
 * be placed by scan tables that went through `prepareScanTables`.
 */
#include "core/src/codecs/mpeg2/video/kernels/IDCT.h"

#include <algorithm>
#include <array>
#include <new>

#include "quarnel/base/MemoryUtilities.h"

namespace quarnel::codecs::mpeg2 {
namespace {

// 2048 * sqrt(2) * cos(k * pi / 16)
constexpr int kW1 = 2841, kW2 = 2676, kW3 = 2408, kW5 = 1609, kW6 = 1108, kW7 = 565;
constexpr int kHalfRootTwo = 181;  // in 256ths

/// Transforms the eight values `step` apart, which hold the frequencies 0, 2, 4, 6, 1, 3, 5, 7.
void transformLine(std::int16_t* line, int step, int gain, int shift) {
    std::array<std::int64_t, 8> x;
    for (int i = 0; i < 8; ++i) x[i] = gain * line[i * step];

    // Half of what the final shift drops. Added to the DC term, it reaches all eight results and
    // rounds them.
    const auto dc = (x[0] << 11) + (1 << (shift - 1));
    const auto sum04 = dc + (x[2] << 11);
    const auto difference04 = dc - (x[2] << 11);
    const auto sum26 = kW2 * x[1] + kW6 * x[3];
    const auto difference26 = kW6 * x[1] - kW2 * x[3];
    const std::array even = {sum04 + sum26, difference04 + difference26,
                             difference04 - difference26, sum04 - sum26};

    const auto sum17 = kW1 * x[4] + kW7 * x[7];
    const auto difference17 = kW7 * x[4] - kW1 * x[7];
    const auto sum35 = kW3 * x[5] + kW5 * x[6];
    const auto difference53 = kW3 * x[6] - kW5 * x[5];
    const auto first = sum17 - sum35;
    const auto second = difference17 - difference53;
    // Shifting by 8 first takes out the 256 in `kHalfRootTwo`.
    const std::array odd = {sum17 + sum35, ((first + second) >> 8) * kHalfRootTwo,
                            ((first - second) >> 8) * kHalfRootTwo, difference17 + difference53};

    // Results mirrored about the middle differ only in the sign of the odd part.
    for (int i = 0; i < 4; ++i) {
        line[i * step] = static_cast<std::int16_t>((even[i] + odd[i]) >> shift);
        line[(7 - i) * step] = static_cast<std::int16_t>((even[i] - odd[i]) >> shift);
    }
}

// Rows come out 8 times too large, which keeps three more bits for the columns; these divide by
// 64. A lone DC of 80 becomes 640 along its row, then 10 everywhere.
void transform(std::int16_t* block) {
    for (int row = 0; row < 8; ++row) transformLine(block + 8 * row, 1, 16, 12);
    for (int column = 0; column < 8; ++column) transformLine(block + column, 8, 1, 17);
}

void drain(std::int16_t* samples, std::uint8_t* destination, int stride, bool add) {
    for (int row = 0; row < 8; ++row, destination += stride) {
        for (int x = 0; x < 8; ++x) {
            destination[x] = std::clamp(samples[8 * row + x] + (add ? destination[x] : 0), 0, 255);
        }
    }
    std::fill_n(samples, 64, 0);
}

}  // namespace

// Moves the lowest bit of both row and column to their top, which sends frequency k to k / 2, or 4
// + k / 2 when odd. Position 10, row 1 and column 2, becomes row 4 and column 1, or 33. Run it
// once per table, as a second pass would move the entries again.
bool IDCT::prepareScanTables(std::uint8_t* zigzag, std::uint8_t* alternate) {
    for (std::uint8_t* scan : {zigzag, alternate}) {
        for (int i = 0; i < 64; ++i) scan[i] = (scan[i] & 0x36) >> 1 | (scan[i] & 0x09) << 2;
    }
    return true;
}

std::int16_t* IDCT::allocateBlock() {
    return static_cast<std::int16_t*>(
        MemoryUtilities::allocateAlignedMemory(64 * sizeof(std::int16_t), 64));
}

void IDCT::deallocateBlock(std::int16_t* block) {
    MemoryUtilities::deallocateAlignedMemory(block);
}

void IDCT::transformCopy(std::int16_t* block, std::uint8_t* destination, int stride) {
    transform(block);
    drain(block, destination, stride, false);
}

void IDCT::transformAdd(int last, std::int16_t* block, std::uint8_t* destination, int stride) {
    if (isFlat(last, block)) {
        // The value is taken before the fill overwrites it.
        std::fill_n(block, 64, takeFlatValue(block));
    } else {
        transform(block);
    }
    drain(block, destination, stride, true);
}

// Null when memory is short, which the caller has to check.
IDCT* IDCTFactory::allocate() const {
    return new (std::nothrow) IntelIPPIDCT;
}

}  // namespace quarnel::codecs::mpeg2
