#include "libs/imagecore/warp/InteriorRun.h"

#include <algorithm>
#include <cstring>
#include <type_traits>

// clang-format off
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "libs/imagecore/warp/InteriorRun.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>
// clang-format on

HWY_BEFORE_NAMESPACE();
namespace imagecore::detail::HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;

constexpr std::size_t kMaxLanes = 16;
constexpr int kPrefetchDistance = 128;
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

HWY_INLINE Floats mix(Floats from, Floats to, Floats share) {
    return hn::MulAdd(hn::Sub(to, from), share, from);
}

/// Source positions less `anchor`. Counting from a pixel nearby keeps single precision exact to
/// about a millionth of a pixel, however large the images are.
HWY_INLINE Floats offsetsFrom(int anchor, const Linear& position, const Linear& w, int x,
                              Floats reciprocalW) {
    const Floats numerator =
        hn::MulAdd(hn::Iota(FloatTag(), 0), splat(position.slope - anchor * w.slope),
                   splat(position(x) - anchor * w(x)));
    return hn::Mul(numerator, reciprocalW);
}

HWY_INLINE bool allWithin(Floats values, double low, double high) {
    return hn::AllTrue(FloatTag(),
                       hn::And(hn::Ge(values, splat(low)), hn::Lt(values, splat(high))));
}

/// The words that begin at the lanes' pixels.
template <int kPixelBytes>
HWY_INLINE Words gather(const WordSource& source, int shift, Words offsets) {
    const char* data = static_cast<const char*>(source.data) + shift;
    if constexpr (kPixelBytes == 1) {
        // Mostly, neighbours come from neighbours, and two loads are quicker.
        const int first = hn::GetLane(offsets);
        if (hn::AllTrue(WordTag(),
                        hn::Eq(hn::Sub(offsets, splatWord(first)), hn::Iota(WordTag(), 0)))) {
            const hn::Rebind<std::uint8_t, WordTag> bytes;
            const auto* pixels = reinterpret_cast<const std::uint8_t*>(data + first);
            const Words left = hn::PromoteTo(WordTag(), hn::LoadU(bytes, pixels));
            const Words right = hn::PromoteTo(WordTag(), hn::LoadU(bytes, pixels + 1));
            return hn::Or(left, hn::ShiftLeft<8>(right));
        }
    }
    return hn::GatherOffset(WordTag(), reinterpret_cast<const std::int32_t*>(data), offsets);
}

template <typename Sample>
HWY_INLINE Floats channelOf(Words pixels, int channel) {
    if constexpr (std::is_same_v<Sample, float>) {
        return hn::BitCast(FloatTag(), pixels);
    } else {
        constexpr int kBits = 8 * sizeof(Sample);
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
        const Words rounded = hn::ConvertTo(WordTag(), hn::Add(values, splat(0.5)));
        const int shift = 8 * static_cast<int>(sizeof(Sample)) * channel;
        return hn::BitCast(WordTag(), hn::ShiftLeftSame(hn::BitCast(bits, rounded), shift));
    }
}

template <typename Sample, int kChannels>
HWY_INLINE Words bilinear(const WordSource& source, Words offsets, Floats across, Floats down) {
    constexpr int kPixelBytes = sizeof(Sample) * kChannels;
    const auto rightOf = [&](Words left, int rowShift) HWY_ATTR {
        if constexpr (kPixelBytes <= 2) {  // The word that was read holds both pixels.
            return hn::ShiftRightSame(left, 8 * kPixelBytes);
        } else {
            return gather<kPixelBytes>(source, rowShift + kPixelBytes, offsets);
        }
    };
    const Words topLeft = gather<kPixelBytes>(source, 0, offsets);
    const Words topRight = rightOf(topLeft, 0);
    const Words bottomLeft = gather<kPixelBytes>(source, source.stride, offsets);
    const Words bottomRight = rightOf(bottomLeft, source.stride);

    Words pixels = hn::Zero(WordTag());
    for (int c = 0; c < kChannels; ++c) {
        const Floats top =
            mix(channelOf<Sample>(topLeft, c), channelOf<Sample>(topRight, c), across);
        const Floats bottom =
            mix(channelOf<Sample>(bottomLeft, c), channelOf<Sample>(bottomRight, c), across);
        pixels = hn::Or(pixels, toChannel<Sample>(mix(top, bottom, down), c));
    }
    return pixels;
}

