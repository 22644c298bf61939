/*
 * Decodes a picture into memory and hands out typed views of it. `load` picks a path by extension:
 * JPEG and TIFF are decoded into an `Image`, and the rest goes through FreeImage. Each path ends
 * in the same state, with `_owner` holding the memory and the other fields describing it from the
 * top row down. The views share `_owner`, so the pixels last as long as the last view. `readPNG`
 * stands apart and copies the pixels into an image of its own.
 */
#include "core/src/vision/mosaic/still/files/ImageFile.h"

#include "core/src/image/files/Endpoints.h"
#include "core/src/image/files/Jpeg.h"
#include "core/src/image/files/TiffReader.h"
#include "core/src/vision/mosaic/still/files/ImageHeader.h"
#include "quarnel/base/Logger.h"
#include "quarnel/image/Image.h"

namespace quarnel::vision::sim {
namespace {

using namespace imagefiles;

void log(const char* method, const std::string& message) {
    Logger::log("Image", method, message);
}

FreeImageBitmap loadPixels(const std::string& path) {
    // The header comes first, so that FreeImage decodes only files of a known format and a
    // plausible size. This also starts the library, through `getFormatOfName`.
    const std::optional<ImageHeader> header = loadImageHeader(path);
    if (!header) return nullptr;
    if (header->lacksPixels) {
        log("load", "Not a complete picture : " + path);
        return nullptr;
    }
    return FreeImageBitmap(FreeImage_Load(getFormatOfName(path), path.c_str(), 0));
}

void swapRedAndBlue(std::uint8_t* row, int width) {
    // The bytes 10, 20, 30 become 30, 20, 10. The row must have three bytes to a pixel.
    for (int x = 0; x < width; ++x) std::swap(row[3 * x], row[3 * x + 2]);
}

/// So that the samples of an 8-bit picture are brightnesses, and not indices.
FreeImageBitmap withoutPalette(FreeImageBitmap bitmap) {
    // A null bitmap counts as 0 bits and passes through, so the caller can test for null once,
    // after all conversions.
    if (FreeImage_GetBPP(bitmap.get()) != 8) return bitmap;
    switch (FreeImage_GetColorType(bitmap.get())) {
        case FIC_PALETTE: return FreeImageBitmap(FreeImage_ConvertTo24Bits(bitmap.get()));
        // Here 0 stands for white, so the conversion has to invert the samples.
        case FIC_MINISWHITE: return FreeImageBitmap(FreeImage_ConvertToGreyscale(bitmap.get()));
        default: return bitmap;
    }
}

}  // namespace

bool ImageFile::load(const std::string& path) {
    *this = {};
    switch (getFormatOfName(path)) {
        case FIF_JPEG: return loadJpeg(path);
        case FIF_TIFF: return loadTiff(path);
        default: return loadBitmap(path);
    }
}

bool ImageFile::loadJpeg(const std::string& path) {
    const auto image = std::make_shared<Image>();
    const auto decode = [&](bytes::ByteReader& input) {
        return decodeCompleteJpeg(*image, input.rest());
    };
    if (!decodeFrom(path, decode)) {
        log("load", "Not a complete JPEG picture : " + path);
        return false;
    }
    // Comes before the swap, which works on the fields that are set here.
    adopt(image);
    if (image->getColorSpace() == Image::RGB24) {
        // The decoder delivers red first, but the engine expects blue first. `y` is a `ptrdiff_t`
        // so that the offset of a row in a large picture does not overflow an `int`.
        for (std::ptrdiff_t y = 0; y < _height; ++y) swapRedAndBlue(_pixels + y * _stride, _width);
    }
    return true;
}

void ImageFile::adopt(const std::shared_ptr<Image>& image) {
    // No pixels are copied: `_pixels` points into `image`, which `_owner` keeps alive.
    _owner = image;
    _pixels = image->getBaseAddress();
    _width = static_cast<int>(image->getWidth());
    _height = static_cast<int>(image->getHeight());
    _stride = static_cast<int>(image->getStride());
    _bitsPerPixel = static_cast<int>(8 * image->getBytesPerPixel());
}

bool ImageFile::loadTiff(const std::string& path) {
    const auto image = std::make_shared<Image>();
    const auto decode = [&](bytes::ByteReader& input) {
        return readTiff(*image, input.rest(), Image::GREYSCALE);
    };
    if (!decodeFrom(path, decode)) {
        log("load", "Damaged picture : " + path);
        return false;
    }
    adopt(image);
    return true;
}

bool ImageFile::loadBitmap(const std::string& path) {
    FreeImageBitmap bitmap = loadPixels(path);
    // The order matters. A picture of deep grey samples has 8 bits per pixel only after the first
    // conversion, and `withoutPalette` examines only such bitmaps.
    if (bitmap) bitmap = withoutPalette(withByteSamples(std::move(bitmap)));
    // FreeImage keeps the bottom row first. After the flip, row 0 in memory is the top row, as the
    // views promise.
    if (!bitmap || !FreeImage_FlipVertical(bitmap.get())) return false;
    _pixels = FreeImage_GetBits(bitmap.get());
    _width = static_cast<int>(FreeImage_GetWidth(bitmap.get()));
    _height = static_cast<int>(FreeImage_GetHeight(bitmap.get()));
    _stride = static_cast<int>(FreeImage_GetPitch(bitmap.get()));
    _bitsPerPixel = static_cast<int>(FreeImage_GetBPP(bitmap.get()));
    // Comes last, because the move empties `bitmap`. The deleter moves along, so the last owner
    // releases the memory with `FreeImage_Unload`.
    _owner = std::move(bitmap);
    return true;
}

PixelFormat ImageFile::format() const {
    switch (_bitsPerPixel) {
        case 8: return PixelFormat::Grey8;
        case 16: return PixelFormat::Grey16;
        case 24: return PixelFormat::Colour24;
        case 48: return PixelFormat::Colour48;
        default:
            log("format", _owner ? "Invalid BPP" : "Null pointer");
            return PixelFormat::Invalid;
    }
}

template <class Sample, int kChannels>
tic_image<Sample, kChannels> ImageFile::makeView() const {
    constexpr int kPixelBytes = sizeof(Sample) * kChannels;
    if (!_owner) log("getView", "Null pointer");
    // Only the size of a pixel is compared: three channels of one byte need 24 bits. Without a
    // picture the size is 0, so the view is empty.
    if (_bitsPerPixel != 8 * kPixelBytes) return {};
    return tic_image<Sample, kChannels>::strided(
        _width, _height, reinterpret_cast<Sample*>(_pixels), _stride, kPixelBytes, _owner);
}

void ImageFile::getView(tic_grey_image& view) const {
    view = makeView<std::uint8_t, 1>();
}

void ImageFile::getView(tic_colour_image& view) const {
    view = makeView<std::uint8_t, 3>();
}

void ImageFile::getView(tic_ushort_image& view) const {
    view = makeView<std::uint16_t, 1>();
}

bool readPNG(const std::string& path, tic_grey_image& image) {
    const auto refuse = [](const char* reason) {
        log("readPNG", reason);
        return false;
    };
    if (getFormatOfName(path) != FIF_PNG) return refuse("Not PNG format");
    const FreeImageBitmap bitmap = loadPixels(path);
    if (!bitmap) return refuse("FreeImage_Load failed");
    if (FreeImage_GetImageType(bitmap.get()) != FIT_BITMAP) {
        return refuse("Only FreeImage bitmaps are supported");
    }
    if (FreeImage_GetBPP(bitmap.get()) != 8) return refuse("Only black-white PNG is supported");

    // `image` is replaced only after all the checks, so a refused file leaves the caller's image
    // alone.
    image = tic_grey_image(static_cast<int>(FreeImage_GetWidth(bitmap.get())),
                           static_cast<int>(FreeImage_GetHeight(bitmap.get())));
    // The final `TRUE` puts the top row first. The copy is needed because `bitmap` is released on
    // return.
    FreeImage_ConvertToRawBits(image.row(0), bitmap.get(), image.stride(), 8, 0, 0, 0, TRUE);
    return true;
}

}  // namespace quarnel::vision::sim
