/*
 * Applies a SampleMatrix to rows of 8-bit samples with Highway, in 16-bit fixed point. The code
 * between the namespace macros is compiled once for each target instruction set, and the plain
 * functions at the end pick one of these builds at run time. Both loops are templates over the
 * vector type, so the same arithmetic handles the whole vectors and then the samples left over.
 * The chroma row must be converted before the luma rows that share it, because it writes the
 * offsets they add.
 */
#include "libs/yuv/StudioRows.h"

#undef HWY_TARGET_INCLUDE
// foreach_target.h includes this path again for each further target, so it has to follow the file
// when that moves.
#define HWY_TARGET_INCLUDE "libs/yuv/StudioRows.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace quarnel::yuv::HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;
using std::int16_t;
using std::int8_t;
using std::size_t;
using std::uint8_t;

// A row is converted in whole vectors, and what is left of it one sample at a time.
constexpr hn::ScalableTag<int16_t> kVector;
// With one lane, the tail is read and written without touching anything past the end of the row.
constexpr hn::CappedTag<int16_t, 1> kSingle;

// Samples carry 7 fractional bits and factors 13, so their Q15 product carries 5.
constexpr int kSampleBits = 7;
constexpr int kProductBits = 5;

template <class Words>
HWY_INLINE hn::Vec<Words> product(Words words, hn::Vec<Words> sample, int16_t factor) {
    // The multiplication drops 15 of the 20 fractional bits. A sample of 100 becomes 12800, and
    // times a factor of 8192 that gives 3200, which is 100 in 32nds. Even 255 shifted by 7 is
    // 32640 and still fits 16 bits.
    return hn::MulFixedPoint15(hn::ShiftLeft<kSampleBits>(sample), hn::Set(words, factor));
}

template <class Words>
HWY_INLINE hn::Vec<Words> rounded(Words words, hn::Vec<Words> product, int zero) {
    // This is `zero` in 32nds plus a half, so that the shift, which rounds down, rounds to the
    // nearest. For 128 it is 4112, and 3200 with a zero of 0 gives 3216 >> 5, again 100.
    const auto offset = static_cast<int16_t>((2 * zero + 1) << (kProductBits - 1));
    return hn::ShiftRight<kProductBits>(hn::Add(product, hn::Set(words, offset)));
}

// Starts at sample `x` and returns the first one not converted, which is where the call with
// single lanes takes over.
template <class Words>
HWY_INLINE size_t convertChroma(Words words, const SampleMatrix& matrix, const uint8_t* cb,
                                const uint8_t* cr, uint8_t* newCb, uint8_t* newCr,
                                int8_t* lumaOffsets, size_t x, size_t samples, bool isHalved) {
    const hn::Rebind<uint8_t, Words> bytes;
    const hn::Rebind<int8_t, Words> signedBytes;
    const auto load = [&](const uint8_t* from) HWY_ATTR {
        // Chroma is centred on 128, and the factors apply to its distance from there.
        return hn::Sub(hn::PromoteTo(words, hn::LoadU(bytes, from + x)), hn::Set(words, 128));
    };
    for (; x + hn::Lanes(words) <= samples; x += hn::Lanes(words)) {
        const auto u = load(cb);
        const auto v = load(cr);
        const auto mixed = [&](SampleMatrix::Mix mix, int zero) HWY_ATTR {
            // The two products are added before rounding, so that the result is rounded once at
            // this step.
            return rounded(words, hn::Add(product(words, u, mix.cb), product(words, v, mix.cr)),
                           zero);
        };
        // DemoteTo saturates, so colours that leave the range end at 0 or 255 instead of wrapping.
        hn::StoreU(hn::DemoteTo(bytes, mixed(matrix.toCb, 128)), bytes, newCb + x);
        hn::StoreU(hn::DemoteTo(bytes, mixed(matrix.toCr, 128)), bytes, newCr + x);

        const auto offset = mixed(matrix.toLuma, 0);
        if (isHalved) {
            // Puts the low byte into both halves of the word: -3 is FFFD and becomes FDFD, two
            // offsets of -3. Nothing saturates here, so the offset has to fit 8 bits.
            const auto twice =
                hn::Or(hn::And(offset, hn::Set(words, 0xFF)), hn::ShiftLeft<8>(offset));
            // Counted in words, `x` lands on byte 2x, the first of the two pixels that the sample
            // covers.
            hn::StoreU(twice, words, reinterpret_cast<int16_t*>(lumaOffsets) + x);
        } else {
            hn::StoreU(hn::DemoteTo(signedBytes, offset), signedBytes, lumaOffsets + x);
        }
    }
    return x;
}

