/*
 * Connects the image codecs to buffers and files. Decoders read from a copy of the data in memory,
 * and a buffer's read offset moves on only when they succeed. Encoders write to memory first, and
 * the result goes to its destination once it is complete. SourceRows gives encoders an image in
 * the colour space they ask for.
 */
#include "core/src/image/files/Endpoints.h"

#include <algorithm>
#include <exception>
#include <fstream>

#include "core/src/image/Planes.h"
#include "libs/checks/Guarded.h"
#include "quarnel/base/Buffer.h"

namespace quarnel::imagefiles {

bool decodeFrom(Buffer& buffer, const Decoder& decode, unsigned int limit) {
    return checks::guarded([&] {
        // Capped at INT_MAX because the result of `peek` is compared as an int.
        const auto length = std::min({buffer.getLength(), limit, unsigned{INT_MAX}});
        Bytes data(length);
        if (length == 0 || buffer.peek(data.data(), length) != static_cast<int>(length)) {
            return false;
        }
        bytes::ByteReader reader(data);
        // The offset advances by what the decoder has used, not by what was copied, so data after
        // the image stays readable.
        return decode(reader) &&
               buffer.seek(buffer.getReadOffset() + static_cast<unsigned int>(reader.position()));
    });
}

bool decodeFrom(Buffer& buffer, Measure measure, const Decoder& decode, unsigned int limit) {
    return checks::guarded([&] {
        const std::uint64_t available = std::min({buffer.getLength(), limit, unsigned{INT_MAX}});
        // Measures the first 1024 bytes, then 4096, 16384 and so on, for as long as `measure`
        // gives no answer. Windows that reach the available length are left to the full decode
        // below, as are short buffers.
        for (std::uint64_t window = 1024; window < available; window *= 4) {
            Bytes start(window);
            buffer.peek(start.data(), static_cast<unsigned int>(window));
            if (const auto length = measure(start)) {
                return decodeFrom(buffer, decode,
                                  static_cast<unsigned int>(std::min(*length, available)));
            }
        }
        return decodeFrom(buffer, decode, limit);
    });
}

bool decodeFrom(const std::string& fileName, const Decoder& decode) {
    return checks::guarded([&] {
        // Opened at its end, so that the position is the length. If opening fails, the position is
        // -1 and the check below refuses it along with empty files.
        std::ifstream file(fileName, std::ios::binary | std::ios::ate);
        const std::streamoff length = file.tellg();
        if (length <= 0 || length > UINT_MAX) return false;
        Bytes data(static_cast<std::size_t>(length));
        bytes::ByteReader reader(data);
        return file.seekg(0).read(reinterpret_cast<char*>(data.data()), length) && decode(reader);
    });
}

bool encodeInto(Buffer& buffer, const Encoder& encode) {
    return checks::guarded([&] {
        Bytes data;
        // Nothing is appended unless encoding has succeeded.
        return encode(data) && codecs::appendBytes(buffer, data);
    });
}

bool encodeInto(const std::string& fileName, const Encoder& encode) {
    return checks::guarded([&] {
        Bytes data;
        if (!encode(data)) return false;
        // Opening empties an existing file, so it must wait until encoding has succeeded.
        std::ofstream file(fileName, std::ios::binary);
        file.write(reinterpret_cast<const char*>(data.data()), std::ssize(data));
        // Closing writes out what is still buffered, so errors from that show in `good` too.
        file.close();
        return file.good();
    });
}

// Since it is noexcept, a failed allocation in `insert` has to end inside `guarded` and become a
// result.
bool append(Bytes& out, const void* data, std::size_t length) noexcept {
    return checks::guarded([&] {
        const auto* first = static_cast<const std::uint8_t*>(data);
        out.insert(out.end(), first, first + length);
        return true;
    });
}

// An image that already fits is referred to and not copied, so it must outlive this object.
// `_image` is not set for an empty image or a failed conversion, which callers must check before
// they use the rows.
SourceRows::SourceRows(const Image& image, Image::ColorSpaceEnum colorSpace) {
    if (planes::isEmpty(image)) return;
    if (image.getColorSpace() == colorSpace) {
        _image = &image;
    } else if (image.convert(_converted, colorSpace)) {
        _image = &_converted;
    }
}

// Counts rows from the top whatever the origin: in a bottom-up image of 10 rows, 0 gives row 9.
// `y` must be less than the height.
const unsigned char* SourceRows::fromTop(unsigned int y) const {
    return planes::row(*_image,
                       _image->getOrigin() == Image::TOP_LEFT ? y : _image->getHeight() - 1 - y);
}

}  // namespace quarnel::imagefiles
