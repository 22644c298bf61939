/*
 * Decodes one picture from memory and brings it to `BGR24`, choosing the colour conversion by
 * whether the data is a file or a bare codestream. The `Buffer` overloads take their bytes out and
 * pass them to the pointer overload, which does the work.
 */
#include "quarnel/thirdparty/mainconcept/jpeg2000/Decoder.h"

#include "plugins/j2kdecoder/Samples.h"
#include "plugins/support/Bytes.h"

namespace quarnel::thirdparty::mainconcept::jpeg2000 {
namespace {

// A codestream begins with the SOC marker, FF 4F, while a JP2 file begins with the length of its
// first box, whose first byte is 0.
constexpr std::uint8_t kMarkerPrefix = 0xFF;

}  // namespace

bool Decoder::initialize() {
    _initialized = true;
    return true;
}

bool Decoder::decode(Image& image, Buffer& data) {
    return decode(image, data, data.getLength());
}

bool Decoder::decode(Image& image, Buffer& data, unsigned int length) {
    if (!_initialized) return false;
    const auto bytes = plugins::takeBytes(data, length);
    return bytes && decode(image, bytes->data(), length);
}

bool Decoder::decode(Image& image, const unsigned char* data, unsigned int length) {
    if (!_initialized || !data || length == 0) return false;
    // `readJPEG2000` reads from a `Buffer`, hence the copy. Decoding into a local image leaves
    // `image` alone when reading fails.
    Buffer stream(length);
    Image decoded;
    if (!plugins::writeBytes(stream, {data, length}) || !decoded.readJPEG2000(stream, length)) {
        return false;
    }
    // A file says that its samples are sYCC. A codestream alone is one of video.
    const bool isFile = data[0] != kMarkerPrefix;
    return decoded.isYUV() && isFile ? plugins::convertSYCC(decoded, image)
                                     : decoded.convert(image, Image::BGR24);
}

}  // namespace quarnel::thirdparty::mainconcept::jpeg2000
