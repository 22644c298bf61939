#include "core/src/vision/mosaic/still/files/ImageFile.h"

#include "core/src/base/files/File.h"
#include "core/src/image/files/FreeImageLibrary.h"
#include "core/src/image/files/TiffScreening.h"
#include "quarnel/base/Logger.h"

namespace quarnel::vision::sim {
namespace {

using namespace imagefiles;

/// Deflate, the strongest of the codings, packs some 8,000 one-bit pixels into a byte.
constexpr PixelBudget kBudget{1 << 22, 8192};

void log(const char* method, const char* message) {
    Logger::log("Image", method, message);
}

FREE_IMAGE_FORMAT formatOf(const std::string& path) {
    initializeFreeImage();
    return FreeImage_GetFIFFromFilename(path.c_str());
}

bool isLoadable(FREE_IMAGE_FORMAT format, const std::string& path) {
    if (format != FIF_TIFF) return format != FIF_UNKNOWN;
    const std::optional<std::string> file = files::readAll(path);
    return file &&
           isLoadableTiff({reinterpret_cast<const std::uint8_t*>(file->data()), file->size()});
}

FreeImageBitmap loadBitmap(const std::string& path, int flags) {
    const QuietTiffScope quiet;
    return FreeImageBitmap(FreeImage_Load(formatOf(path), path.c_str(), flags));
}

/// Null unless the header is plausible for a file of its length.
FreeImageBitmap loadHeader(const std::string& path) {
    const QuietTiffScope quiet;
    const std::optional<unsigned long long> length = files::length(path);
    if (!length || !isLoadable(formatOf(path), path)) return nullptr;
    FreeImageBitmap header = loadBitmap(path, FIF_LOAD_NOPIXELS);
    const unsigned int width = FreeImage_GetWidth(header.get());
    const unsigned int height = FreeImage_GetHeight(header.get());
    if (width == 0 || height == 0 || !kBudget.allows(width, height, *length)) return nullptr;
    return header;
}

FreeImageBitmap loadPixels(const std::string& path) {
    return loadHeader(path) ? loadBitmap(path, 0) : nullptr;
}

/// So that the samples of an 8-bit picture are brightnesses, and not indices.
FreeImageBitmap withoutPalette(FreeImageBitmap bitmap) {
    if (FreeImage_GetBPP(bitmap.get()) != 8) return bitmap;
    switch (FreeImage_GetColorType(bitmap.get())) {
        case FIC_PALETTE: return FreeImageBitmap(FreeImage_ConvertTo24Bits(bitmap.get()));
        case FIC_MINISWHITE: return FreeImageBitmap(FreeImage_ConvertToGreyscale(bitmap.get()));
        default: return bitmap;
    }
}

}  // namespace

bool ImageFile::load(const std::string& path) {
    _bitmap.reset();
    FreeImageBitmap bitmap = loadPixels(path);
    if (bitmap) bitmap = withoutPalette(withByteSamples(std::move(bitmap)));
    if (!bitmap || !FreeImage_FlipVertical(bitmap.get())) return false;
    _bitmap = std::move(bitmap);
    return true;
}

int ImageFile::getWidth() const {
    return static_cast<int>(FreeImage_GetWidth(_bitmap.get()));
}

int ImageFile::getHeight() const {
    return static_cast<int>(FreeImage_GetHeight(_bitmap.get()));
}

PixelFormat ImageFile::format() const {
    switch (FreeImage_GetBPP(_bitmap.get())) {
        case 8: return PixelFormat::Grey8;
        case 16: return PixelFormat::Grey16;
        case 24: return PixelFormat::Colour24;
        case 48: return PixelFormat::Colour48;
        default:
            log("format", _bitmap ? "Invalid BPP" : "Null pointer");
            return PixelFormat::Invalid;
    }
}

template <class Sample, int kChannels>
tic_image<Sample, kChannels> ImageFile::makeView() const {
    constexpr int kPixelBytes = sizeof(Sample) * kChannels;
    if (!_bitmap) log("getView", "Null pointer");
    if (FreeImage_GetBPP(_bitmap.get()) != 8 * kPixelBytes) return {};
    return tic_image<Sample, kChannels>::strided(
        getWidth(), getHeight(), reinterpret_cast<Sample*>(FreeImage_GetBits(_bitmap.get())),
        static_cast<int>(FreeImage_GetPitch(_bitmap.get())), kPixelBytes, _bitmap);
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

std::shared_ptr<FIBITMAP> loadImageHeader(const std::string& path) {
    return loadHeader(path);
}

bool readPNG(const std::string& path, tic_grey_image& image) {
    const auto refuse = [](const char* reason) {
        log("readPNG", reason);
        return false;
    };
    if (formatOf(path) != FIF_PNG) return refuse("Not PNG format");
    const FreeImageBitmap bitmap = loadPixels(path);
    if (!bitmap) return refuse("FreeImage_Load failed");
    if (FreeImage_GetImageType(bitmap.get()) != FIT_BITMAP) {
        return refuse("Only FreeImage bitmaps are supported");
    }
    if (FreeImage_GetBPP(bitmap.get()) != 8) return refuse("Only black-white PNG is supported");

    image = tic_grey_image(static_cast<int>(FreeImage_GetWidth(bitmap.get())),
                           static_cast<int>(FreeImage_GetHeight(bitmap.get())));
    FreeImage_ConvertToRawBits(image.row(0), bitmap.get(), image.stride(), 8, 0, 0, 0, TRUE);
    return true;
}

}  // namespace quarnel::vision::sim
