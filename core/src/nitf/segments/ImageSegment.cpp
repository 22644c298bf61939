/*
 * Turns images and JPEG files into the data of a segment and back into pixels. Each setter first
 * fills `data` and then lets `describe` enter the matching compression, colours and size in the
 * subheader. `getImage` goes the other way: it relies on the subheader alone to choose a decoder,
 * after cutting off a mask table where there is one. Data and subheader therefore have to change
 * together.
 */
#include "core/src/nitf/segments/ImageSegment.h"

#include "core/src/image/Planes.h"
#include "core/src/image/files/Endpoints.h"
#include "core/src/image/files/Jpeg.h"
#include "core/src/nitf/segments/ImageDecoding.h"

namespace quarnel::nitf {
namespace {

using imagefiles::Bytes;
using imagefiles::JpegHeader;

// The places of these bytes matter to reading too: `claimsRgb` in Compressed.cpp expects the
// stream's colour 17 bytes after the start of "NITF", which is where `streamColor` stands.
bool encodeJpeg(Bytes& out, const Image& image, int quality) {
    const std::uint8_t isColor = image.getColorSpace() != Image::GREYSCALE;
    const std::uint8_t streamColor =
        isColor ? ImageSubheader::YCBCR601 : ImageSubheader::MONOCHROME;
    // APP6, as MIL-STD-188-198A lays it out.
    // clang-format off
    const std::uint8_t application[] = {
        'N', 'I', 'T', 'F', 0,
        2, 0,            // version
        'P',             // IMODE
        0, 1, 0, 1,      // blocks per row and per column
        isColor, 8,      // the image's colour and bits
        0, 1, 0,         // class, baseline process, quality
        streamColor, 8,  // the stream's colour and bits
        1, 1,            // horizontal and vertical filtering
        0, 0};
    // clang-format on
    return imagefiles::encodeJpeg(out, image, quality, imagefiles::JpegApplication{6, application});
}

// Nothing for colours that the subheader has no format for here, which makes `setJPEGFile` fail.
std::optional<ImageSubheader::JPEGColorFormatEnum> colorFormatOf(const JpegHeader& header) {
    switch (header.colors) {
        case JpegHeader::Colors::Grey: return ImageSubheader::MONOCHROME;
        case JpegHeader::Colors::Rgb: return ImageSubheader::RGB;
        case JpegHeader::Colors::YCbCr: return ImageSubheader::YCBCR601;
        case JpegHeader::Colors::Other: break;
    }
    return std::nullopt;
}

}  // namespace

bool ImageSubheader::writeJPEG(Buffer& out, const Image& image, Image::JPEGQualityEnum quality) {
    return imagefiles::encodeInto(
        out, [&](Bytes& stream) { return encodeJpeg(stream, image, quality); });
}

// A template because the uncompressed setter passes a colour space of Image and the JPEG setters a
// JPEG colour format. Only the size can make it fail, and by then the other fields are set.
template <class ColorFormat>
bool ImageSegment::describe(const std::string& compression, const Size& size, ColorFormat format) {
    subheader.setImageCompression(compression);
    // A rate code that is already there stays, so a caller may set a better one before the image.
    if (compression != "NC" && subheader.getCompressionRateCode().empty()) {
        subheader.setCompressionRateCode("00.0");
    }
    subheader.setPixelValueType("INT");
    subheader.setActualBitsPerPixelPerBand(8);
    subheader.setNumberOfBitsPerPixelPerBand(8);
    subheader.setImageMode("P");
    subheader.setColorFormat(format);
    return subheader.setSize(size.getWidth(), size.getHeight());
}

// Stores the rows from the top without gaps, pixel by pixel, as mode P says. An RGB24 image of 100
// by 50 pixels gives rows of 300 bytes and 15000 bytes in all. YUV images become RGB24 first.
bool ImageSegment::setImage(const Image& image) {
    const imagefiles::SourceRows rows(image, image.isYUV() ? Image::RGB24 : image.getColorSpace());
    if (!rows) return false;
    const std::size_t rowLength = planes::rowLength(rows.image());
    data = Payload(rowLength * image.getHeight());
    for (unsigned int y = 0; y < image.getHeight(); ++y) {
        std::copy_n(rows.fromTop(y), rowLength, &data.toFill()[y * rowLength]);
    }
    // The colours are those of the converted rows, since a YUV image no longer has its own colour
    // space in the data.
    return describe("NC", image.getSize(), rows.image().getColorSpace());
}

bool ImageSegment::setImage(const Image& image, Image::JPEGQualityEnum quality) {
    Bytes stream;
    if (!encodeJpeg(stream, image, quality)) return false;
    data = Payload(stream);
    // The same test as in `encodeJpeg`, so that subheader and application segment name the same
    // colours.
    const bool isGrey = image.getColorSpace() == Image::GREYSCALE;
    return describe("C3", image.getSize(),
                    isGrey ? ImageSubheader::MONOCHROME : ImageSubheader::YCBCR601);
}

// Keeps the file's bytes as they are and takes size and colours from the JPEG header. The old data
// are gone even when this fails.
bool ImageSegment::setJPEGFile(const std::string& fileName) {
    FileSource file(fileName);
    data = file.take(file.remaining()).value_or(Payload());
    const std::optional<JpegHeader> header = imagefiles::readJpegHeader(data.bytes());
    const auto format = header ? colorFormatOf(*header) : std::nullopt;
    return format && describe("C3", header->size, *format);
}

// Handles a single block of integer samples in whole bytes: 8 or 16 bits pass, 12 do not. Colours
// from an RGB look-up table are refused, as the decoders would not apply it.
bool ImageSegment::getImage(Image& image) const {
    const unsigned int bits = subheader.getNumberOfBitsPerPixelPerBand();
    if (subheader.getNumberOfBlocksPerRow() != 1 || subheader.getNumberOfBlocksPerColumn() != 1 ||
        bits == 0 || bits % 8 != 0 || subheader.getPixelValueType() != "INT" ||
        representationOf(subheader) == "RGB/LUT") {
        return false;
    }
    const std::string compression = subheader.getImageCompression();
    if (compression == "NC") return decodeUncompressed(image, subheader, data.bytes());
    if (compression == "NM") {
        // In this library's form of the subheader, the samples may come without a mask table.
        const bool isBare =
            !subheader._hasStandardForm && holdsOnlySamples(subheader, data.bytes());
        // A damaged table gives an empty block, which `decodeUncompressed` refuses as incomplete.
        return decodeUncompressed(image, subheader,
                                  isBare ? data.bytes() : blockBehindMask(data.bytes()));
    }

    // No table can begin as the streams do: its first number would point 4 GiB ahead.
    const bool isMasked =
        compression.starts_with('M') && data.size() != 0 && data.bytes()[0] != 0xFF;
    // With M3, data that begin with 0xFF go to the decoder whole; otherwise the stream begins
    // where the table says.
    const ByteSpan stream = isMasked ? blockBehindMask(data.bytes()) : data.bytes();
    if (compression == "C8" || compression == "M8") return decodeJpeg2000(image, subheader, stream);
    for (const char* jpeg : {"C3", "M3", "C5", "M5", "I1"}) {
        if (compression == jpeg) return decodeJpeg(image, subheader, stream);
    }
    return false;
}

}  // namespace quarnel::nitf
