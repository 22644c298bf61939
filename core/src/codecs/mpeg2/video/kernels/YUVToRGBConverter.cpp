/*
 * Converts lines of Y, Cb and Cr samples to packed pixels. Table lookups spread each chroma line's
 * offsets over a line of pixels, and the vector code then adds these to luma, stretches the sum to
 * the full range and saturates it. Offsets and stretch belong together, since the tables are
 * already divided by the luma gain. The line kernel is compiled per processor target, and the
 * class around it just once.
 */
#include "core/src/codecs/mpeg2/video/kernels/YUVToRGBConverter.h"

#include <algorithm>
#include <cmath>
#include <new>

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "core/src/codecs/mpeg2/video/kernels/YUVToRGBConverter.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace quarnel::codecs::mpeg2::HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;
using Layout = YUVToRGBConverter::Layout;

/// 255 / 219, in 65536ths.
constexpr int kLumaGain = 76309;

/// (value * kLumaGain + 32768) >> 16, within 16 bits.
template <class Words>
HWY_INLINE hn::Vec<Words> stretch(Words words, hn::Vec<Words> value) {
    // The gain does not fit in 16 bits, so only its excess of 10773 is multiplied. Doubling the
    // value keeps one more bit for rounding: 219 gives (438 * 10773) >> 16 = 71, then (71 + 1) >>
    // 1 = 36, and 219 + 36 = 255.
    const auto halves = hn::MulHigh(hn::Add(value, value), hn::Set(words, kLumaGain - 65536));
    return hn::Add(value, hn::ShiftRight<1>(hn::Add(halves, hn::Set(words, 1))));
}

/// Converts whole vectors of pixels from `x` on, and returns where it stopped.
template <Layout Pixels, std::size_t MostLanes>
HWY_INLINE int convertPixels(const std::uint8_t* luma, const std::int16_t* offsets, int x,
                             int width, std::uint8_t* out) {
    constexpr hn::CappedTag<std::int16_t, MostLanes> kWords;
    constexpr hn::Rebind<std::uint8_t, decltype(kWords)> kBytes;
    const int lanes = hn::Lanes(kWords);
    for (; x + lanes <= (width & ~7); x += lanes) {
        const auto y =
            hn::Sub(hn::PromoteTo(kWords, hn::LoadU(kBytes, luma + x)), hn::Set(kWords, 16));
        hn::Vec<decltype(kBytes)> colors[3];
        for (int c = 0; c < 3; ++c) {
            const auto value =
                stretch(kWords, hn::Add(y, hn::LoadU(kWords, offsets + c * width + x)));
            const bool blueFirst = Pixels == Layout::BGR || Pixels == Layout::BGRX;
            colors[blueFirst ? 2 - c : c] = hn::DemoteTo(kBytes, value);
        }
        if constexpr (Pixels == Layout::Grey) {
            auto sum = hn::Zero(kWords);
            for (const auto color : colors) sum = hn::Add(sum, hn::PromoteTo(kWords, color));
            // One more than the truncated third of 65536 makes up for the rounding down: a sum of
            // 765 gives 255, where 21845 would give 254.
            const auto third = hn::MulHigh(sum, hn::Set(kWords, 65536 / 3 + 1));
            hn::StoreU(hn::DemoteTo(kBytes, third), kBytes, out + x);
        } else if constexpr (Pixels == Layout::RGB || Pixels == Layout::BGR) {
            hn::StoreInterleaved3(colors[0], colors[1], colors[2], kBytes, out + 3 * x);
        } else {
            hn::Vec<decltype(kBytes)> old[4];
            hn::LoadInterleaved4(kBytes, out + 4 * x, old[0], old[1], old[2], old[3]);
            hn::StoreInterleaved4(colors[0], colors[1], colors[2], old[3], kBytes, out + 4 * x);
        }
    }
    return x;
}

template <Layout Pixels>
void convertLineTo(const std::uint8_t* luma, const std::int16_t* offsets, int width,
                   std::uint8_t* out) {
    // Vectors of 16 pixels can leave 8 over: with a width of 24 the first call stops at 16 and the
    // second converts the rest. On narrower vectors the second finds nothing to do.
    const int done = convertPixels<Pixels, 16>(luma, offsets, 0, width, out);
    convertPixels<Pixels, 8>(luma, offsets, done, width, out);
}

}  // namespace

void convertLine(Layout layout, const std::uint8_t* luma, const std::int16_t* offsets, int width,
                 std::uint8_t* out) {
    // Indexed by the value of Layout, so the order must follow that enumeration.
    constexpr std::array kByLayout = {convertLineTo<Layout::RGBX>, convertLineTo<Layout::BGRX>,
                                      convertLineTo<Layout::RGB>, convertLineTo<Layout::BGR>,
                                      convertLineTo<Layout::Grey>};
    kByLayout[static_cast<int>(layout)](luma, offsets, width, out);
}

}  // namespace quarnel::codecs::mpeg2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace quarnel::codecs::mpeg2 {

