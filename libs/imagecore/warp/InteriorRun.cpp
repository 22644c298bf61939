/*
 * Fills the easy middle part of a destination row with vector code, for nearest and bilinear
 * sampling. Highway compiles the code once per instruction set, and `warpInteriorRun` picks a
 * version when the program runs. `runForLayout` then turns the sample size and channel count into
 * template arguments for `run`, which maps a vector of columns to source positions, reads the
 * pixels around them, mixes and stores. A vector is stored only if all its lanes lie inside the
 * source; at the first that fails, `run` returns its column and leaves the rest to the caller.
 */
#include "libs/imagecore/warp/InteriorRun.h"

#include <algorithm>
#include <cstring>
#include <type_traits>

// clang-format off
#undef HWY_TARGET_INCLUDE
// `foreach_target.h` includes this path again for each instruction set, so it has to name this
// very file.
#define HWY_TARGET_INCLUDE "libs/imagecore/warp/InteriorRun.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>
// clang-format on

HWY_BEFORE_NAMESPACE();
namespace imagecore::detail::HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;

// Sizes the buffer in `store`. It must also not exceed the columns in one block of `run`, which
// are 64 / 4 = 16 for the widest pixels; otherwise a block could be too short for a vector and the
// outer loop would never advance.
constexpr std::size_t kMaxLanes = 16;
// In destination columns, while `kCacheLine` is in bytes.
constexpr int kPrefetchDistance = 128;
constexpr int kCacheLine = 64;
using FloatTag = hn::CappedTag<float, kMaxLanes>;
using WordTag = hn::RebindToSigned<FloatTag>;
using Floats = hn::Vec<FloatTag>;
using Words = hn::Vec<WordTag>;

HWY_INLINE Floats splat(double value) {
    return hn::Set(FloatTag(), static_cast<float>(value));
}
HWY_INLINE Words splatWord(int value) {
    return hn::Set(WordTag(), value);
}

/// Of a whole number below 2^22 in size, which the sum holds in its lowest bits. `hn::ConvertTo`
/// would also saturate, which takes longer.
HWY_INLINE Words toInteger(Floats whole) {
    // From 2^23 to 2^24 floats are exactly 1 apart, so the bit patterns differ by as much as the
    // values do: -3 gives 12582909, whose pattern is 3 below that of 12582912.
    const Floats shift = splat(3 << 22);
    return hn::Sub(hn::BitCast(WordTag(), hn::Add(whole, shift)), hn::BitCast(WordTag(), shift));
}

HWY_INLINE Floats mix(Floats from, Floats to, Floats share) {
    return hn::MulAdd(hn::Sub(to, from), share, from);
}

/// Source positions less `anchor`, `steps` columns after x. Counting from a pixel nearby keeps
/// single precision exact to some millionths of a pixel, however large the images are.
HWY_INLINE Floats offsetsFrom(int anchor, const Linear& position, const Linear& w, int x,
                              Floats steps, Floats reciprocalW) {
    // Uses position / w - anchor = (position - anchor * w) / w. The subtraction is done in double
    // and only the small difference becomes a float: position 5000.25 with w = 1 and anchor 5000
    // leaves 0.25.
    const Floats numerator = hn::MulAdd(steps, splat(position.slope - anchor * w.slope),
                                        splat(position(x) - anchor * w(x)));
    return hn::Mul(numerator, reciprocalW);
}

// `low` is included and `high` is not. A lane that is not a number fails both comparisons, so it
// counts as outside.
HWY_INLINE bool allWithin(Floats values, double low, double high) {
    return hn::AllTrue(FloatTag(),
                       hn::And(hn::Ge(values, splat(low)), hn::Lt(values, splat(high))));
}

/// The words that begin at the four pixels around each lane's position.
struct Corners {
    Words topLeft;
    Words topRight;
    Words bottomLeft;
    Words bottomRight;
};

