// TIFF, through FreeImage.

#include <algorithm>
#include <iterator>

#include "core/src/image/Planes.h"
#include "core/src/image/files/Endpoints.h"
#include "core/src/image/files/FreeImageLibrary.h"
#include "core/src/image/files/TiffScreening.h"
#include "quarnel/base/Buffer.h"

namespace quarnel {
namespace {

using namespace imagefiles;

/// By `Image::TIFFCompressionEnum`.
constexpr int kSaveFlags[] = {TIFF_NONE, TIFF_LZW, TIFF_DEFLATE, TIFF_JPEG};

FreeImageStream openForReading(ByteSpan file) {
    initializeFreeImage();
    return FreeImageStream(
        FreeImage_OpenMemory(const_cast<BYTE*>(file.data()), static_cast<DWORD>(file.size())));
}

bool isTiff(ByteSpan file) {
    return FreeImage_GetFileTypeFromMemory(openForReading(file).get()) == FIF_TIFF;
}

FreeImageBitmap load(ByteSpan file) {
    return FreeImageBitmap(FreeImage_LoadFromMemory(FIF_TIFF, openForReading(file).get()));
}

bool decode(Image& image, bytes::ByteReader& input) {
    const QuietTiffScope quiet;
    const ByteSpan file = input.bytes(input.remaining());
    if (!isTiff(file) || !isLoadableTiff(file)) {
        return false;
    }
    const FreeImageBitmap bitmap = withByteSamples(load(file));
    if (!bitmap) {
        return false;
    }
    const Size size(FreeImage_GetWidth(bitmap.get()), FreeImage_GetHeight(bitmap.get()));
    const bool hasAlpha = FreeImage_GetColorType(bitmap.get()) == FIC_RGBALPHA;
    if (!image.setParameters(size, hasAlpha ? Image::BGRA32 : Image::BGR24, Image::TOP_LEFT) ||
        planes::isEmpty(image)) {
        return false;
    }
    FreeImage_ConvertToRawBits(image.getBaseAddress(), bitmap.get(),
                               static_cast<int>(image.getStride()), 8 * image.getBytesPerPixel(),
                               FI_RGBA_RED_MASK, FI_RGBA_GREEN_MASK, FI_RGBA_BLUE_MASK, TRUE);
    return true;
}

FreeImageBitmap toBitmap(const Image& source) {
    const bool grey = source.getColorSpace() == Image::GREYSCALE;
    const SourceRows rows(source, grey                             ? Image::GREYSCALE
                                  : source.getBytesPerPixel() == 4 ? Image::BGRA32
                                                                   : Image::BGR24);
    if (!rows) {
        return nullptr;
    }
    const Image& image = rows.image();
    const auto height = static_cast<int>(image.getHeight());
    FreeImageBitmap bitmap(FreeImage_Allocate(static_cast<int>(image.getWidth()), height,
                                              static_cast<int>(8 * image.getBytesPerPixel())));
    if (!bitmap) {
        return nullptr;
    }
    FreeImage_SetTransparent(bitmap.get(), source.hasAlpha());
    for (int y = 0; y < height; ++y) {  // FreeImage counts its lines from the bottom
        std::copy_n(rows.fromTop(static_cast<unsigned int>(y)), planes::rowLength(image),
                    FreeImage_GetScanLine(bitmap.get(), height - 1 - y));
    }
    return bitmap;
}

bool encode(Bytes& out, const Image& image, Image::TIFFCompressionEnum compression) {
    if (compression >= std::size(kSaveFlags)) {
        return false;
    }
    initializeFreeImage();
    const QuietTiffScope quiet;
    const FreeImageBitmap bitmap = toBitmap(image);
    const FreeImageStream stream(FreeImage_OpenMemory());
    BYTE* data = nullptr;
    DWORD length = 0;
    return bitmap && stream &&
           FreeImage_SaveToMemory(FIF_TIFF, bitmap.get(), stream.get(), kSaveFlags[compression]) &&
           FreeImage_AcquireMemory(stream.get(), &data, &length) && append(out, data, length);
}

}  // namespace

bool Image::readTIFF(Buffer& buffer) {
    constexpr unsigned int kHeaderLength = 16;
    if (!decodeFrom(
            buffer, [](bytes::ByteReader& input) { return isTiff(input.rest()); }, kHeaderLength)) {
        return false;
    }
    buffer.reset();  // the file's offsets count from the start of the contents
    return decodeFrom(buffer, [&](bytes::ByteReader& input) { return decode(*this, input); });
}

bool Image::readTIFF(const std::string& fileName) {
    return decodeFrom(fileName, [&](bytes::ByteReader& input) { return decode(*this, input); });
}

bool Image::writeTIFF(Buffer& buffer, TIFFCompressionEnum compression) const {
    return encodeInto(buffer, [&](Bytes& out) { return encode(out, *this, compression); });
}

bool Image::writeTIFF(const std::string& fileName, TIFFCompressionEnum compression) const {
    return encodeInto(fileName, [&](Bytes& out) { return encode(out, *this, compression); });
}

}  // namespace quarnel
