/*
 * Converts rows of packed pixels to Y, U, V or grey and back, a block of pixels at a time on
 * Highway vectors. Highway includes the source again for each target, so everything inside
 * HWY_NAMESPACE exists once per instruction set, and the part compiled once at the end picks a
 * version at run time. A row function hands its pointers to a block kernel, and the kernel loads
 * bytes into even and odd 16-bit samples, does fixed-point arithmetic on them and packs them
 * again. Kernels always touch whole blocks, so the end of a row goes through a padded copy.
 */
#include "core/src/image/color/YuvRows.h"

#include <algorithm>
#include <cstring>
#include <type_traits>

#undef HWY_TARGET_INCLUDE
// foreach_target.h includes this path again for the further targets, so it must follow the file
// when that moves.
#define HWY_TARGET_INCLUDE "core/src/image/color/YuvRows.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace quarnel::yuv::HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;
using std::size_t;
using std::uint8_t;

// The arithmetic runs on 16-bit lanes. A block holds two pixels for each lane, split into its even
// and its odd pixels: that costs no shuffles, and lines both up with the chroma they share.
constexpr hn::ScalableTag<std::int16_t> kWords;
// One byte for each 16-bit lane, which is half a block: the chroma of pixels that share it in
// pairs.
constexpr hn::Rebind<uint8_t, decltype(kWords)> kHalfBytes;
using Words = hn::Vec<decltype(kWords)>;
// Known at compile time, because PaddedTail sizes its array by it. Vectors of 128 bits have 8
// lanes and so take 16 pixels; the scalar target has one lane and takes 2.
constexpr size_t kBlock = 2 * hn::MaxLanes(kWords);

struct Samples {
    Words even, odd;
};

/// The first three bytes of a block's pixels.
struct Colors {
    Samples first, second, third;
};

#if HWY_TARGET == HWY_SCALAR

// `Step` is the distance between neighbouring pixels: 1 in a plane, the pixel size in packed rows.
template <size_t Step>
HWY_INLINE Samples loadEvery(const uint8_t* from) {
    return {hn::Set(kWords, from[0]), hn::Set(kWords, from[Step])};
}

template <size_t Step>
HWY_INLINE void storeEvery(const Samples& samples, uint8_t* to) {
    to[0] = static_cast<uint8_t>(hn::GetLane(samples.even));
    to[Step] = static_cast<uint8_t>(hn::GetLane(samples.odd));
}

HWY_INLINE Samples loadSamples(const uint8_t* from) {
    return loadEvery<1>(from);
}

HWY_INLINE void storeSamples(const Samples& samples, uint8_t* to) {
    storeEvery<1>(samples, to);
}

template <size_t Bytes>
HWY_INLINE Colors loadColors(const uint8_t* from) {
    return {loadEvery<Bytes>(from), loadEvery<Bytes>(from + 1), loadEvery<Bytes>(from + 2)};
}

template <size_t Bytes>
HWY_INLINE void storeColors(const Colors& colors, uint8_t* to) {
    // Has to come before the colours: a fourth byte is not written again and keeps its 255, while
    // with three bytes everything is overwritten.
    std::memset(to, 255, kBlock * Bytes);
    storeEvery<Bytes>(colors.first, to);
    storeEvery<Bytes>(colors.second, to + 1);
    storeEvery<Bytes>(colors.third, to + 2);
}

// Adding half of 2^16 before the shift rounds to nearest. A weight of 32768 on a byte of 5, with
// the others zero, gives 163840 + 32768 = 196608, and the shift makes that 3.
HWY_INLINE Words weigh(Words first, Words second, Words third, const std::int32_t weights[3]) {
    const int sum = hn::GetLane(first) * weights[0] + hn::GetLane(second) * weights[1] +
                    hn::GetLane(third) * weights[2];
    return hn::Set(kWords, std::clamp((sum + (1 << 15)) >> 16, 0, 255));
}

#else

constexpr hn::Repartition<uint8_t, decltype(kWords)> kBytes;
using ByteVector = hn::Vec<decltype(kBytes)>;

