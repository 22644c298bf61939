// JPEG and JPEG 2000 blocks, and the mask table that may precede any block.

#include <algorithm>

#include "core/src/image/Planes.h"
#include "core/src/image/files/Jpeg.h"
#include "core/src/image/files/Jpeg2000.h"
#include "core/src/image/files/Jpeg2000Screening.h"
#include "core/src/nitf/segments/ImageDecoding.h"
#include "libs/bytes/ByteReader.h"

namespace quarnel::nitf {
namespace {

using bytes::ByteReader;
using imagefiles::JpegHeader;

/// Whether a stream of that many components is the picture itself: not one band of several, nor
/// indices into a palette.
bool isWholePicture(const ImageSubheader& subheader, unsigned int components) {
    return (components == 1 || components == 3) && components == subheader.getNumberOfBands() &&
           representationOf(subheader) != "RGB/LUT";
}

/// Cuts off the block's padding. A stream smaller than the image, as "I1" has, is refused.
template <class Decoder>
bool decodeSignificant(Image& image, const ImageSubheader& subheader, const Size& coded,
                       Decoder decode) {
    const Size size = significantSize(subheader);
    if (coded == size) return decode(image);
    Image block;
    return size.getWidth() <= coded.getWidth() && size.getHeight() <= coded.getHeight() &&
           decode(block) && block.clip(image, 0, 0, size);
}

/// Fill bytes may precede any marker, the first too.
ByteSpan withoutFill(ByteSpan stream) {
    while (ByteReader(stream).u16() == 0xFFFF) stream = stream.subspan(1);
    return stream;
}

/// Whether NITF's application segment, which libjpeg does not know, says that the stream is RGB.
bool claimsRgb(ByteSpan stream) {
    ByteReader in(stream);
    return in.u32() == 0xFFD8FFE6 && in.skip(2) && in.text(4) == "NITF" && in.skip(13) &&
           in.u8() == ImageSubheader::RGB;
}

/// The size of a codestream whose components are what the subheader says, from its SIZ marker
/// segment (ISO/IEC 15444-1, A.5.1).
std::optional<Size> matchingCodestreamSize(const ImageSubheader& subheader, ByteSpan stream) {
    constexpr std::uint8_t kStart[] = {0xFF, 0x4F, 0xFF, 0x51};
    ByteReader in(ByteSpan(std::ranges::search(stream, kStart).end(), stream.end()));
    in.skip(4);  // length and capabilities
    const std::uint32_t right = in.u32();
    const std::uint32_t bottom = in.u32();
    const std::uint32_t left = in.u32();
    const std::uint32_t top = in.u32();
    in.skip(16);  // tiles
    const unsigned int components = in.u16();
    if (!isWholePicture(subheader, components)) return std::nullopt;

    // Apart from samples of 16 bits, the decoder keeps the top eight bits of the stream's
    // precision, not of ABPP.
    const unsigned int bits = std::max(subheader.getActualBitsPerPixelPerBand(), 8U);
    const unsigned int precision = in.peek() + 1U;
    for (unsigned int component = 0; component < components; ++component) {
        const bool isAlike = in.u8() + 1U == precision &&
                             (std::max(precision, 8U) == bits || (precision == 16 && bits < 16));
        const bool isSubsampled = in.u16() != 0x0101;
        if (!isAlike || isSubsampled) return std::nullopt;
    }
    return Size(right - left, bottom - top);
}

/// Takes the three components of a bare codestream, which come as RGB, for the luma and chroma that
/// the subheader's bands are; in the usual order unless it names another.
bool splitYCbCr(Image& image, const ImageSubheader& subheader) {
    Image samples;
    if (!image.copy(samples) ||
        !image.setParameters(samples.getSize(), Image::YUV444, Image::TOP_LEFT)) {
        return false;
    }
    std::vector<unsigned int> order = bandsNamed(subheader, {"Y", "Cb", "Cr"});
    if (order.empty()) order = {0, 1, 2};
    for (unsigned int plane = 0; plane < order.size(); ++plane) {
        for (unsigned int y = 0; y < image.getHeight(); ++y) {
            const std::uint8_t* in = planes::row(samples, y) + order[plane];
            std::uint8_t* out = planes::row(image, y, plane);
            for (unsigned int x = 0; x < image.getWidth(); ++x) out[x] = in[3 * x];
        }
    }
    return true;
}

}  // namespace

// MIL-STD-2500C, table A-3(A).
ByteSpan blockBehindMask(ByteSpan data) {
    ByteReader in(data);
    const std::uint64_t blocksOffset = in.u32();
    const unsigned int blockRecordLength = in.u16();
    const unsigned int padRecordLength = in.u16();
    in.skip((in.u16() + 7) / 8);  // the value of pad pixels, which the block holds like any other
    // A block that is left out has the offset 0xFFFFFFFF, which lies beyond the data.
    const std::uint64_t start = blocksOffset + (blockRecordLength != 0 ? in.u32() : 0);
    in.skip(padRecordLength);
    const auto isRecordLength = [](unsigned int length) { return length == 0 || length == 4; };
    if (!isRecordLength(blockRecordLength) || !isRecordLength(padRecordLength) ||
        blocksOffset < in.position()) {
        return {};
    }
    return in.seek(start) ? in.rest() : ByteSpan();
}

bool decodeJpeg(Image& image, const ImageSubheader& subheader, ByteSpan block) {
    const ByteSpan stream = withoutFill(block);
    const std::optional<JpegHeader> header = imagefiles::readJpegHeader(stream);
    if (!header || header->colors == JpegHeader::Colors::Other ||
        (header->colors == JpegHeader::Colors::YCbCr && claimsRgb(stream))) {
        return false;
    }
    return isWholePicture(subheader, header->colors == JpegHeader::Colors::Grey ? 1 : 3) &&
           decodeSignificant(image, subheader, header->size, [&](Image& target) {
               return imagefiles::decodeIntactJpeg(target, stream);
           });
}

bool decodeJpeg2000(Image& image, const ImageSubheader& subheader, ByteSpan block) {
    const std::optional<Size> size = matchingCodestreamSize(subheader, block);
    if (!size) return false;
    const unsigned int bits = std::max(subheader.getActualBitsPerPixelPerBand(), 8U);
    const bool isYCbCr =
        representationOf(subheader) == "YCbCr601" && subheader.getNumberOfBands() == 3;
    const bool isBare = imagefiles::isRawCodestream(block);
    return decodeSignificant(image, subheader, *size, [&](Image& target) {
        return imagefiles::decodeJpeg2000(target, block, bits) &&
               (!isYCbCr || target.isYUV() || (isBare && splitYCbCr(target, subheader)));
    });
}

}  // namespace quarnel::nitf
