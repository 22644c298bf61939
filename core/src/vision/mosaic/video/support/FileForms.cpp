/*
 * Stores areas, images and tracking data in binary streams, and reads them back. Areas and
 * tracking pairs are records of fixed size that go through a byte buffer, while images have a text
 * header followed by bare rows of pixels. The readers build their result in a local object and
 * assign it to the output as the last step, which is how a failure leaves the output untouched.
 * New reading code should keep to that order.
 */
#include "core/src/vision/mosaic/video/support/FileForms.h"

#include <optional>
#include <string>

#include "core/src/vision/mosaic/video/support/ServerSideImage.h"
#include "core/src/vision/mosaic/video/support/VTrackingData.h"
#include "libs/bytes/ByteReader.h"
#include "libs/bytes/ByteWriter.h"
#include "libs/text/Number.h"

namespace Tarrow {
namespace {

using Bytes = std::vector<std::uint8_t>;
using quarnel::bytes::LittleEndianReader;
using quarnel::bytes::LittleEndianWriter;

// Four doubles of 8 bytes.
constexpr std::size_t kAreaSize = 32;
// Two timestamps and nine doubles: 2 * 8 + 9 * 8 = 88 bytes.
constexpr std::size_t kPairSize = 88;
constexpr int kLargestSide = 1 << 16;
constexpr std::size_t kLongestToken = 255;

bool write(IBinaryOutputStream& stream, const Bytes& bytes) {
    return stream.write(bytes.size(), bytes.data());
}

// A short read counts as a failure, though the bytes that did arrive have been consumed and
// written to the buffer.
bool read(IBinaryInputStream& stream, std::span<std::uint8_t> bytes) {
    return stream.read(bytes.size(), bytes.data()) == bytes.size();
}

/// Takes the white space that ends the token too. Empty when the input ends first.
std::string readToken(IBinaryInputStream& stream) {
    constexpr std::string_view kWhiteSpace = " \t\n\v\f\r";
    std::string token;
    bool inComment = false;
    // Reads single bytes so as not to run past the token: after the last header number, the next
    // byte is already a pixel. A '#' starts a comment, and the line end that closes it counts as
    // white space, so "64#x" and a newline give "64". A token of more than 255 characters gives an
    // empty result, which bounds the memory that bad input can take.
    for (char byte = 0; stream.read(1, &byte) == 1 && token.size() <= kLongestToken;) {
        inComment = byte == '#' || (inComment && byte != '\n' && byte != '\r');
        if (inComment) continue;
        if (kWhiteSpace.find(byte) == kWhiteSpace.npos) {
            token += byte;
        } else if (!token.empty()) {
            return token;
        }
    }
    return {};
}

std::optional<int> readNumber(IBinaryInputStream& stream) {
    const auto value = quarnel::parseNumber<int>(readToken(stream));
    // An empty optional compares as less than any number, so text that is not a number fails the
    // first test.
    return value >= 0 && value <= kLargestSide ? value : std::nullopt;
}

/// Memory is taken as the rows arrive, whatever the header claims.
template <int Channels>
Owned<IImageWrapper> readPixels(IBinaryInputStream& stream, int width, int height) {
    using Image = tic_image<std::uint8_t, Channels>;
    if (width == 0 || height == 0) return Owned<IImageWrapper>(new ServerSideImage(Image()));

    // Cannot overflow: readNumber allows at most 65536, and 65536 * 3 = 196,608.
    const int stride = width * Channels;
    Bytes pixels;
    for (int y = 0; y < height; ++y) {
        pixels.resize(pixels.size() + stride);
        if (!read(stream, std::span(pixels).last(stride))) return nullptr;
    }
    const Image rows(width, height, pixels.data(), stride);
    // `rows` is laid over `pixels`, which ends with this function, so the returned image needs a
    // clone.
    return Owned<IImageWrapper>(new ServerSideImage(rows.clone()));
}

}  // namespace

EResult serialize(const AreaRect& area, IBinaryOutputStream& stream) {
    Bytes bytes;
    LittleEndianWriter(bytes).f64(area.x).f64(area.y).f64(area.width).f64(area.height);
    return write(stream, bytes) ? ESuccess : EFailure;
}

EResult deserialize(AreaRect& area, IBinaryInputStream& stream) {
    std::uint8_t bytes[kAreaSize];
    if (!read(stream, bytes)) return EFailure;
    LittleEndianReader reader(bytes);
    // The braces matter: they guarantee that the four reads run from left to right, which
    // parentheses would not.
    const AreaRect stored{reader.f64(), reader.f64(), reader.f64(), reader.f64()};
    for (const double value : {stored.x, stored.y, stored.width, stored.height}) {
        // The negated test refuses NaN too, along with values beyond 65536 in either direction.
        if (!(std::abs(value) <= kLargestSide)) return EFailure;
    }
    area = stored;
    return ESuccess;
}

EResult serialize(const IImageWrapper& image, IBinaryOutputStream& stream) {
    const bool isGrey = image.getFormat() == IImageWrapper::EFormatLum;
    const std::string header = (isGrey ? "P5\n" : "P6\n") + std::to_string(image.getWidth()) + ' ' +
                               std::to_string(image.getHeight()) + "\n255\n";
    if (!stream.write(header.size(), header.data())) return EFailure;
    // A 64-bit `y` on the usual 64-bit platforms keeps `y * stride` from overflowing an int in
    // large images.
    for (std::ptrdiff_t y = 0; y < image.getHeight(); ++y) {
        const std::uint8_t* row = image.getData() + y * image.getStride();
        // Writes the pixels of the row without the padding that the stride may add, because the
        // reader expects rows packed end to end.
        if (!stream.write(image.getWidth() * (isGrey ? 1 : 3), row)) return EFailure;
    }
    return ESuccess;
}

EResult deserialize(Owned<IImageWrapper>& image, IBinaryInputStream& stream) {
    const std::string kind = readToken(stream);
    if (kind != "P5" && kind != "P6") return EFailure;
    const auto width = readNumber(stream);
    const auto height = readNumber(stream);
    const auto maximum = readNumber(stream);
    if (!width || !height || !maximum) return EFailure;

    // The stream now stands at the first pixel, since readToken has taken the single white space
    // after the maximum.
    auto stored = (kind == "P5" ? readPixels<1> : readPixels<3>)(stream, *width, *height);
    if (!stored) return EFailure;
    image = std::move(stored);
    return ESuccess;
}

EResult serialize(const ITrackingData& data, IBinaryOutputStream& stream) {
    // The pairs are reached through VTrackingData, so any other implementation is refused before a
    // byte is written.
    const auto* pairs = dynamic_cast<const VTrackingData*>(&data);
    if (!pairs) return EFailure;
    for (const auto& [first, second, H] : pairs->getEntries()) {
        Bytes bytes;
        LittleEndianWriter writer(bytes);
        writer.u64(first).u64(second);
        for (const double value : std::span(H.data(), H.size())) writer.f64(value);
        if (!write(stream, bytes)) return EFailure;
    }
    return ESuccess;
}

EResult deserialize(Owned<ITrackingData>& data, IBinaryInputStream& stream) {
    Owned<VTrackingData> pairs(new VTrackingData);
    // Stops at the first read that does not fill a record. An empty stream thus gives empty data
    // and success, and 200 bytes give two pairs, with 24 bytes left out.
    for (std::uint8_t bytes[kPairSize]; read(stream, bytes);) {
        LittleEndianReader reader(bytes);
        const Ticks first = reader.u64();
        const Ticks second = reader.u64();
        Homography H;
        for (double& value : std::span(H.data(), H.size())) value = reader.f64();
        pairs->add(first, second, H);
    }
    data = std::move(pairs);
    return ESuccess;
}

}  // namespace Tarrow