// On a little-endian processor the even byte is the low half of a 16-bit lane and the odd byte the
// high half. The lanes are unsigned for the shift, since a signed one would turn an odd byte of
// 200 into -56.
HWY_INLINE Samples split(ByteVector bytes) {
    const auto pairs = hn::BitCast(hn::RebindToUnsigned<decltype(kWords)>(), bytes);
    return {hn::And(hn::BitCast(kWords, pairs), hn::Set(kWords, 0xFF)),
            hn::BitCast(kWords, hn::ShiftRight<8>(pairs))};
}

// Samples must lie in 0 to 255. Higher bits of an even sample would run into the odd byte beside
// it.
HWY_INLINE ByteVector join(const Samples& samples) {
    return hn::BitCast(kBytes, hn::Or(samples.even, hn::ShiftLeft<8>(samples.odd)));
}

HWY_INLINE Samples loadSamples(const uint8_t* from) {
    return split(hn::LoadU(kBytes, from));
}

HWY_INLINE void storeSamples(const Samples& samples, uint8_t* to) {
    hn::StoreU(join(samples), kBytes, to);
}

template <size_t Bytes>
HWY_INLINE Colors loadColors(const uint8_t* from) {
    ByteVector first, second, third;
    if constexpr (Bytes == 3) {
        hn::LoadInterleaved3(kBytes, from, first, second, third);
    } else {
        // The interleaved load needs a place for the fourth byte, which plays no part in the
        // conversions.
        ByteVector fourth;
        hn::LoadInterleaved4(kBytes, from, first, second, third, fourth);
    }
    return {split(first), split(second), split(third)};
}

template <size_t Bytes>
HWY_INLINE void storeColors(const Colors& colors, uint8_t* to) {
    if constexpr (Bytes == 3) {
        hn::StoreInterleaved3(join(colors.first), join(colors.second), join(colors.third), kBytes,
                              to);
    } else {
        hn::StoreInterleaved4(join(colors.first), join(colors.second), join(colors.third),
                              hn::Set(kBytes, 255), kBytes, to);
    }
}

// A byte times a weight in units of 2^-16 does not fit 16 bits, so the sums use 32-bit lanes. Each
// of these covers two words, and `halfOf` selects the one that a pass works on.
HWY_INLINE Words weigh(Words first, Words second, Words third, const std::int32_t weights[3]) {
    constexpr hn::RepartitionToWide<decltype(kWords)> kSums;
    const auto sum = [&](auto halfOf) {
        const auto total = halfOf(hn::BitCast(kSums, first)) * hn::Set(kSums, weights[0]) +
                           halfOf(hn::BitCast(kSums, second)) * hn::Set(kSums, weights[1]) +
                           halfOf(hn::BitCast(kSums, third)) * hn::Set(kSums, weights[2]);
        return hn::Clamp(hn::ShiftRight<16>(total + hn::Set(kSums, 1 << 15)), hn::Zero(kSums),
                         hn::Set(kSums, 255));
    };
    const auto lower = sum([&](auto pair) { return hn::And(pair, hn::Set(kSums, 0xFFFF)); });
    // The words are never negative, so the signed shift brings in zeros, just as the mask does for
    // the lower half.
    const auto upper = sum([](auto pair) { return hn::ShiftRight<16>(pair); });
    // Both halves are clamped to a byte by now, so they fit side by side and return to the lanes
    // they came from.
    return hn::BitCast(kWords, hn::Or(lower, hn::ShiftLeft<16>(upper)));
}

#endif

// Inputs carry 7 fractional bits and coefficients 13, so their Q15 product carries 5.
constexpr int kInputBits = 7;
// 7 + 13 - 15. For a Y of 235, the input is 219 * 128 = 28032 and the factor 1.164 is 9535; their
// product is 8157. With 16 added for rounding, 8173 >> 5 is 255.
constexpr int kProductBits = 5;

// The cast cuts towards zero, so half a unit is added away from zero first. With 13 fractional
// bits, factors must stay within -4 and 4; 2.018 becomes 16531.
HWY_INLINE Words coefficient(double value) {
    return hn::Set(kWords, static_cast<std::int16_t>(value * 8192 + (value < 0 ? -0.5 : 0.5)));
}

HWY_INLINE Words times(Words input, Words factor) {
    return hn::MulFixedPoint15(input, factor);
}