HWY_EXPORT(convertLine);

namespace {

using Layout = YUVToRGBConverter::Layout;

Layout layoutOf(Image::ColorSpaceEnum colorSpace) {
    // Relies on the order of the enumeration: GREYSCALE and whatever follows it become grey.
    if (colorSpace >= Image::GREYSCALE) return Layout::Grey;
    const bool blueFirst = Image::getBlueOffset(colorSpace) == 0;
    if (Image::getBytesPerPixel(colorSpace) == 3) return blueFirst ? Layout::BGR : Layout::RGB;
    return blueFirst ? Layout::BGRX : Layout::RGBX;
}

}  // namespace

YUVToRGBConverter::YUVToRGBConverter(Image::ColorSpaceEnum colorSpace)
    : _layout(layoutOf(colorSpace)),
      _bytesPerPixel(std::max(Image::getBytesPerPixel(colorSpace), 1u)) {}

void YUVToRGBConverter::buildTables() {
    // The gains of BT.601, in 65536ths.
    const auto fill = [](OffsetTable& table, double gain) {
        for (int value = 0; value < 256; ++value) {
            // Dividing by the luma gain allows for the stretch that comes later: a Cr of 255 gives
            // 104597 * 127 / 76309, or 174, and 128 gives 0.
            table[value] = std::lround(gain * (value - 128) / HWY_NAMESPACE::kLumaGain);
        }
    };
    fill(_redFromCr, 104597);
    fill(_greenFromCb, -25675);
    fill(_greenFromCr, -53279);
    fill(_blueFromCb, 132201);
}

void YUVToRGBConverter::configure(int width, int height, int chromaFormat, int minimumPitch) {
    _offsets.resize(3 * width);
    _width = width;
    _height = height;
    _chromaFormat = chromaFormat;
    _pitch = std::max(minimumPitch, width * _bytesPerPixel);
}

void YUVToRGBConverter::startFrame(std::uint8_t* output, int fields, bool top) {
    // The lines of two fields alternate, so a single field steps by two lines, in the planes as
    // well as in the output, and the bottom one starts a line lower.
    _lineStep = fields == 1 ? 2 : 1;
    _output = fields == 1 && !top ? output + _pitch : output;
}

void YUVToRGBConverter::convert(int chromaFormat, Layout layout, Source planes, int top) {
    // Each comparison yields 0 or 1, which is the shift for halved chroma: 4:2:0 halves both
    // directions, 4:2:2 only the width.
    const int shiftY = chromaFormat == Sequence::CHROMA_420;
    const int shiftX = shiftY || chromaFormat == Sequence::CHROMA_422;
    for (int line = 0; line < 16; ++line) {
        if ((line & shiftY) == 0) {
            const int start = (line >> shiftY) * _lineStep * (_width >> shiftX);
            spreadChroma(planes[1] + start, planes[2] + start, shiftX);
        }
        HWY_DYNAMIC_DISPATCH(convertLine)
        (layout, planes[0] + line * _lineStep * _width, _offsets.data(), _width,
         _output + std::ptrdiff_t{top + line} * _lineStep * _pitch);
    }
}

void YUVToRGBConverter::spreadChroma(const std::uint8_t* cb, const std::uint8_t* cr, int shift) {
    std::int16_t* red = _offsets.data();
    std::int16_t* green = red + _width;
    std::int16_t* blue = green + _width;
    const auto spread = [&](int pixelsEach) {
        // With two pixels each, an odd width leaves the last pixel's offsets unfilled, but that
        // pixel lies beyond the groups of 8 that are converted.
        for (int x = 0; x + pixelsEach <= _width; x += pixelsEach) {
            const int u = *cb++, v = *cr++;
            std::fill_n(red + x, pixelsEach, _redFromCr[v]);
            std::fill_n(green + x, pixelsEach, _greenFromCb[u] + _greenFromCr[v]);
            std::fill_n(blue + x, pixelsEach, _blueFromCb[u]);
        }
    };
    shift ? spread(2) : spread(1);  // constants, for the compiler to specialise on
}

YUVToRGBConverter* YUVToRGBConverterFactory::allocate(Image::ColorSpaceEnum colorSpace) const {
    // Only the object itself is allocated here; the offsets get their memory in `configure`, which
    // can throw.
    return new (std::nothrow) YUVToRGBConverter(colorSpace);
}

}  // namespace quarnel::codecs::mpeg2
#endif
