// TIFF, through FreeImage.

#include <algorithm>
#include <cstdio>
#include <exception>
#include <iterator>
#include <utility>

#include "core/src/image/Planes.h"
#include "core/src/image/files/Endpoints.h"
#include "core/src/image/files/FreeImageLibrary.h"
#include "core/src/image/files/Orientation.h"
#include "core/src/image/files/TiffAlpha.h"
#include "core/src/image/files/TiffSamples.h"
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
    const QuietTiffScope quiet;
    FreeImageBitmap bitmap(FreeImage_LoadFromMemory(FIF_TIFF, openForReading(file).get()));
    return quiet.hasSeenError() ? nullptr : std::move(bitmap);
}

/// FreeImage would look through the whole alpha channel again for each row that it converts.
FreeImageBitmap withoutOpaqueAlpha(FreeImageBitmap bitmap) {
    const bool isOpaque = FreeImage_GetBPP(bitmap.get()) == 32 &&
                          FreeImage_GetColorType(bitmap.get()) != FIC_RGBALPHA;
    return isOpaque ? FreeImageBitmap(FreeImage_ConvertTo24Bits(bitmap.get())) : std::move(bitmap);
}

bool loadPixels(Image& image, ByteSpan file) {
    const FreeImageBitmap bitmap = withoutOpaqueAlpha(withByteSamples(load(file)));
    if (!bitmap) return false;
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

bool decodePixels(Image& image, ByteSpan file) {
    if (!(needsSampleReader(file) ? readSamples(image, file) : loadPixels(image, file)))
        return false;
    if (image.hasAlpha() && hasMultipliedColors(file)) divideByAlpha(image);
    return true;
}

bool decode(Image& image, bytes::ByteReader& input) {
    const QuietTiffScope quiet;
    const ByteSpan file = input.bytes(input.remaining());
    if (!isTiff(file) || !isLoadableTiff(file)) return false;
    const Orientation orientation = orientationOf(file);
    return decodeUpright(image, orientation, [&](Image& stored) {
        // Some kinds of pixels libtiff would mirror, but never turn, by itself.
        return orientation == kUpright ? decodePixels(stored, file)
                                       : decodePixels(stored, markUpright(file));
    });
}

FreeImageBitmap toBitmap(const Image& source) {
    const bool grey = source.getColorSpace() == Image::GREYSCALE;
    const SourceRows rows(source, grey                             ? Image::GREYSCALE
                                  : source.getBytesPerPixel() == 4 ? Image::BGRA32
                                                                   : Image::BGR24);
    if (!rows) return nullptr;
    const Image& image = rows.image();
    const auto height = static_cast<int>(image.getHeight());
    FreeImageBitmap bitmap(FreeImage_Allocate(static_cast<int>(image.getWidth()), height,
                                              static_cast<int>(8 * image.getBytesPerPixel())));
    if (!bitmap) return nullptr;
    FreeImage_SetTransparent(bitmap.get(), source.hasAlpha());
    for (int y = 0; y < height; ++y) {  // FreeImage counts its lines from the bottom
        std::copy_n(rows.fromTop(static_cast<unsigned int>(y)), planes::rowLength(image),
                    FreeImage_GetScanLine(bitmap.get(), height - 1 - y));
    }
    return bitmap;
}

/// A file in memory. A gap that a writer leaves is zero: in FreeImage's own streams it shows what
/// the host had in its memory.
struct MemoryFile {
    Bytes bytes;
    std::size_t position = 0;

    static unsigned int read(void* to, unsigned int size, unsigned int count, fi_handle handle) {
        auto& [bytes, position] = *static_cast<MemoryFile*>(handle);
        if (size == 0 || position >= bytes.size()) return 0;
        const auto items = std::min<std::size_t>(count, (bytes.size() - position) / size);
        std::copy_n(bytes.data() + position, items * size, static_cast<BYTE*>(to));
        position += items * size;
        return static_cast<unsigned int>(items);
    }
    static unsigned int write(void* from, unsigned int size, unsigned int count, fi_handle handle) {
        auto& [bytes, position] = *static_cast<MemoryFile*>(handle);
        const std::size_t length = std::size_t{size} * count;
        try {
            bytes.resize(std::max(bytes.size(), position + length));
        } catch (const std::exception&) {  // The callers are C.
            return 0;
        }
        std::copy_n(static_cast<const BYTE*>(from), length, bytes.data() + position);
        position += length;
        return count;
    }
    static int seek(fi_handle handle, long offset, int origin) {
        auto& [bytes, position] = *static_cast<MemoryFile*>(handle);
        const std::size_t start = origin == SEEK_SET   ? 0
                                  : origin == SEEK_CUR ? position
                                                       : bytes.size();
        position = start + static_cast<std::size_t>(offset);
        return 0;
    }
    static long tell(fi_handle handle) {
        return static_cast<long>(static_cast<MemoryFile*>(handle)->position);
    }
};

bool encode(Bytes& out, const Image& image, Image::TIFFCompressionEnum compression) {
    if (compression >= std::size(kSaveFlags)) return false;
    initializeFreeImage();
    const QuietTiffScope quiet;
    const FreeImageBitmap bitmap = toBitmap(image);
    MemoryFile file;
    FreeImageIO calls{MemoryFile::read, MemoryFile::write, MemoryFile::seek, MemoryFile::tell};
    return bitmap &&
           FreeImage_SaveToHandle(FIF_TIFF, bitmap.get(), &calls, &file, kSaveFlags[compression]) &&
           append(out, file.bytes.data(), file.bytes.size());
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
