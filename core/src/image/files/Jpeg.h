#pragma once

#include <optional>

#include "core/src/codecs/stream/BufferBytes.h"
#include "quarnel/image/Image.h"

// JPEG for the formats that embed its streams. Nothing here prints.
namespace quarnel::imagefiles {

struct JpegHeader {
    enum class Colors { Grey, Rgb, YCbCr, Other };

    Size size;
    Colors colors;
};

/// The application segment APP<number>.
struct JpegApplication {
    int number;
    codecs::ByteSpan data;
};

std::optional<JpegHeader> readJpegHeader(codecs::ByteSpan stream);

/// False for any damage.
bool decodeIntactJpeg(Image& image, codecs::ByteSpan stream);

/// The same, but false only for a stream that ends before its picture does.
bool decodeCompleteJpeg(Image& image, codecs::ByteSpan stream);

/// Appends a baseline stream, in which `application` takes the place of the JFIF segment.
bool encodeJpeg(codecs::Bytes& out, const Image& image, int quality,
                const std::optional<JpegApplication>& application = std::nullopt);

}  // namespace quarnel::imagefiles
