#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "quarnel/codecs/mpeg2/video/Sequence.h"
#include "quarnel/image/Image.h"

namespace quarnel::codecs::mpeg2 {

/// Converts studio-range BT.601 samples to full-range RGB or grey, 16 lines at a time. The fourth
/// byte of a 32-bit pixel keeps its value. Call `buildTables`, `configure` and `startFrame` first.
class YUVToRGBConverter {
public:
    enum class Layout { RGBX, BGRX, RGB, BGR, Grey };
    /// The first of the 16 lines in Y, Cb and Cr, whose rows have no gaps.
    using Source = const std::uint8_t* const*;

    explicit YUVToRGBConverter(Image::ColorSpaceEnum colorSpace);
    virtual ~YUVToRGBConverter() = default;

    void buildTables();
    /// Only whole groups of 8 pixels are converted. Throws `std::bad_alloc`.
    void configure(int width, int height, int chromaFormat, int minimumPitch);
    /// The bytes of one converted frame for plane 0; there are no other planes.
    unsigned getBufferSize(unsigned plane) const { return plane == 0 ? _height * _pitch : 0; }
    /// A picture of one field goes to every other line of `output`.
    void startFrame(std::uint8_t* output, int fields, bool top);
    /// Converts the lines from number `top` of the picture on.
    void convertRow(Source planes, int top) { convert(_chromaFormat, _layout, planes, top); }

    // `convertRow`, whatever the format that was configured.
    void convert420ToRGBX(Source planes, int top) {
        convert(Sequence::CHROMA_420, Layout::RGBX, planes, top);
    }
    void convert420ToBGRX(Source planes, int top) {
        convert(Sequence::CHROMA_420, Layout::BGRX, planes, top);
    }
    void convert420ToRGB(Source planes, int top) {
        convert(Sequence::CHROMA_420, Layout::RGB, planes, top);
    }
    void convert420ToBGR(Source planes, int top) {
        convert(Sequence::CHROMA_420, Layout::BGR, planes, top);
    }
    void convert420ToGrey(Source planes, int top) {
        convert(Sequence::CHROMA_420, Layout::Grey, planes, top);
    }
    void convert422ToRGBX(Source planes, int top) {
        convert(Sequence::CHROMA_422, Layout::RGBX, planes, top);
    }
    void convert422ToBGRX(Source planes, int top) {
        convert(Sequence::CHROMA_422, Layout::BGRX, planes, top);
    }
    void convert422ToRGB(Source planes, int top) {
        convert(Sequence::CHROMA_422, Layout::RGB, planes, top);
    }
    void convert422ToBGR(Source planes, int top) {
        convert(Sequence::CHROMA_422, Layout::BGR, planes, top);
    }
    void convert422ToGrey(Source planes, int top) {
        convert(Sequence::CHROMA_422, Layout::Grey, planes, top);
    }
    void convert444ToRGBX(Source planes, int top) {
        convert(Sequence::CHROMA_444, Layout::RGBX, planes, top);
    }
    void convert444ToBGRX(Source planes, int top) {
        convert(Sequence::CHROMA_444, Layout::BGRX, planes, top);
    }
    void convert444ToRGB(Source planes, int top) {
        convert(Sequence::CHROMA_444, Layout::RGB, planes, top);
    }
    void convert444ToBGR(Source planes, int top) {
        convert(Sequence::CHROMA_444, Layout::BGR, planes, top);
    }
    void convert444ToGrey(Source planes, int top) {
        convert(Sequence::CHROMA_444, Layout::Grey, planes, top);
    }

private:
    void convert(int chromaFormat, Layout layout, Source planes, int top);
    void spreadChroma(const std::uint8_t* cb, const std::uint8_t* cr, int shift);

    /// What a chroma value adds to luma, before luma is stretched to the full range.
    using OffsetTable = std::array<std::int16_t, 256>;

    Layout _layout;
    int _bytesPerPixel;
    OffsetTable _redFromCr{}, _greenFromCb{}, _greenFromCr{}, _blueFromCb{};

    int _width = 0;
    int _height = 0;
    int _chromaFormat = Sequence::CHROMA_420;
    int _pitch = 0;
    /// For each pixel of one line, the offsets of red; then those of green, and of blue.
    std::vector<std::int16_t> _offsets;

    std::uint8_t* _output = nullptr;
    int _lineStep = 1;
};

class YUVToRGBConverterFactory {
public:
    virtual ~YUVToRGBConverterFactory() = default;

    /// For the caller to delete; null when memory is short.
    YUVToRGBConverter* allocate(Image::ColorSpaceEnum colorSpace) const;
};

}  // namespace quarnel::codecs::mpeg2