template <int kPixelBytes>
HWY_INLINE void store(std::uint8_t* destination, Words pixels) {
    if constexpr (kPixelBytes == 1) {
        const hn::Rebind<std::uint8_t, WordTag> bytes;
        hn::StoreU(hn::DemoteTo(bytes, hn::And(pixels, splatWord(0xFF))), bytes, destination);
    } else {
        HWY_ALIGN std::int32_t words[kMaxLanes];
        hn::Store(pixels, WordTag(), words);
        // Whole words are the faster copy; each overwrites the surplus of the one before.
        const std::size_t last = hn::Lanes(WordTag()) - 1;
        for (std::size_t i = 0; i < last; ++i) {
            std::memcpy(destination + i * kPixelBytes, &words[i], sizeof words[i]);
        }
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
    if (!(u >= 0 && u < source.width && v >= 0 && v < source.height - 2)) return;
    const char* pixel = static_cast<const char*>(source.data) +
                        static_cast<int>(v) * source.stride + static_cast<int>(u) * kPixelBytes;
    for (int row = 0; row < 3; ++row) __builtin_prefetch(pixel + row * source.stride);
}

template <typename Sample, int kChannels>
int run(void* row, int x, int end, const RowMapping mapping, const WordSource source) {
    constexpr int kPixelBytes = sizeof(Sample) * kChannels;
    constexpr int kPixelsInWord = (4 + kPixelBytes - 1) / kPixelBytes;
    const int lanes = static_cast<int>(hn::Lanes(FloatTag()));
    const int columnLimit = source.width - kPixelsInWord;
    const int rowLimit = source.height - 1;
    const double half = source.nearest ? 0.5 : 0;
    const Floats rounding = splat(half);

    for (; end - x >= lanes; x += lanes) {
        const double w = mapping.w(x);
        const double firstU = mapping.u(x) / w;
        const double firstV = mapping.v(x) / w;
        if (!(firstU >= 0 && firstU < columnLimit && firstV >= 0 && firstV < rowLimit)) break;
        prefetch<kPixelBytes>(source, mapping, x + std::min(kPrefetchDistance, end - x));
        const int anchorU = static_cast<int>(firstU);
        const int anchorV = static_cast<int>(firstV);

        const Floats ws = hn::MulAdd(hn::Iota(FloatTag(), 0), splat(mapping.w.slope), splat(w));
        const Floats reciprocal = hn::Div(splat(1), ws);
        const Floats u =
            hn::Add(offsetsFrom(anchorU, mapping.u, mapping.w, x, reciprocal), rounding);
        const Floats v =
            hn::Add(offsetsFrom(anchorV, mapping.v, mapping.w, x, reciprocal), rounding);
        // A position before the first pixel's centre is outside, even if it rounds to that pixel.
        if (!allWithin(u, half - anchorU, columnLimit - anchorU) ||
            !allWithin(v, half - anchorV, rowLimit - anchorV)) {
            break;
        }

        const Floats left = hn::Floor(u);
        const Floats top = hn::Floor(v);
        const Words columns = hn::Add(hn::ConvertTo(WordTag(), left), splatWord(anchorU));
        const Words rows = hn::Add(hn::ConvertTo(WordTag(), top), splatWord(anchorV));
        const Words offsets = hn::Add(hn::Mul(rows, splatWord(source.stride)),
                                      hn::Mul(columns, splatWord(kPixelBytes)));
        store<kPixelBytes>(
            static_cast<std::uint8_t*>(row) + std::ptrdiff_t{x} * kPixelBytes,
            source.nearest
                ? gather<kPixelBytes>(source, 0, offsets)
                : bilinear<Sample, kChannels>(source, offsets, hn::Sub(u, left), hn::Sub(v, top)));
    }
    return x;
}

}  // namespace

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

HWY_EXPORT(runForLayout);

int warpInteriorRun(void* row, int begin, int end, const RowMapping& mapping,
                    const WordSource& source) {
    return HWY_DYNAMIC_DISPATCH(runForLayout)(row, begin, end, mapping, source);
}

}  // namespace imagecore::detail
#endif