template <class Words>
HWY_INLINE size_t convertLuma(Words words, const SampleMatrix& matrix, const uint8_t* luma,
                              const int8_t* offsets, uint8_t* newLuma, size_t x, size_t pixels) {
    const hn::Rebind<uint8_t, Words> bytes;
    const hn::Rebind<int8_t, Words> signedBytes;
    for (; x + hn::Lanes(words) <= pixels; x += hn::Lanes(words)) {
        const auto old = hn::PromoteTo(words, hn::LoadU(bytes, luma + x));
        // With a gain of 7035 and a black of 16, full-range 0 becomes 16 and 255 becomes 235.
        const auto scaled = rounded(words, product(words, old, matrix.lumaGain), matrix.black);
        const auto offset = hn::PromoteTo(words, hn::LoadU(signedBytes, offsets + x));
        // The sum is formed in 16 bits and clamped only here, so a negative offset can pull luma
        // down without wrapping.
        hn::StoreU(hn::DemoteTo(bytes, hn::Add(scaled, offset)), bytes, newLuma + x);
    }
    return x;
}

}  // namespace

void convertChromaRow(const SampleMatrix& matrix, const uint8_t* cb, const uint8_t* cr,
                      uint8_t* newCb, uint8_t* newCr, int8_t* lumaOffsets, size_t samples,
                      bool isHalved) {
    const size_t done =
        convertChroma(kVector, matrix, cb, cr, newCb, newCr, lumaOffsets, 0, samples, isHalved);
    convertChroma(kSingle, matrix, cb, cr, newCb, newCr, lumaOffsets, done, samples, isHalved);
}

void convertLumaRow(const SampleMatrix& matrix, const uint8_t* luma, const int8_t* offsets,
                    uint8_t* newLuma, size_t pixels) {
    // The vector pass stops when less than a vector is left; a row narrower than one goes to the
    // single lanes entirely.
    const size_t done = convertLuma(kVector, matrix, luma, offsets, newLuma, 0, pixels);
    convertLuma(kSingle, matrix, luma, offsets, newLuma, done, pixels);
}

}  // namespace quarnel::yuv::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace quarnel::yuv {

// Builds the table of compiled targets that HWY_DYNAMIC_DISPATCH chooses from. HWY_ONCE keeps this
// part from being compiled again with each target.
HWY_EXPORT(convertChromaRow);
HWY_EXPORT(convertLumaRow);

void convertChromaRow(const SampleMatrix& matrix, const std::uint8_t* cb, const std::uint8_t* cr,
                      std::uint8_t* newCb, std::uint8_t* newCr, std::int8_t* lumaOffsets,
                      std::size_t samples, bool isHalved) {
    HWY_DYNAMIC_DISPATCH(convertChromaRow)
    (matrix, cb, cr, newCb, newCr, lumaOffsets, samples, isHalved);
}

void convertLumaRow(const SampleMatrix& matrix, const std::uint8_t* luma,
                    const std::int8_t* offsets, std::uint8_t* newLuma, std::size_t pixels) {
    HWY_DYNAMIC_DISPATCH(convertLumaRow)(matrix, luma, offsets, newLuma, pixels);
}

}  // namespace quarnel::yuv
#endif
