#include "core/src/image/files/TiffAlpha.h"

#include "core/src/image/Planes.h"
#include "core/src/image/files/TiffFile.h"

namespace quarnel::imagefiles {
namespace {

/// The meaning of the first sample beyond the colours.
std::uint16_t extraSampleOf(TIFF* tiff) {
    std::uint16_t count = 0;
    const std::uint16_t* meanings = nullptr;
    TIFFGetFieldDefaulted(tiff, TIFFTAG_EXTRASAMPLES, &count, &meanings);
    return count == 0 ? EXTRASAMPLE_UNSPECIFIED : meanings[0];
}

}  // namespace

bool isGreyWithAlpha(ByteSpan tiff) {
    TiffInput input{tiff};
    const TiffFile file = openTiff(input);
    return file && field<std::uint16_t>(file.get(), TIFFTAG_SAMPLESPERPIXEL) == 2 &&
           field<std::uint16_t>(file.get(), TIFFTAG_BITSPERSAMPLE) == 8 &&
           field<std::uint16_t>(file.get(), TIFFTAG_PLANARCONFIG) == PLANARCONFIG_CONTIG &&
           field<std::uint16_t>(file.get(), TIFFTAG_PHOTOMETRIC) <= PHOTOMETRIC_MINISBLACK &&
           extraSampleOf(file.get()) != EXTRASAMPLE_UNSPECIFIED;
}

bool readGreyWithAlpha(Image& image, ByteSpan tiff) {
    TiffInput input{tiff};
    const TiffFile file = openTiff(input);
    if (!file) return false;
    const Size size(field<std::uint32_t>(file.get(), TIFFTAG_IMAGEWIDTH),
                    field<std::uint32_t>(file.get(), TIFFTAG_IMAGELENGTH));
    std::vector<std::uint32_t> pixels(std::size_t{size.getWidth()} * size.getHeight());
    constexpr int kStopOnError = 1;
    if (!TIFFReadRGBAImageOriented(file.get(), size.getWidth(), size.getHeight(), pixels.data(),
                                   ORIENTATION_TOPLEFT, kStopOnError) ||
        !image.setParameters(size, Image::BGRA32, Image::TOP_LEFT)) {
        return false;
    }
    auto pixel = pixels.begin();
    for (unsigned int y = 0; y < size.getHeight(); ++y) {
        for (unsigned int x = 0; x < size.getWidth(); ++x, ++pixel) {
            const auto grey = static_cast<std::uint8_t>(TIFFGetG(*pixel));
            image.setRGBA(x, y, grey, grey, grey, static_cast<std::uint8_t>(TIFFGetA(*pixel)));
        }
    }
    return true;
}

bool hasMultipliedColors(ByteSpan tiff) {
    TiffInput input{tiff};
    const TiffFile file = openTiff(input);
    return file && extraSampleOf(file.get()) == EXTRASAMPLE_ASSOCALPHA;
}

void divideByAlpha(Image& image) {
    for (unsigned int y = 0; y < image.getHeight(); ++y) {
        unsigned char* pixel = planes::row(image, y);
        for (unsigned int x = 0; x < image.getWidth(); ++x, pixel += 4) {
            const unsigned int alpha = pixel[3];
            if (alpha == 0) continue;
            for (int i = 0; i < 3; ++i) {
                pixel[i] = static_cast<unsigned char>(
                    std::min((pixel[i] * 255 + alpha / 2) / alpha, 255U));
            }
        }
    }
}

}  // namespace quarnel::imagefiles
