/*
 * Finds the size and the tag bytes of a picture before it is decoded. `loadImageHeader` chooses
 * the reader by extension: JPEG segments and PNG chunks are walked here, a TIFF file is read
 * whole, and FreeImage gives the size of PNG and BMP files without their pixels. All results then
 * pass one common check of the size against the length of the file. A reader may therefore leave a
 * size of 0 to report failure.
 */
#include "core/src/vision/mosaic/still/files/ImageHeader.h"

#include "core/src/base/files/File.h"
#include "core/src/image/files/TiffReader.h"
#include "quarnel/base/StringUtilities.h"

namespace quarnel::vision::sim {
namespace {

using namespace imagefiles;
using namespace std::string_view_literals;

/// Deflate, the strongest of the codings, packs some 8,000 one-bit pixels into a byte.
constexpr PixelBudget kBudget{1 << 22, 8192};

ByteSpan bytesOf(const std::string& text) {
    // The span only refers to `text`, which has to outlive it.
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

/// The code of the next marker, or `EOF`.
int findMarker(std::FILE* file) {
    for (int previous = 0, code = 0; (code = std::fgetc(file)) != EOF; previous = code) {
        // 0xFF may be repeated as filling before a marker, and 0xFF 0 is a data byte, so neither
        // ends the search. In FF FF E1 the result is E1, and the file then stands at the length of
        // the segment.
        if (previous == 0xFF && code != 0xFF && code != 0) return code;
    }
    return EOF;
}

std::optional<std::string> readSegment(std::FILE* file) {
    const int high = std::fgetc(file), low = std::fgetc(file);
    // One test is enough, because a read after the end of the file yields `EOF` again.
    if (low == EOF) return std::nullopt;
    // The length counts its own two bytes: 00 10 means 16, so 14 more are read. A damaged length
    // of 0 or 1 is raised to 2 and gives an empty segment instead of a negative size.
    std::string segment(std::max(high << 8 | low, 2) - 2, '\0');
    if (std::fread(segment.data(), 1, segment.size(), file) != segment.size()) return std::nullopt;
    return segment;
}

/// Walks the segments up to the frame header (ITU-T T.81, B.1). FreeImage is kept away from JPEG
/// files: it follows the offsets of damaged EXIF data beyond its buffers.
std::optional<ImageHeader> loadJpegHeader(const std::string& path) {
    constexpr int kStartOfImage = 0xD8, kApplication1 = 0xE1;
    constexpr std::string_view kExif = "Exif\0\0"sv;
    const auto isFrame = [](int code) {
        // Frame headers share the range C0 to CF with the Huffman tables (C4), a reserved code
        // (C8) and the arithmetic coding conditions (CC).
        return (code & 0xF0) == 0xC0 && code != 0xC4 && code != 0xC8 && code != 0xCC;
    };
    const files::File file = files::open(path, "r");
    if (!file || std::fgetc(file.get()) != 0xFF || std::fgetc(file.get()) != kStartOfImage) {
        return std::nullopt;
    }
    ImageHeader header;
    for (int code = 0; (code = findMarker(file.get())) != EOF;) {
        const std::optional<std::string> segment = readSegment(file.get());
        if (!segment) break;
        // Other data, such as XMP, uses the same marker, hence the test of the prefix. The first
        // EXIF segment wins, and without its prefix the tags begin like a TIFF file.
        if (code == kApplication1 && segment->starts_with(kExif) && header.tags.empty()) {
            header.tags = segment->substr(kExif.size());
        } else if (isFrame(code)) {
            bytes::ByteReader frame(bytesOf(*segment));
            frame.skip(1);  // the precision
            // The height precedes the width.
            header.height = frame.u16();
            header.width = frame.u16();
            return header;
        }
    }
    // Without a frame header there is no size, so any tags found are dropped too.
    return std::nullopt;
}

/// Walks the chunks (ISO/IEC 15948) up to the one with the tags, which may follow the pixels.
std::string loadPngTags(const std::string& path) {
    constexpr long kSignatureBytes = 8, kChecksumBytes = 4;
    constexpr std::size_t kHeaderBytes = 8;
    const files::File file = files::open(path, "r");
    if (!file || std::fseek(file.get(), kSignatureBytes, SEEK_SET) != 0) return {};
    std::string header(kHeaderBytes, '\0');
    while (std::fread(header.data(), 1, kHeaderBytes, file.get()) == kHeaderBytes) {
        const std::uint32_t length = bytes::ByteReader(bytesOf(header)).u32();
        // The comparison keeps a damaged length from claiming gigabytes of memory. It is also
        // false if the length of the file is unknown.
        if (header.ends_with("eXIf") && length <= files::length(path)) {
            std::string tags(length, '\0');
            // If the file ends early, only the bytes that were read remain.
            tags.resize(std::fread(tags.data(), 1, length, file.get()));
            return tags;
        }
        // The length covers the data alone: for a chunk of 13 bytes the walk moves on by 17, past
        // the checksum.
        if (std::fseek(file.get(), length + kChecksumBytes, SEEK_CUR) != 0) break;
    }
    return {};
}

/// Whether a BMP file has all its rows. FreeImage leaves missing ones black.
bool hasAllRows(const std::string& path, FIBITMAP* bitmap) {
    constexpr std::size_t kHeaderBytes = 34, kStartOfPixels = 10, kCompression = 30;
    constexpr std::uint32_t kRunLength8 = 1, kRunLength4 = 2;
    std::uint8_t header[kHeaderBytes] = {};
    const files::File file = files::open(path, "r");
    if (!file || std::fread(header, 1, kHeaderBytes, file.get()) != kHeaderBytes) return false;
    bytes::LittleEndianReader reader(header, kHeaderBytes);
    reader.seek(kCompression);
    const std::uint32_t compression = reader.u32();
    // Rows of run-length data differ in length, so the size of the file tells nothing about them.
    if (compression == kRunLength8 || compression == kRunLength4) return true;
    reader.seek(kStartOfPixels);
    const std::uint64_t start = reader.u32(), line = FreeImage_GetLine(bitmap);
    const std::uint64_t rows = FreeImage_GetHeight(bitmap);
    // Rows are padded to multiples of four bytes, but the last may lack its padding. With the
    // pixels at 54 and three rows of 10 bytes, 54 + 2 * 12 + 10 = 88 bytes are enough. `rows > 0`
    // keeps `rows - 1` from wrapping round when the bitmap is null.
    return rows > 0 && start + (line + 3) / 4 * 4 * (rows - 1) + line <= files::length(path);
}

std::optional<ImageHeader> loadTiffHeader(const std::string& path) {
    ImageHeader header;
    // The whole file serves as the tags, since offsets in a TIFF file count from its start.
    header.tags = files::readAll(path).value_or("");
    const std::optional<Size> size = sizeOfTiff(bytesOf(header.tags));
    if (!size) return std::nullopt;
    header.width = static_cast<int>(size->getWidth());
    header.height = static_cast<int>(size->getHeight());
    return header;
}

std::optional<ImageHeader> loadOtherHeader(const std::string& path, FREE_IMAGE_FORMAT format) {
    ImageHeader header;
    if (format == FIF_PNG) header.tags = loadPngTags(path);
    // On failure the bitmap is null and FreeImage reports a size of 0, which `loadImageHeader`
    // refuses.
    const FreeImageBitmap bitmap(FreeImage_Load(format, path.c_str(), FIF_LOAD_NOPIXELS));
    if (format == FIF_BMP) header.lacksPixels = !hasAllRows(path, bitmap.get());
    header.width = static_cast<int>(FreeImage_GetWidth(bitmap.get()));
    header.height = static_cast<int>(FreeImage_GetHeight(bitmap.get()));
    return header;
}

}  // namespace

FREE_IMAGE_FORMAT getFormatOfName(const std::string& path) {
    // Callers look up the format before they pass it to FreeImage, so the library is running by
    // then.
    initializeFreeImage();
    // FreeImage's own look-up uses strtok, so two threads in it corrupt each other's memory.
    const std::string extension = StringUtilities::toLowercase(path.substr(path.rfind('.') + 1));
    // In a path without a dot, `rfind` gives `npos` and the sum wraps to 0, so the whole path is
    // compared.
    for (const char* jpeg : {"jpg", "jpeg", "jpe", "jif"}) {
        if (extension == jpeg) return FIF_JPEG;
    }
    if (extension == "tif" || extension == "tiff") return FIF_TIFF;
    if (extension == "png") return FIF_PNG;
    return extension == "bmp" ? FIF_BMP : FIF_UNKNOWN;
}

std::optional<ImageHeader> loadImageHeader(const std::string& path) {
    const FREE_IMAGE_FORMAT format = getFormatOfName(path);
    const std::optional<unsigned long long> length = files::length(path);
    if (!length || format == FIF_UNKNOWN) return std::nullopt;
    auto header = format == FIF_JPEG   ? loadJpegHeader(path)
                  : format == FIF_TIFF ? loadTiffHeader(path)
                                       : loadOtherHeader(path, format);
    if (!header || header->width <= 0 || header->height <= 0 ||
        !kBudget.allows(header->width, header->height, *length)) {
        return std::nullopt;
    }
    // `lacksPixels` is not a reason to refuse here. Whoever wants the pixels has to test it, as
    // `loadPixels` does.
    return header;
}

}  // namespace quarnel::vision::sim
