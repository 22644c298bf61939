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

/// Cuts off the block's padding.
template <class Decoder>
bool decodeSignificant(Image& image, const ImageSubheader& subheader, Decoder decode) {
    const Size size = significantSize(subheader);
    if (blockSize(subheader) == size) return decode(image);
    Image block;
    return decode(block) && block.clip(image, 0, 0,
                                       {std::min(size.getWidth(), block.getWidth()),
                                        std::min(size.getHeight(), block.getHeight())});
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
    // Otherwise it is one band of several.
    const unsigned int bands = header->colors == JpegHeader::Colors::Grey ? 1 : 3;
    return bands == subheader.getNumberOfBands() &&
           decodeSignificant(image, subheader, [&](Image& target) {
               return imagefiles::decodeIntactJpeg(target, stream);
           });
}

bool decodeJpeg2000(Image& image, const ImageSubheader& subheader, ByteSpan block) {
    // A codestream may be deeper than its samples, but the 8 bits of a new subheader say nothing.
    const bool statesBits = subheader.getNumberOfBitsPerPixelPerBand() > 8;
    const unsigned int bits =
        statesBits ? std::max(subheader.getActualBitsPerPixelPerBand(), 8U) : 32;
    const bool isYCbCr = representationOf(subheader) == "YCbCr601" &&
                         subheader.getNumberOfBands() == 3 && imagefiles::isRawCodestream(block);
    return decodeSignificant(image, subheader, [&](Image& target) {
        return imagefiles::decodeJpeg2000(target, block, 0, 0, bits) &&
               (!isYCbCr || target.isYUV() || splitYCbCr(target, subheader));
    });
}

}  // namespace quarnel::nitf
