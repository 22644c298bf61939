#include "core/src/image/files/TiffSamples.h"

#include "core/src/image/Planes.h"
#include "core/src/image/files/FreeImageLibrary.h"
#include "core/src/image/files/TiffFile.h"

namespace quarnel::imagefiles {
namespace {

/// How the samples of a picture lie in its file.
struct Layout {
    std::uint32_t width, height;
    unsigned int bits, samples, colors;
    bool isTiled, hasPlanes, isGrey, isInverted, hasAlpha;

    explicit Layout(TIFF* tiff)
        : width(field<std::uint32_t>(tiff, TIFFTAG_IMAGEWIDTH)),
          height(field<std::uint32_t>(tiff, TIFFTAG_IMAGELENGTH)),
          bits(field<std::uint16_t>(tiff, TIFFTAG_BITSPERSAMPLE)),
          samples(field<std::uint16_t>(tiff, TIFFTAG_SAMPLESPERPIXEL)),
          isTiled(TIFFIsTiled(tiff)),
          hasPlanes(field<std::uint16_t>(tiff, TIFFTAG_PLANARCONFIG) == PLANARCONFIG_SEPARATE) {
        const auto photometric = field<std::uint16_t>(tiff, TIFFTAG_PHOTOMETRIC);
        isGrey = photometric <= PHOTOMETRIC_MINISBLACK;
        isInverted = photometric == PHOTOMETRIC_MINISWHITE;
        colors = isGrey ? 1 : 3;
        hasAlpha = samples > colors && extraSampleOf(tiff) != EXTRASAMPLE_UNSPECIFIED;
    }

    unsigned int used() const { return colors + hasAlpha; }
};

/// The samples that count, pixel by pixel. Empty where one cannot be read.
std::vector<std::uint16_t> readUsed(TIFF* tiff, const Layout& layout) {
    const std::uint32_t rows = field<std::uint32_t>(tiff, TIFFTAG_ROWSPERSTRIP);
    const std::uint32_t blockWidth =
        layout.isTiled ? field<std::uint32_t>(tiff, TIFFTAG_TILEWIDTH) : layout.width;
    const std::uint32_t blockHeight = layout.isTiled
                                          ? field<std::uint32_t>(tiff, TIFFTAG_TILELENGTH)
                                          : std::clamp(rows, 1U, layout.height);
    const unsigned int together = layout.hasPlanes ? 1 : layout.samples;
    const std::size_t blockSamples = std::size_t{blockWidth} * blockHeight * together;
    Bytes block(blockSamples * layout.bits / 8);
    const auto length = static_cast<tmsize_t>(block.size());
    const unsigned int used = layout.used();
    std::vector<std::uint16_t> pixels(std::size_t{layout.width} * layout.height * used);

    const auto sampleAt = [&](std::size_t index) -> std::uint16_t {
        return layout.bits == 8
                   ? block[index]
                   : bytes::load<std::uint16_t, std::endian::native>(&block[2 * index]);
    };
    const auto place = [&](std::uint32_t left, std::uint32_t top, unsigned int plane) {
        const std::uint32_t right = left + std::min(blockWidth, layout.width - left);
        const std::uint32_t bottom = top + std::min(blockHeight, layout.height - top);
        for (std::uint32_t y = top; y < bottom; ++y) {
            std::size_t from = std::size_t{y - top} * blockWidth * together;
            auto to = pixels.begin() +
                      static_cast<std::ptrdiff_t>((std::size_t{y} * layout.width + left) * used);
            for (std::uint32_t x = left; x < right; ++x, from += together, to += used) {
                if (layout.hasPlanes) {
                    to[plane] = sampleAt(from);
                } else {
                    for (unsigned int i = 0; i < used; ++i) to[i] = sampleAt(from + i);
                }
            }
        }
    };

    for (unsigned int plane = 0; plane < (layout.hasPlanes ? used : 1); ++plane) {
        for (std::uint32_t y = 0; y < layout.height; y += blockHeight) {
            for (std::uint32_t x = 0; x < layout.width; x += blockWidth) {
                const auto sample = static_cast<std::uint16_t>(plane);
                const tmsize_t read =
                    layout.isTiled
                        ? TIFFReadEncodedTile(tiff, TIFFComputeTile(tiff, x, y, 0, sample),
                                              block.data(), length)
                        : TIFFReadEncodedStrip(tiff, TIFFComputeStrip(tiff, y, sample),
                                               block.data(), length);
                if (read < 0) return {};
                place(x, y, plane);
            }
        }
    }
    return pixels;
}

/// By how much to shift the grey of 16-bit samples. Those of most cameras hold 10 to 14 bits at the
/// lower end, and would be black in the range of all 16.
unsigned int excessBitsOfGrey(const std::vector<std::uint16_t>& pixels, unsigned int used) {
    unsigned int brightest = 0;
    bool isWidened = true;  // from 8 bits, so that both bytes are equal
    for (std::size_t i = 0; i < pixels.size(); i += used) {
        brightest = std::max<unsigned int>(brightest, pixels[i]);
        isWidened &= pixels[i] % 257 == 0;
    }
    if (isWidened) return 8;
    unsigned int excess = 0;
    while (brightest >> (8 + excess) != 0) excess += 2;
    return excess;
}

}  // namespace

bool needsSampleReader(ByteSpan tiff) {
    TiffInput input{tiff};
    const TiffFile file = openTiff(input);
    if (!file) return false;
    const Layout layout(file.get());
    const bool isRGB = field<std::uint16_t>(file.get(), TIFFTAG_PHOTOMETRIC) == PHOTOMETRIC_RGB;
    return field<std::uint16_t>(file.get(), TIFFTAG_SAMPLEFORMAT) == SAMPLEFORMAT_UINT &&
           (layout.bits == 8 || layout.bits == 16) && (layout.isGrey || isRGB) &&
           ((layout.isGrey && (layout.bits == 16 || layout.samples == 2)) ||
            (layout.hasPlanes && layout.isTiled));
}

bool readSamples(Image& image, ByteSpan tiff) {
    const QuietTiffScope quiet;
    TiffInput input{tiff};
    const TiffFile file = openTiff(input);
    if (!file) return false;
    const Layout layout(file.get());
    const std::vector<std::uint16_t> pixels = readUsed(file.get(), layout);
    if (pixels.empty() || quiet.hasSeenError() ||
        !image.setParameters({layout.width, layout.height},
                             layout.hasAlpha ? Image::BGRA32 : Image::BGR24, Image::TOP_LEFT)) {
        return false;
    }

    const unsigned int excess = layout.bits - 8;
    const unsigned int colorExcess =
        layout.isGrey && excess > 0 ? excessBitsOfGrey(pixels, layout.used()) : excess;
    const unsigned int inversion = layout.isInverted ? 255 : 0;
    auto sample = pixels.begin();
    for (unsigned int y = 0; y < layout.height; ++y) {
        unsigned char* pixel = planes::row(image, y);
        for (unsigned int x = 0; x < layout.width; ++x, pixel += image.getBytesPerPixel()) {
            for (unsigned int i = 0; i < 3; ++i) {  // blue first
                const std::uint16_t value = sample[layout.isGrey ? 0 : 2 - i];
                pixel[i] = static_cast<unsigned char>((value >> colorExcess) ^ inversion);
            }
            if (layout.hasAlpha) {
                pixel[3] = static_cast<unsigned char>(sample[layout.colors] >> excess);
            }
            sample += layout.used();
        }
    }
    return true;
}

}  // namespace quarnel::imagefiles