template <int kPixelBytes>
HWY_INLINE Corners cornersAt(const char* data, int stride, Words offsets) {
    if constexpr (kPixelBytes == 1) {
        // Mostly, neighbours come from neighbours, and plain loads are quicker.
        const int first = hn::GetLane(offsets);
        // True if the lanes want consecutive bytes, as when a row is copied without scaling; then
        // four loads replace the gathers.
        if (hn::AllTrue(WordTag(),
                        hn::Eq(hn::Sub(offsets, splatWord(first)), hn::Iota(WordTag(), 0)))) {
            const auto load = [&](int shift) HWY_ATTR {
                const hn::Rebind<std::uint8_t, WordTag> bytes;
                const char* pixels = data + first + shift;
                return hn::PromoteTo(
                    WordTag(), hn::LoadU(bytes, reinterpret_cast<const std::uint8_t*>(pixels)));
            };
            return {load(0), load(1), load(stride), load(stride + 1)};
        }
    }
    // Reads four bytes per lane, whatever the pixel size. The column limit in `run` keeps the
    // surplus bytes inside the row.
    const auto gather = [&](int shift) HWY_ATTR {
        return hn::GatherOffset(WordTag(), reinterpret_cast<const std::int32_t*>(data + shift),
                                offsets);
    };
    const Words topLeft = gather(0);
    const Words bottomLeft = gather(stride);
    if constexpr (kPixelBytes <= 2) {  // The words that were read hold both pixels.
        // With one-byte pixels, the word 0x44332211 holds the left pixel 0x11, and shifting by 8
        // brings the right one, 0x22, to the bottom. The bytes above are left in place, since
        // `channelOf` masks them off.
        return {topLeft, hn::ShiftRightSame(topLeft, 8 * kPixelBytes),  //
                bottomLeft, hn::ShiftRightSame(bottomLeft, 8 * kPixelBytes)};
    } else {
        return {topLeft, gather(kPixelBytes), bottomLeft, gather(stride + kPixelBytes)};
    }
}

template <typename Sample>
HWY_INLINE Floats channelOf(Words pixels, int channel) {
    if constexpr (std::is_same_v<Sample, float>) {
        return hn::BitCast(FloatTag(), pixels);
    } else {
        constexpr int kBits = 8 * sizeof(Sample);
        // The words are signed, so the shift may fill with ones, which the mask removes: 0xFF in
        // the top byte becomes -1 and then 255.
        const Words shifted = hn::ShiftRightSame(pixels, kBits * channel);
        return hn::ConvertTo(FloatTag(), hn::And(shifted, splatWord((1 << kBits) - 1)));
    }
}

template <typename Sample>
HWY_INLINE Words toChannel(Floats values, int channel) {
    if constexpr (std::is_same_v<Sample, float>) {
        return hn::BitCast(WordTag(), values);
    } else {
        const hn::RebindToUnsigned<WordTag> bits;
        // Rounds to nearest with halves going up. No clamping is needed, because a bilinear mix
        // stays between the samples it is made from.
        const Words rounded = toInteger(hn::Floor(hn::Add(values, splat(0.5))));
        const int shift = 8 * static_cast<int>(sizeof(Sample)) * channel;
        // Moves the sample to its place in the word: 201 in channel 1 of a byte format becomes 201
        // << 8 = 51456.
        return hn::BitCast(WordTag(), hn::ShiftLeftSame(hn::BitCast(bits, rounded), shift));
    }
}

template <typename Sample, int kChannels>
HWY_INLINE Words bilinear(const Corners& corners, Floats across, Floats down) {
    Words pixels = hn::Zero(WordTag());
    for (int c = 0; c < kChannels; ++c) {
        const Floats top = mix(channelOf<Sample>(corners.topLeft, c),
                               channelOf<Sample>(corners.topRight, c), across);
        const Floats bottom = mix(channelOf<Sample>(corners.bottomLeft, c),
                                  channelOf<Sample>(corners.bottomRight, c), across);
        // Each channel occupies its own bits, so `Or` assembles the pixel. A float fills the whole
        // word and is the only channel.
        pixels = hn::Or(pixels, toChannel<Sample>(mix(top, bottom, down), c));
    }
    return pixels;
}

