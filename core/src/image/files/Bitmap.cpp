// Uncompressed 24- and 32-bit BMP.

#include <algorithm>
#include <cstdlib>

#include "core/src/image/Planes.h"
#include "core/src/image/files/Endpoints.h"
#include "libs/bytes/ByteWriter.h"

namespace quarnel {
namespace {

using namespace imagefiles;

constexpr std::string_view kSignature = "BM";
constexpr std::uint32_t kInfoHeaderLength = 40;
// The file header takes 14 bytes, so pixels start at byte 54 at the earliest.
constexpr std::uint32_t kHeadersLength = 14 + kInfoHeaderLength;
constexpr std::uint32_t kUncompressed = 0;
/// The image size, the two resolutions and the two palette counts.
constexpr std::size_t kUnusedFieldsLength = 20;

// Stored rows are padded to a multiple of four bytes: 5 pixels of 3 bytes take 15, and 18 / 4 * 4
// makes 16.
std::uint64_t storedRowLength(std::uint64_t width, unsigned int bytesPerPixel) {
    return (width * bytesPerPixel + 3) / 4 * 4;
}

struct Header {
    std::uint32_t pixelOffset;
    Size size;
    Image::ColorSpaceEnum colorSpace;
    Image::OriginEnum origin;
};

// Reads the fields in file order and judges them together at the end. A positive height means that
// the bottom row comes first, a negative one the top row.
std::optional<Header> readHeader(bytes::LittleEndianReader& reader) {
    const std::string_view signature = reader.text(kSignature.size());
    reader.skip(8);  // the file size and two reserved words
    const std::uint32_t pixelOffset = reader.u32();
    reader.skip(4);  // later header versions only add fields
    const std::int32_t width = reader.i32();
    // Held in 64 bits, because the absolute value of -2^31 does not fit 32.
    const std::int64_t height = reader.i32();
    const unsigned int planeCount = reader.u16();
    // 24 bits give 3 and 32 give 4; 8 or 16 give 1 or 2 and are refused below.
    const unsigned int bytesPerPixel = reader.u16() / 8;
    const std::uint32_t compression = reader.u32();
    if (!reader.skip(kUnusedFieldsLength) || signature != kSignature || width < 0 ||
        planeCount != 1 || compression != kUncompressed ||
        (bytesPerPixel != 3 && bytesPerPixel != 4)) {
        return std::nullopt;
    }
    // Some writers leave the offset at zero.
    return Header{
        std::max(pixelOffset, kHeadersLength),
        Size(static_cast<unsigned int>(width), static_cast<unsigned int>(std::abs(height))),
        bytesPerPixel == 3 ? Image::BGR24 : Image::BGRA32,
        height > 0 ? Image::BOTTOM_LEFT : Image::TOP_LEFT};
}

std::optional<std::uint64_t> measure(ByteSpan start) {
    bytes::LittleEndianReader reader(start);
    const std::optional<Header> header = readHeader(reader);
    // An empty result would make decodeFrom try again with more data. Zero ends the search, as
    // decoding with a limit of zero fails at once.
    if (!header) return 0;
    const unsigned int bytesPerPixel = Image::getBytesPerPixel(header->colorSpace);
    // Cannot overflow: a row is shorter than 2^33 bytes and there are at most 2^31 rows, which
    // leaves room for the offset below 2^64.
    return header->pixelOffset +
           storedRowLength(header->size.getWidth(), bytesPerPixel) * header->size.getHeight();
}

bool decode(Image& image, bytes::ByteReader& input) {
    bytes::LittleEndianReader reader(input.rest());
    const std::optional<Header> header = readHeader(reader);
    if (!header || !reader.seek(header->pixelOffset)) return false;
    const std::uint64_t rowLength =
        storedRowLength(header->size.getWidth(), Image::getBytesPerPixel(header->colorSpace));
    // The length is compared first, so a header that claims more pixels than the data holds fails
    // before the image is given its size.
    if (rowLength * header->size.getHeight() > reader.remaining() ||
        !image.setParameters(header->size, header->colorSpace, header->origin)) {
        return false;
    }
    // Without width there is nothing to copy, whatever height the header states.
    for (unsigned int y = 0; y < image.getHeight() && rowLength > 0; ++y) {
        // Takes the whole stored row from the reader but copies the image's part, which drops the
        // padding. Rows stay in file order, since the image has taken over the file's origin.
        std::copy_n(reader.bytes(rowLength).begin(), planes::rowLength(image),
                    planes::row(image, y));
    }
    // The header and pixels were read through a second reader, so `input` still has to move past
    // them.
    return input.skip(reader.position());
}

bool encode(Bytes& out, const Image& source) {
    const SourceRows rows(source, source.getBytesPerPixel() == 4 ? Image::BGRA32 : Image::BGR24);
    if (!rows) return false;
    const Image& image = rows.image();
    const std::uint64_t rowLength = storedRowLength(image.getWidth(), image.getBytesPerPixel());
    const std::uint64_t fileLength = kHeadersLength + rowLength * image.getHeight();
    // The header stores the file length in 32 bits. With rows of at least 4 bytes, this also keeps
    // the height small enough for the signed cast below.
    if (fileLength > UINT32_MAX) return false;
    const auto height = static_cast<std::int32_t>(image.getHeight());

    out.reserve(fileLength);
    bytes::LittleEndianWriter writer(out);
    writer.text(kSignature).u32(static_cast<std::uint32_t>(fileLength)).u32(0).u32(kHeadersLength);
    writer.u32(kInfoHeaderLength).u32(image.getWidth());
    // The sign records which row comes first, so rows are written in the order they have in
    // memory.
    writer.i32(image.getOrigin() == Image::BOTTOM_LEFT ? height : -height);
    writer.u16(1).u16(static_cast<std::uint16_t>(8 * image.getBytesPerPixel()));
    writer.u32(kUncompressed).fill(kUnusedFieldsLength);
    const std::size_t pixelBytes = planes::rowLength(image);
    for (unsigned int y = 0; y < image.getHeight(); ++y) {
        writer.bytes({planes::row(image, y), pixelBytes}).fill(rowLength - pixelBytes);
    }
    return true;
}

}  // namespace

// With `measure`, a buffer that holds more than the bitmap need not be copied whole.
bool Image::readBitmap(Buffer& buffer) {
    return decodeFrom(buffer, measure,
                      [&](bytes::ByteReader& input) { return decode(*this, input); });
}

bool Image::readBitmap(const std::string& fileName) {
    return decodeFrom(fileName, [&](bytes::ByteReader& input) { return decode(*this, input); });
}

bool Image::writeBitmap(Buffer& buffer) const {
    return encodeInto(buffer, [&](Bytes& out) { return encode(out, *this); });
}

bool Image::writeBitmap(const std::string& fileName) const {
    return encodeInto(fileName, [&](Bytes& out) { return encode(out, *this); });
}

}  // namespace quarnel
