/*
 * Decodes the first picture of a GIF into an RGB image. decode walks the header and the extensions
 * up to that picture; readPicture gathers its data blocks, expands their codes to colour indexes
 * and looks these up in the picture's own colour table or, without one, the file's. Sizes and
 * indexes are checked before the image gets its size, so damaged data is refused before the image
 * is touched.
 */
#include "core/src/gis/maps/Gif.h"

#include <algorithm>
#include <optional>
#include <span>
#include <vector>

#include "core/src/image/files/Endpoints.h"

// Section numbers are those of "Graphics Interchange Format, Version 89a".
namespace quarnel::gis::maps {
namespace {

using bytes::ByteReader;
using imagefiles::Bytes;
using imagefiles::ByteSpan;

constexpr std::uint8_t kExtensionIntroducer = 0x21;
constexpr std::uint8_t kImageSeparator = 0x2C;
constexpr std::uint8_t kHasColourTable = 0x80;
constexpr std::uint8_t kInterlaced = 0x40;
constexpr unsigned int kWidestCode = 12;
constexpr std::size_t kMostPixels = std::size_t{1} << 26;

unsigned int readWord(ByteReader& input) {
    // Low byte first. The separate statement matters, as the operands of | are evaluated in no
    // fixed order.
    const unsigned int low = input.u8();
    return low | input.u8() << 8;
}

ByteSpan readColourTable(ByteReader& input, std::uint8_t flags) {
    // The low three bits n stand for 2 << n colours of three bytes each: 0 gives 6 bytes, 7 gives
    // 768.
    return flags & kHasColourTable ? input.bytes(3 * (2u << (flags & 7))) : ByteSpan();
}

/// Section 15.
Bytes readSubBlocks(ByteReader& input) {
    Bytes data;
    while (const std::size_t length = input.u8()) {
        const ByteSpan block = input.bytes(length);
        data.insert(data.end(), block.begin(), block.end());
    }
    return data;
}

/// Codes of varying width, lowest bit first.
class CodeReader {
public:
    explicit CodeReader(ByteSpan data) : _input(data) {}

    std::optional<unsigned int> next(unsigned int width) {
        // New bytes go in above the bits left over: with width 3, the byte 0x8C yields 4, then 1,
        // and the two bits left, 10, become the low bits of the third code.
        for (; _count < width; _count += 8) _bits |= _input.u8() << _count;
        const unsigned int code = _bits & ((1u << width) - 1);
        _bits >>= width;
        _count -= width;
        return _input.ok() ? std::optional(code) : std::nullopt;
    }

private:
    ByteReader _input;
    unsigned int _bits = 0;
    unsigned int _count = 0;
};

/// Appendix F. Gives fewer than `count` colour indexes when the data is damaged.
Bytes expand(ByteSpan data, unsigned int rootWidth, std::size_t count) {
    // Each entry of the table is an earlier string and the pixel after it, so a run of the output.
    struct Run {
        std::size_t start;
        std::size_t length;
    };
    const unsigned int clearCode = 1u << rootWidth, firstEntry = clearCode + 2;
    std::vector<Run> table;
    std::optional<Run> previous;
    unsigned int width = rootWidth + 1;
    Bytes pixels;
    for (CodeReader codes(data); pixels.size() < count;) {
        const auto code = codes.next(width);
        if (!code || *code == clearCode + 1) break;
        if (*code == clearCode) {
            table.clear();
            previous.reset();
            width = rootWidth + 1;
            continue;
        }
        if (previous && firstEntry + table.size() < 1u << kWidestCode) {
            // The pixel after the previous string is the first one of the string about to be
            // written, so the run reaches one pixel past the present end of the output until this
            // code is expanded.
            table.push_back({previous->start, previous->length + 1});
            // With a root width of 2 the entries start at 6, so the second one, code 7, is the
            // last of 3 bits and the next code is read with 4. At 12 bits the width stays.
            if (firstEntry + table.size() == 1u << width && width < kWidestCode) ++width;
        }
        const std::size_t start = pixels.size();
        if (*code < clearCode) {
            pixels.push_back(static_cast<std::uint8_t>(*code));
        } else if (*code - firstEntry < table.size()) {
            const Run run = table[*code - firstEntry];
            // Copied pixel by pixel, because the run may overlap what is being written: after the
            // single pixel 1, code 6 with root width 2 is the run of length 2 from 0, whose second
            // pixel is the one just copied.
            for (std::size_t i = 0; i < run.length; ++i) pixels.push_back(pixels[run.start + i]);
        } else {
            break;
        }
        previous = Run{start, pixels.size() - start};
    }
    return pixels;
}

/// The rows in the order in which they are stored (appendix E).
std::vector<unsigned int> orderRows(unsigned int height, bool interlaced) {
    std::vector<unsigned int> rows;
    const auto addPass = [&](unsigned int first, unsigned int step) {
        for (unsigned int row = first; row < height; row += step) rows.push_back(row);
    };
    addPass(0, interlaced ? 8 : 1);
    if (interlaced) {
        // Height 10 gives the rows 0 8, 4, 2 6, 1 3 5 7 9.
        for (const unsigned int first : {4, 2, 1}) addPass(first, 2 * first);
    }
    return rows;
}

/// Sections 20 to 22.
bool readPicture(Image& image, ByteReader& input, ByteSpan globalColours) {
    input.skip(4);  // its place on the screen
    const unsigned int width = readWord(input), height = readWord(input);
    const std::uint8_t flags = input.u8();
    const ByteSpan colours =
        flags & kHasColourTable ? readColourTable(input, flags) : globalColours;
    const unsigned int rootWidth = input.u8();
    const Bytes data = readSubBlocks(input);
    const std::size_t count = std::size_t{width} * height;
    if (!input.ok() || rootWidth < 2 || rootWidth > 8 || count == 0 || count > kMostPixels) {
        return false;
    }
    const Bytes pixels = expand(data, rootWidth, count);
    // Tables hold whole triples, so an index fits if three times its value is below the size: with
    // 4 colours, 12 bytes, 3 passes and 4 fails. A missing table is empty and refuses every index.
    if (pixels.size() < count || 3u * std::ranges::max(pixels) >= colours.size() ||
        !image.setParameters({width, height}, Image::RGB24, Image::TOP_LEFT)) {
        return false;
    }
    auto pixel = pixels.begin();
    for (const unsigned int y : orderRows(height, flags & kInterlaced)) {
        for (unsigned int x = 0; x < width; ++x) {
            const ByteSpan colour = colours.subspan(3 * *pixel++, 3);
            image.setRGB(x, y, colour[0], colour[1], colour[2]);
        }
    }
    return true;
}

bool decode(Image& image, ByteReader& input) {
    if (input.text(3) != "GIF") return false;
    input.skip(7);  // the version and the screen's size
    const std::uint8_t flags = input.u8();
    input.skip(2);  // the background and the aspect ratio
    const ByteSpan colours = readColourTable(input, flags);
    std::uint8_t introducer;
    while ((introducer = input.u8()) == kExtensionIntroducer) {
        input.skip(1);  // its label
        readSubBlocks(input);
    }
    return introducer == kImageSeparator && readPicture(image, input, colours);
}

}  // namespace

bool readGIF(Image& image, Buffer& data) {
    return imagefiles::decodeFrom(data, [&](ByteReader& input) { return decode(image, input); });
}

}  // namespace quarnel::gis::maps
