/*
 * Loads quantizer weights from headers and keeps them in the order in which the inverse DCT wants
 * its coefficients. The constructor hands both scans to the IDCT for preparation, and `load` then
 * places weights through the prepared zigzag scan. Both read methods only fill `_loaded` and mark
 * what arrived; `commit` copies the marked matrices to `_current`.
 */
#include "core/src/codecs/mpeg2/video/slices/QuantizerMatrices.h"

#include <algorithm>

#include "core/src/codecs/mpeg2/video/kernels/IDCT.h"

namespace quarnel::codecs::mpeg2 {
namespace {

// Entry i is the raster index, 8 * row + column, of the coefficient coded at place i: entry 2 is
// 8, the start of row 1.
constexpr std::array<std::uint8_t, 64> kZigzagScan = {
    0,  1,  8,  16, 9,  2,  3,  10, 17, 24, 32, 25, 18, 11, 4,  5,  12, 19, 26, 33, 40, 48,
    41, 34, 27, 20, 13, 6,  7,  14, 21, 28, 35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23,
    30, 37, 44, 51, 58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63};

constexpr std::array<std::uint8_t, 64> kAlternateScan = {
    0,  8,  16, 24, 1,  9,  2,  10, 17, 25, 32, 40, 48, 56, 57, 49, 41, 33, 26, 18, 3,  11,
    4,  12, 19, 27, 34, 42, 50, 58, 35, 43, 51, 59, 20, 28, 5,  13, 6,  14, 21, 29, 36, 44,
    52, 60, 37, 45, 53, 61, 22, 30, 7,  15, 23, 31, 38, 46, 54, 62, 39, 47, 55, 63};

constexpr std::uint8_t kDefaultIntraWeights[64] = {8,  16, 19, 22, 26, 27, 29, 34,  //
                                                   16, 16, 22, 24, 27, 29, 34, 37,  //
                                                   19, 22, 26, 27, 29, 34, 34, 38,  //
                                                   22, 22, 26, 27, 29, 34, 37, 40,  //
                                                   22, 26, 27, 29, 32, 35, 40, 48,  //
                                                   26, 27, 29, 32, 35, 40, 48, 58,  //
                                                   26, 27, 29, 34, 38, 46, 56, 69,  //
                                                   27, 29, 35, 38, 46, 56, 69, 83};
constexpr std::uint8_t kDefaultNonIntraWeight = 16;

}  // namespace

QuantizerMatrices::QuantizerMatrices(IDCT& idct)
    : _zigzag(kZigzagScan), _alternate(kAlternateScan) {
    idct.prepareScanTables(_zigzag.data(), _alternate.data());
}

template <class NextWeight>
void QuantizerMatrices::load(int kind, NextWeight next) {
    // Weights are coded in zigzag order, whichever scan the coefficients of a picture use.
    for (int i = 0; i < 64; ++i) _loaded[kind][_zigzag[i]] = next(i);
    _isLoaded[kind] = true;
}

void QuantizerMatrices::readFromSequenceHeader(bytes::BitReader& bits) {
    discard();
    const bool hasIntra = bits.flag();
    // The default table is in raster order, so it is indexed with the constant scan, not with the
    // prepared `_zigzag`. A matrix that is not sent returns to its default.
    load(Intra,
         [&](int i) { return hasIntra ? bits.read(8) : kDefaultIntraWeights[kZigzagScan[i]]; });
    const bool hasNonIntra = bits.flag();
    load(NonIntra, [&](int) { return hasNonIntra ? bits.read(8) : kDefaultNonIntraWeight; });
}

void QuantizerMatrices::readFromExtension(bytes::BitReader& bits) {
    // The order of `Kind` is the order of the flags in the stream.
    for (int kind = 0; kind < KindCount; ++kind) {
        if (bits.flag()) load(kind, [&](int) { return bits.read(8); });
    }
}

void QuantizerMatrices::commit() {
    // Must run upwards: if `Intra` and `ChromaIntra` are both loaded, `Intra` is first copied to
    // both places and `ChromaIntra` then replaces the second.
    for (int kind = 0; kind < KindCount; ++kind) {
        if (!_isLoaded[kind]) continue;
        std::ranges::copy(_loaded[kind], _current[kind]);
        // A luma matrix serves chroma too, until one of its own follows.
        if (kind < ChromaIntra) std::ranges::copy(_loaded[kind], _current[kind + ChromaIntra]);
    }
    discard();
}

}  // namespace quarnel::codecs::mpeg2
