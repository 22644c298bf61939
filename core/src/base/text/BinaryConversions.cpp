#include <algorithm>
#include <array>
#include <string_view>
#include <utility>

#include "core/src/base/text/Hex.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/base/ConversionUtilities.h"

namespace quarnel {

namespace {

using Bytes = std::vector<unsigned char>;

constexpr std::string_view kBase64Alphabet =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr char kPad = '=';
constexpr std::size_t kBytesInLine = 57;  // 76 characters

/// The six bits of each character; -1 for those that are skipped.
constexpr auto kBase64Values = [] {
    std::array<signed char, 256> values{};
    values.fill(-1);
    for (signed char value = 0; value < 64; ++value) values[kBase64Alphabet[value]] = value;
    values[kPad] = 0;
    return values;
}();

bool peekUnread(const Buffer& buffer, Bytes& bytes) {
    const unsigned int length = buffer.getLength();
    bytes.resize(length);
    return length == 0 || std::cmp_equal(buffer.peek(bytes.data(), length), length);
}

bool appendAll(Buffer& buffer, const Bytes& bytes) {
    return bytes.empty() ||
           std::cmp_equal(buffer.write(bytes.data(), static_cast<unsigned int>(bytes.size())),
                          bytes.size());
}

}  // namespace

bool ConversionUtilities::convertBinaryToBase64(std::string& out, const Buffer& in,
                                                const std::string& separator) {
    out.clear();
    Bytes bytes;
    return peekUnread(in, bytes) && convertBinaryToBase64(out, bytes, separator);
}

bool ConversionUtilities::convertBinaryToBase64(std::string& out, const Bytes& in,
                                                const std::string& separator) {
    out.clear();
    out.reserve((in.size() + 2) / 3 * 4 + in.size() / kBytesInLine * separator.size());
    for (std::size_t start = 0; start < in.size(); start += 3) {
        if (start > 0 && start % kBytesInLine == 0) out += separator;
        const std::size_t count = std::min<std::size_t>(3, in.size() - start);
        unsigned int group = 0;
        for (std::size_t i = 0; i < count; ++i) group |= in[start + i] << (16 - 8 * i);
        for (std::size_t i = 0; i < 4; ++i) {
            out += i <= count ? kBase64Alphabet[group >> (18 - 6 * i) & 63] : kPad;
        }
    }
    return true;
}

bool ConversionUtilities::convertBase64ToBinary(Buffer& out, const std::string& text) {
    Bytes bytes;
    return convertBase64ToBinary(bytes, text) && appendAll(out, bytes);
}

bool ConversionUtilities::convertBase64ToBinary(Bytes& out, const std::string& text) {
    out.clear();
    out.reserve(text.size() / 4 * 3);
    unsigned int group = 0;
    int characters = 0;
    int pads = 0;
    for (const unsigned char character : text) {
        const int value = kBase64Values[character];
        if (value < 0) continue;
        group = group << 6 | static_cast<unsigned int>(value);
        pads += character == kPad;
        if (++characters < 4) continue;
        for (int i = 0; i < 3 - pads; ++i) {
            out.push_back(static_cast<unsigned char>(group >> (16 - 8 * i)));
        }
        characters = pads = 0;
    }
    return true;
}

bool ConversionUtilities::convertBinaryToHexadecimal(std::string& out, const Buffer& in) {
    out.clear();
    Bytes bytes;
    if (!peekUnread(in, bytes)) return false;
    out = hex::encode(bytes, hex::kUpperCase);
    return true;
}

bool ConversionUtilities::convertHexadecimalToBinary(Buffer& out, const std::string& text) {
    std::string_view digits = text;
    if (digits.starts_with("0x") || digits.starts_with("0X")) digits.remove_prefix(2);
    unsigned char byte = 0;
    for (; !digits.empty(); digits.remove_prefix(1)) {
        const int value = hex::valueOf(digits.front());
        if (value < 0) return false;
        byte = static_cast<unsigned char>(byte << 4 | value);
        const bool isLowNibble = digits.size() % 2 == 1;
        if (isLowNibble && out.write(&byte, 1) != 1) return false;
    }
    return true;
}

}  // namespace quarnel