// `sample - zero` must lie in -256 to 255 to survive the shift in 16 bits. The largest input here
// is 255 * 128 = 32640.
HWY_INLINE Words toInput(Words sample, std::int16_t zero = 0) {
    return hn::ShiftLeft<kInputBits>(sample - hn::Set(kWords, zero));
}

/// `level` on the products' scale, with the half that makes the final shift round.
HWY_INLINE Words offset(int level) {
    // Equals level * 32 + 16: 16 for level 0 and 4112 for level 128.
    return hn::Set(kWords, static_cast<std::int16_t>((2 * level + 1) << (kProductBits - 1)));
}

// Luma and chroma together can pass either end of a byte, but at 5 fractional bits their sum stays
// well within 16 bits, so clamping after the shift is early enough.
HWY_INLINE Words saturate(Words product) {
    return hn::Clamp(hn::ShiftRight<kProductBits>(product), hn::Zero(kWords), hn::Set(kWords, 255));
}

/// What chroma adds to luma.
struct Tint {
    Words red, green, blue;
};

// Includes the rounding half, so storeTinted adds luma and nothing else. Keeping chroma apart from
// luma lets two pixels use one result.
HWY_INLINE Tint tint(Words u, Words v) {
    const Words cb = toInput(u, 128);
    const Words cr = toInput(v, 128);
    return {times(cr, coefficient(1.596)) + offset(0),
            times(cb, coefficient(-0.391)) + times(cr, coefficient(-0.813)) + offset(0),
            times(cb, coefficient(2.018)) + offset(0)};
}

// Even and odd pixels take separate tints. Where they share chroma, the caller passes the same one
// twice.
template <size_t Bytes, bool BlueFirst>
HWY_INLINE void storeTinted(const Samples& y, const Tint& even, const Tint& odd, uint8_t* pixels) {
    const Words evenLuma = times(toInput(y.even, 16), coefficient(1.164));
    const Words oddLuma = times(toInput(y.odd, 16), coefficient(1.164));
    const Samples red{saturate(evenLuma + even.red), saturate(oddLuma + odd.red)};
    const Samples green{saturate(evenLuma + even.green), saturate(oddLuma + odd.green)};
    const Samples blue{saturate(evenLuma + even.blue), saturate(oddLuma + odd.blue)};
    storeColors<Bytes>(BlueFirst ? Colors{blue, green, red} : Colors{red, green, blue}, pixels);
}

/// One row of the RGB to YUV matrix. Its results never leave the range of a byte.
struct Mix {
    double red, green, blue;
    int zero;
};
// The weights add up to 0.859, which maps white to 235 and black to 16. In fixed point, white
// gives 2097 + 4113 + 800 + 528 = 7538, and 7538 >> 5 is 235.
constexpr Mix kLuma{0.257, 0.504, 0.098, 16};
// The chroma weights add up to zero, so greys land on 128. The largest weight, 0.439, moves a
// result by 112 at most, which keeps it in 16 to 240.
constexpr Mix kCb{-0.148, -0.291, 0.439, 128};
constexpr Mix kCr{0.439, -0.368, -0.071, 128};

// Needs no clamp, as the three matrix rows keep the result within a byte. New weights would have
// to keep to that, because join relies on it. `BlueFirst` exchanges the outer two inputs and
// leaves the matrix alone.
template <bool BlueFirst>
HWY_INLINE Words mixInputs(const Mix& mix, Words first, Words second, Words third) {
    return hn::ShiftRight<kProductBits>(times(BlueFirst ? third : first, coefficient(mix.red)) +
                                        times(second, coefficient(mix.green)) +
                                        times(BlueFirst ? first : third, coefficient(mix.blue)) +
                                        offset(mix.zero));
}

template <bool BlueFirst>
HWY_INLINE Samples mixColors(const Mix& mix, const Colors& colors) {
    const auto& [first, second, third] = colors;
    return {
        mixInputs<BlueFirst>(mix, toInput(first.even), toInput(second.even), toInput(third.even)),
        mixInputs<BlueFirst>(mix, toInput(first.odd), toInput(second.odd), toInput(third.odd))};
}

// The sum of four samples is already four times their mean, so two bits less of shift give an
// input that keeps the mean's fraction. Samples 1, 2, 2 and 2 add up to 7, and 7 << 5 = 224 is
// 1.75 * 128.
HWY_INLINE Words meanInput(const Samples& upper, const Samples& lower) {
    return hn::ShiftLeft<kInputBits - 2>(upper.even + upper.odd + lower.even + lower.odd);
}

