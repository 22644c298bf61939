#pragma once

#include <climits>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "core/src/codecs/stream/BufferBytes.h"
#include "libs/bytes/ByteReader.h"
#include "quarnel/image/Image.h"

/// What the image formats share. Each decodes from and encodes to contiguous bytes; these functions
/// bring the bytes from and to a buffer or a file, and turn a lack of memory into false.
namespace quarnel::imagefiles {

using codecs::Bytes;
using codecs::ByteSpan;

using Decoder = std::function<bool(bytes::ByteReader&)>;
/// The length of the file that the bytes begin with, which may exceed theirs; nothing while they
/// are too few to tell.
using Measure = std::optional<std::uint64_t> (*)(ByteSpan);
using Encoder = std::function<bool(Bytes&)>;

/// Offers at most `limit` unread bytes. Those that a successful decoder has read are consumed.
bool decodeFrom(Buffer& buffer, const Decoder& decode, unsigned int limit = UINT_MAX);
/// The same, but offers no more than one file, so that the cost does not depend on what follows.
bool decodeFrom(Buffer& buffer, Measure measure, const Decoder& decode,
                unsigned int limit = UINT_MAX);
bool decodeFrom(const std::string& fileName, const Decoder& decode);

/// Nothing is written, and no file is touched, unless the encoder succeeds.
bool encodeInto(Buffer& buffer, const Encoder& encode);
bool encodeInto(const std::string& fileName, const Encoder& encode);

/// Appends without throwing, as a callback from a C library must.
bool append(Bytes& out, const void* data, std::size_t length) noexcept;

/// How many pixels a file of a given length can plausibly hold. A header that claims more is
/// refused before anything is allocated for it.
struct PixelBudget {
    std::uint64_t always;
    std::uint64_t perByte;

    bool allows(std::uint64_t width, std::uint64_t height, std::size_t fileLength) const {
        return width * height <= always + perByte * fileLength;
    }
};

/// The picture that a writer encodes: an image, converted first if the format needs that.
class SourceRows {
public:
    SourceRows(const Image& image, Image::ColorSpaceEnum colorSpace);

    /// False for an empty image or a failed conversion.
    explicit operator bool() const { return _image != nullptr; }
    const Image& image() const { return *_image; }
    /// Row `y`, counted from the top of the picture whatever the origin.
    const unsigned char* fromTop(unsigned int y) const;

private:
    Image _converted;
    const Image* _image = nullptr;
};

}  // namespace quarnel::imagefiles
