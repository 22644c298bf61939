#pragma once

#include <algorithm>
#include <initializer_list>
#include <string>
#include <vector>

#include "core/src/codecs/stream/BufferBytes.h"
#include "quarnel/base/StringUtilities.h"
#include "quarnel/nitf/ImageSubheader.h"

// Decoding the one block of an image. Each decoder is false where pixels are missing.
namespace quarnel::nitf {

using codecs::ByteSpan;

bool decodeUncompressed(Image& image, const ImageSubheader& subheader, ByteSpan block);
bool decodeJpeg(Image& image, const ImageSubheader& subheader, ByteSpan block);
bool decodeJpeg2000(Image& image, const ImageSubheader& subheader, ByteSpan block);

/// Whether `data` has exactly the length of the uncompressed block.
bool holdsOnlySamples(const ImageSubheader& subheader, ByteSpan data);

/// The data from the block's start on; empty when the mask table is damaged or leaves the block
/// out.
ByteSpan blockBehindMask(ByteSpan data);

/// For each colour in turn, the band that IREPBAND gives its name, and then the remaining bands.
/// Empty unless every colour has one.
std::vector<unsigned int> bandsNamed(const ImageSubheader& subheader,
                                     std::initializer_list<const char*> colors);

/// NCOLS and NROWS.
inline Size significantSize(const ImageSubheader& subheader) {
    return {subheader.getNumberOfSignificantColumnsInImage(),
            subheader.getNumberOfSignificantRowsInImage()};
}

/// NPPBH and NPPBV, which 0000 or a forgotten field leaves to NCOLS and NROWS.
inline Size blockSize(const ImageSubheader& subheader) {
    const Size size = significantSize(subheader);
    return {std::max(subheader.getNumberOfPixelsPerBlockHorizontal(), size.getWidth()),
            std::max(subheader.getNumberOfPixelsPerBlockVertical(), size.getHeight())};
}

/// IREP, without its padding.
inline std::string representationOf(const ImageSubheader& subheader) {
    return StringUtilities::trimRight(subheader.getImageRepresentation());
}

}  // namespace quarnel::nitf