/// A row that a kernel reads or writes, with `PairBytes` bytes for every two pixels.
template <typename Byte, size_t PairBytes>
struct Row {
    // Counting by pairs allows for half a byte per pixel. With one byte for a pair the division
    // rounds down, so the number of pixels must be even there; the other rows have even
    // `PairBytes` and come out exact.
    static constexpr size_t bytes(size_t pixels) { return pixels * PairBytes / 2; }
    Byte* first;
};
template <size_t PairBytes>
using Input = Row<const uint8_t, PairBytes>;
template <size_t PairBytes>
using Output = Row<uint8_t, PairBytes>;

/// Stands in for the end of a row that does not fill a block.
template <typename Byte, size_t PairBytes>
class PaddedTail {
public:
    // Only input rows are copied in. `pixels` is what remains after `start` and must be less than
    // a block or equal to it.
    PaddedTail(Row<Byte, PairBytes> row, size_t start, size_t pixels)
        : _tail(row.first + row.bytes(start)), _length(row.bytes(pixels)) {
        if constexpr (std::is_const_v<Byte>) std::memcpy(_block, _tail, _length);
    }
    // Output reaches the row here, after the kernel has filled the whole block, and only as many
    // bytes as the row still has.
    ~PaddedTail() {
        if constexpr (!std::is_const_v<Byte>) std::memcpy(_tail, _block, _length);
    }
    Byte* block() { return _block; }

private:
    Byte* _tail;
    size_t _length;
    // Zeroed, so that a kernel reads defined values beyond the end of the row.
    uint8_t _block[Row<Byte, PairBytes>::bytes(kBlock)] = {};
};

// `Kernel` receives one pointer for each row, in the order of `rows`. Being a template argument,
// it can be inlined into the loop.
template <auto Kernel, typename... Rows>
HWY_INLINE void forEachBlock(size_t width, Rows... rows) {
    size_t x = 0;
    for (; x + kBlock <= width; x += kBlock) Kernel((rows.first + rows.bytes(x))...);
    // The tails are temporaries that live until the end of this full expression, so their
    // destructors copy output back after the kernel has returned. Naming only the block pointers
    // beforehand would leave them dangling.
    if (x < width) Kernel(PaddedTail(rows, x, width - x).block()...);
}

/// The row conversions for one pixel layout.
template <size_t Bytes, bool BlueFirst>
struct Converter {
    static HWY_INLINE void colorBlock(uint8_t* pixels, const uint8_t* y, const uint8_t* u,
                                      const uint8_t* v) {
        const Samples cb = loadSamples(u);
        const Samples cr = loadSamples(v);
        storeTinted<Bytes, BlueFirst>(loadSamples(y), tint(cb.even, cr.even), tint(cb.odd, cr.odd),
                                      pixels);
    }

    // Lane i of the shared chroma belongs to pixels 2i and 2i + 1, which are lane i of the even
    // and of the odd luma. That is why widening the bytes is enough and nothing has to be
    // duplicated.
    static HWY_INLINE void sharedColorBlock(uint8_t* pixels, const uint8_t* y, const uint8_t* u,
                                            const uint8_t* v) {
        const Tint shared = tint(hn::PromoteTo(kWords, hn::LoadU(kHalfBytes, u)),
                                 hn::PromoteTo(kWords, hn::LoadU(kHalfBytes, v)));
        storeTinted<Bytes, BlueFirst>(loadSamples(y), shared, shared, pixels);
    }

    static HWY_INLINE void lumaBlock(uint8_t* y, const uint8_t* pixels) {
        storeSamples(mixColors<BlueFirst>(kLuma, loadColors<Bytes>(pixels)), y);
    }

    static HWY_INLINE void chromaBlock(uint8_t* u, uint8_t* v, const uint8_t* pixels) {
        const Colors colors = loadColors<Bytes>(pixels);
        storeSamples(mixColors<BlueFirst>(kCb, colors), u);
        storeSamples(mixColors<BlueFirst>(kCr, colors), v);
    }