template <int kPixelBytes>
HWY_INLINE void store(std::uint8_t* destination, Words pixels) {
    if constexpr (kPixelBytes == 1) {
        const hn::Rebind<std::uint8_t, WordTag> bytes;
        const hn::RebindToUnsigned<WordTag> words;
        // Keeps the low byte of each word. With nearest sampling the upper bytes may still hold
        // neighbouring pixels.
        hn::StoreU(hn::TruncateTo(bytes, hn::BitCast(words, pixels)), bytes, destination);
    } else {
        HWY_ALIGN std::int32_t words[kMaxLanes];
        hn::Store(pixels, WordTag(), words);
        // Whole words are the faster copy; each overwrites the surplus of the one before.
        const std::size_t last = hn::Lanes(WordTag()) - 1;
        for (std::size_t i = 0; i < last; ++i) {
            std::memcpy(destination + i * kPixelBytes, &words[i], sizeof words[i]);
        }
        // Exactly one pixel, so that nothing after this vector's columns is overwritten.
        std::memcpy(destination + last * kPixelBytes, &words[last], kPixelBytes);
    }
}

/// Asks for the source pixels that column `x` will need. A destination row crosses the source rows
/// at a slant, which the processor's own prefetching does not follow.
template <int kPixelBytes>
HWY_INLINE void prefetch(const WordSource& source, const RowMapping& mapping, int x) {
    const double reciprocal = 1 / mapping.w(x);
    const double u = mapping.u(x) * reciprocal;
    const double v = mapping.v(x) * reciprocal;
    // Leaves room for the three rows touched below: v < height - 2 makes v + 2 at most the last
    // row. Written as a negation so that a position that is not a number also returns, before it
    // is cast to int.
    if (!(u >= 0 && u < source.width && v >= 0 && v < source.height - 2)) return;
    const char* pixel = static_cast<const char*>(source.data) +
                        static_cast<int>(v) * source.stride + static_cast<int>(u) * kPixelBytes;
    for (int row = 0; row < 3; ++row) __builtin_prefetch(pixel + row * source.stride);
}

