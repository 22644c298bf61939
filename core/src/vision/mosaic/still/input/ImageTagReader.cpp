/*
 * Finds tags in one directory of a TIFF block and turns their bytes into text, integers and
 * fractions. The constructor goes from the header to the first directory, and getDirectory copies
 * the reader to look at another one in the same bytes. The typed getters rest on getNumbers, which
 * searches the entries anew at each call. The bytes are not copied, so they must outlive the
 * reader and its copies.
 */
#include "core/src/vision/mosaic/still/input/ImageTagReader.h"

#include <algorithm>
#include <ostream>

#include "libs/bytes/ByteReader.h"

// The layout is that of TIFF 6.0, section 2.
namespace quarnel::vision::sim {
namespace {

enum FieldType : std::uint32_t {
    kByte = 1,
    kAscii = 2,
    kShort = 3,
    kLong = 4,
    kRational = 5,
    kOffset = 13
};

// The tag takes bytes 0 and 1, the type 2 and 3, the count 4 to 7, and the value or its offset 8
// to 11.
constexpr std::size_t kEntryLength = 12;

template <class Values>
auto firstOf(const Values& values) {
    return values.empty() ? std::nullopt : std::optional(values.front());
}

template <class Reader>
std::uint32_t readAt(std::string_view bytes, std::size_t offset, std::size_t width) {
    Reader reader(reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size());
    reader.seek(offset);
    return width == 1 ? reader.u8() : width == 2 ? reader.u16() : reader.u32();
}

}  // namespace

ImageTagReader::ImageTagReader(std::string_view bytes) : _bytes(bytes) {
    constexpr std::uint32_t kMagic = 42;
    // Without the magic number the directory stays 0, so the getters find nothing.
    if (readNumber(2, 2) == kMagic) _directory = readNumber(4, 4);
}

std::uint32_t ImageTagReader::readNumber(std::size_t offset, std::size_t width) const {
    return _bytes.starts_with("II") ? readAt<bytes::LittleEndianReader>(_bytes, offset, width)
                                    : readAt<bytes::ByteReader>(_bytes, offset, width);
}

std::vector<std::size_t> ImageTagReader::getEntries() const {
    const std::size_t count = _directory == 0 ? 0 : readNumber(_directory, 2);
    // Only entries that fit whole are kept. For a directory at 8 with a count of 3, in 40 bytes,
    // the end is 40 rather than 46, which leaves those at 10 and 22.
    const std::size_t end = std::min(_directory + 2 + count * kEntryLength, _bytes.size());
    std::vector<std::size_t> entries;
    for (std::size_t at = _directory + 2; at + kEntryLength <= end; at += kEntryLength) {
        entries.push_back(at);
    }
    return entries;
}

std::vector<std::uint32_t> ImageTagReader::getNumbers(Tag tag, std::uint32_t type,
                                                      std::size_t width, std::size_t parts) const {
    for (const std::size_t entry : getEntries()) {
        if (Tag(readNumber(entry, 2)) != tag || readNumber(entry + 2, 2) != type) continue;
        const std::size_t length = readNumber(entry + 4, 4) * parts * width;
        // Up to 4 bytes stand in the entry itself, as one short does. Three rationals take 3 * 2 *
        // 4 = 24, so the entry holds their offset.
        const std::size_t start = length <= 4 ? entry + 8 : readNumber(entry + 8, 4);
        if (start + length > _bytes.size()) break;
        std::vector<std::uint32_t> numbers;
        for (std::size_t at = start; at < start + length; at += width) {
            numbers.push_back(readNumber(at, width));
        }
        return numbers;
    }
    return {};
}

ImageTagReader ImageTagReader::getDirectory(Tag tag) const {
    ImageTagReader reader = *this;
    // With neither type the directory becomes 0, and the copy finds nothing.
    reader._directory = firstOf(getNumbers(tag, kLong, 4))
                            .value_or(firstOf(getNumbers(tag, kOffset, 4)).value_or(0));
    return reader;
}

std::optional<std::string> ImageTagReader::getString(Tag tag) const {
    const std::vector<std::uint32_t> text = getNumbers(tag, kAscii, 1);
    if (text.empty()) return std::nullopt;
    // Text without a final zero is taken whole. Text that starts with one gives an empty string,
    // not nothing.
    return std::string(text.begin(), std::ranges::find(text, 0U));
}

std::optional<char> ImageTagReader::getChar(Tag tag) const {
    return firstOf(getString(tag).value_or(""));
}

std::optional<int> ImageTagReader::getByte(Tag tag) const {
    return firstOf(getNumbers(tag, kByte, 1));
}

std::optional<int> ImageTagReader::getShort(Tag tag) const {
    return firstOf(getNumbers(tag, kShort, 2));
}

std::optional<int> ImageTagReader::getPixels(Tag tag) const {
    const std::vector<std::uint32_t> pixels = getNumbers(tag, kLong, 4);
    return pixels.empty() ? getShort(tag) : std::optional<int>(pixels.front());
}

std::optional<double> ImageTagReader::getRational(Tag tag) const {
    return firstOf(getRationals(tag));
}

std::vector<double> ImageTagReader::getRationals(Tag tag) const {
    const std::vector<std::uint32_t> terms = getNumbers(tag, kRational, 4, 2);
    std::vector<double> values;
    // Terms come in pairs, so i + 1 is in range. Stopping rather than skipping keeps each value at
    // its place in the list.
    for (std::size_t i = 0; i < terms.size() && terms[i + 1] != 0; i += 2) {
        values.push_back(static_cast<double>(terms[i]) / terms[i + 1]);
    }
    return values;
}

void ImageTagReader::dump(std::ostream& stream) const {
    for (const std::size_t entry : getEntries()) {
        stream << std::to_string(readNumber(entry, 2)) << '\n';
    }
}

}  // namespace quarnel::vision::sim