    static HWY_INLINE void halfChromaBlock(uint8_t* u, uint8_t* v, const uint8_t* upperPixels,
                                           const uint8_t* lowerPixels) {
        const Colors upper = loadColors<Bytes>(upperPixels);
        const Colors lower = loadColors<Bytes>(lowerPixels);
        const Words first = meanInput(upper.first, lower.first);
        const Words second = meanInput(upper.second, lower.second);
        const Words third = meanInput(upper.third, lower.third);
        // One result stands for two columns, so a block yields half a block of chroma bytes.
        hn::StoreU(hn::DemoteTo(kHalfBytes, mixInputs<BlueFirst>(kCb, first, second, third)),
                   kHalfBytes, u);
        hn::StoreU(hn::DemoteTo(kHalfBytes, mixInputs<BlueFirst>(kCr, first, second, third)),
                   kHalfBytes, v);
    }

    static void color(uint8_t* pixels, const uint8_t* y, const uint8_t* u, const uint8_t* v,
                      bool halfChroma, size_t width) {
        if (halfChroma) {
            forEachBlock<sharedColorBlock>(width, Output<2 * Bytes>{pixels}, Input<2>{y},
                                           Input<1>{u}, Input<1>{v});
        } else {
            forEachBlock<colorBlock>(width, Output<2 * Bytes>{pixels}, Input<2>{y}, Input<2>{u},
                                     Input<2>{v});
        }
    }

    static void luma(uint8_t* y, const uint8_t* pixels, size_t width) {
        forEachBlock<lumaBlock>(width, Output<2>{y}, Input<2 * Bytes>{pixels});
    }

    static void chroma(uint8_t* u, uint8_t* v, const uint8_t* pixels, size_t width) {
        forEachBlock<chromaBlock>(width, Output<2>{u}, Output<2>{v}, Input<2 * Bytes>{pixels});
    }

    static void halfChroma(uint8_t* u, uint8_t* v, const uint8_t* upper, const uint8_t* lower,
                           size_t width) {
        forEachBlock<halfChromaBlock>(width, Output<1>{u}, Output<1>{v}, Input<2 * Bytes>{upper},
                                      Input<2 * Bytes>{lower});
    }

    static HWY_INLINE void greyBlock(uint8_t* grey, const uint8_t* pixels,
                                     const std::int32_t weights[3]) {
        const auto [first, second, third] = loadColors<Bytes>(pixels);
        storeSamples({weigh(first.even, second.even, third.even, weights),
                      weigh(first.odd, second.odd, third.odd, weights)},
                     grey);
    }

    // Walks the row as forEachBlock does, but by itself, since the kernels there take row pointers
    // and no weights.
    static void grey(uint8_t* grey, const uint8_t* pixels, const std::int32_t weights[3],
                     size_t width) {
        size_t x = 0;
        for (; x + kBlock <= width; x += kBlock) greyBlock(grey + x, pixels + x * Bytes, weights);
        if (x == width) return;
        // As in forEachBlock, both tails must be temporaries of the same expression as the call.
        greyBlock(PaddedTail(Output<2>{grey}, x, width - x).block(),
                  PaddedTail(Input<2 * Bytes>{pixels}, x, width - x).block(), weights);
    }

    // The order must match the members of RowConverter. Several have different signatures, but the
    // compiler would not notice an exchange of two that agree.
    static constexpr RowConverter kTable{color, luma, chroma, halfChroma, grey};
};

}  // namespace

// Anything but 3 selects the layout with four bytes.
const RowConverter* selectConverter(unsigned int bytesPerPixel, bool blueFirst) {
    if (bytesPerPixel == 3) {
        return blueFirst ? &Converter<3, true>::kTable : &Converter<3, false>::kTable;
    }
    return blueFirst ? &Converter<4, true>::kTable : &Converter<4, false>::kTable;
}

}  // namespace quarnel::yuv::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace quarnel::yuv {

// Builds the table of this function's versions, one for each compiled target, from which the
// dispatch chooses by what the processor supports.
HWY_EXPORT(selectConverter);

// The reference leads to a static table, so callers may keep it.
const RowConverter& RowConverter::forPixels(unsigned int bytesPerPixel, bool blueFirst) {
    return *HWY_DYNAMIC_DISPATCH(selectConverter)(bytesPerPixel, blueFirst);
}

}  // namespace quarnel::yuv
#endif