// `mapping` and `source` are copies, so the byte stores into `row` cannot be taken to change them.
template <typename Sample, int kChannels>
int run(void* row, int x, int end, const RowMapping mapping, const WordSource source) {
    constexpr int kPixelBytes = sizeof(Sample) * kChannels;
    // Pixels that a four-byte read touches, rounded up: 4, 2, 2 and 1 for pixels of 1, 2, 3 and 4
    // bytes.
    constexpr int kPixelsInWord = (4 + kPixelBytes - 1) / kPixelBytes;
    const int lanes = static_cast<int>(hn::Lanes(FloatTag()));
    // Keeps reads inside the row. With three-byte pixels the left column is at most width - 3; the
    // read of its right neighbour takes one byte more, from column width - 1 at the latest.
    const int columnLimit = source.width - kPixelsInWord;
    // The row below the position must exist too, for the bottom corners.
    const int rowLimit = source.height - 1;
    // Nearest sampling takes the floor of the position plus a half; bilinear sampling needs the
    // plain floor and the fraction.
    const double half = source.nearest ? 0.5 : 0;
    const Floats rounding = splat(half);

    while (end - x >= lanes) {
        const double firstU = mapping.u(x) / mapping.w(x);
        const double firstV = mapping.v(x) / mapping.w(x);
        // Has to come before the casts to int, which are undefined for values out of range. The
        // negation also stops at a position that is not a number.
        if (!(firstU >= 0 && firstU < columnLimit && firstV >= 0 && firstV < rowLimit)) break;
        prefetch<kPixelBytes>(source, mapping, x + std::min(kPrefetchDistance, end - x));
        const int anchorU = static_cast<int>(firstU);
        const int anchorV = static_cast<int>(firstV);
        const char* anchor =
            static_cast<const char*>(source.data) + anchorV * source.stride + anchorU * kPixelBytes;

        // One prefetch and one anchor serve about a cache line of source pixels.
        const int start = x;
        // Between 16 and 64 columns, depending on the pixel size. Columns too few for a vector at
        // the end of a block start the next one.
        const int stop = std::min(start + kCacheLine / kPixelBytes, end);
        // `steps` counts from `start`, not from `x`, because the positions are computed from the
        // mapping at `start`.
        for (Floats steps = hn::Iota(FloatTag(), 0); stop - x >= lanes; x += lanes) {
            const Floats ws = hn::MulAdd(steps, splat(mapping.w.slope), splat(mapping.w(start)));
            const Floats reciprocal = hn::Div(splat(1), ws);
            const Floats u = hn::Add(
                offsetsFrom(anchorU, mapping.u, mapping.w, start, steps, reciprocal), rounding);
            const Floats v = hn::Add(
                offsetsFrom(anchorV, mapping.v, mapping.w, start, steps, reciprocal), rounding);
            steps = hn::Add(steps, splat(lanes));
            // A position before the first pixel's centre is outside, even if it rounds to that
            // pixel.
            if (!allWithin(u, half - anchorU, columnLimit - anchorU) ||
                !allWithin(v, half - anchorV, rowLimit - anchorV)) {
                // Nothing of this vector has been stored, so the caller can go on from its first
                // column.
                return x;
            }

            const Floats left = hn::Floor(u);
            const Floats top = hn::Floor(v);
            // In bytes from `anchor`, and negative for pixels above or to the left of it. With
            // stride 640 and three-byte pixels, one row down and two columns right is 640 + 6 =
            // 646.
            const Words offsets = hn::Add(hn::Mul(toInteger(top), splatWord(source.stride)),
                                          hn::Mul(toInteger(left), splatWord(kPixelBytes)));
            const auto corners = [&]() HWY_ATTR {
                return cornersAt<kPixelBytes>(anchor, source.stride, offsets);
            };
            store<kPixelBytes>(static_cast<std::uint8_t*>(row) + std::ptrdiff_t{x} * kPixelBytes,
                               source.nearest ? corners().topLeft
                                              : bilinear<Sample, kChannels>(
                                                    corners(), hn::Sub(u, left), hn::Sub(v, top)));
        }
    }
    return x;
}

}  // namespace

// Relies on pixels of at most four bytes: floats then have one channel and 16-bit samples at most
// two, so other counts are not looked for.
int runForLayout(void* row, int begin, int end, const RowMapping& mapping,
                 const WordSource& source) {
    if (source.sampleBytes == 4) return run<float, 1>(row, begin, end, mapping, source);
    if (source.sampleBytes == 2) {
        return source.channels == 1 ? run<std::uint16_t, 1>(row, begin, end, mapping, source)
                                    : run<std::uint16_t, 2>(row, begin, end, mapping, source);
    }
    switch (source.channels) {
        case 1: return run<std::uint8_t, 1>(row, begin, end, mapping, source);
        case 2: return run<std::uint8_t, 2>(row, begin, end, mapping, source);
        case 3: return run<std::uint8_t, 3>(row, begin, end, mapping, source);
        default: return run<std::uint8_t, 4>(row, begin, end, mapping, source);
    }
}

}  // namespace imagecore::detail::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace imagecore::detail {

// Compiled in one pass only, after which the table can list the `runForLayout` of each instruction
// set.
HWY_EXPORT(runForLayout);

int warpInteriorRun(void* row, int begin, int end, const RowMapping& mapping,
                    const WordSource& source) {
    return HWY_DYNAMIC_DISPATCH(runForLayout)(row, begin, end, mapping, source);
}

}  // namespace imagecore::detail
#endif
