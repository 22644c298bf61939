/*
 * Reads and writes whole files, converts bytes to and from hexadecimal, and makes seeded random
 * bytes and absolute paths. The byte and text versions share one routine for each direction, and
 * files are opened in binary mode so that their content passes unchanged.
 */
#include "tests/support/Files.h"

#include <filesystem>
#include <fstream>
#include <random>
#include <stdexcept>

namespace quarnel::test {
namespace {

template <class Container>
Container readWhole(const std::string& path) {
    // Parentheses ask for this many zeros; braces would mean a list of two values. `file_size`
    // throws by itself when the file is missing.
    Container content(std::filesystem::file_size(path), 0);
    std::ifstream file(path, std::ios::binary);
    if (!file.read(reinterpret_cast<char*>(content.data()), std::ssize(content))) {
        throw std::runtime_error("cannot read " + path);
    }
    return content;
}

}  // namespace

Bytes readFile(const std::string& path) {
    return readWhole<Bytes>(path);
}

std::string readText(const std::string& path) {
    return readWhole<std::string>(path);
}

void writeFile(const std::string& path, std::span<const std::uint8_t> bytes) {
    writeText(path, {reinterpret_cast<const char*>(bytes.data()), bytes.size()});
}

void writeText(const std::string& path, std::string_view text) {
    std::ofstream file(path, std::ios::binary);
    // The flush brings a late write error, such as a full disk, to light here; the destructor
    // would swallow it.
    if (!(file << text).flush()) throw std::runtime_error("cannot write " + path);
}

Bytes fromHex(std::string_view text) {
    std::string digits(text);
    // Spaces go before the digits are paired, so they may stand anywhere, even inside a pair.
    std::erase_if(digits, [](char c) { return c == ' ' || c == '\n'; });
    if (digits.size() % 2 != 0) throw std::invalid_argument("odd number of hexadecimal digits");
    Bytes bytes;
    for (std::size_t i = 0; i < digits.size(); i += 2) {
        bytes.push_back(static_cast<std::uint8_t>(std::stoi(digits.substr(i, 2), nullptr, 16)));
    }
    return bytes;
}

std::string toHex(std::span<const std::uint8_t> bytes) {
    constexpr std::string_view kDigits = "0123456789abcdef";
    std::string text;
    // 0x2B gives digit 2 from its high half and digit 11, a 'b', from its low half.
    for (const std::uint8_t byte : bytes) text += {kDigits[byte >> 4], kDigits[byte & 15]};
    return text;
}

Bytes randomBytes(std::size_t count, std::uint32_t seed) {
    // The standard fixes this generator's sequence, so a seed gives the same bytes on every
    // platform.
    std::mt19937 random(seed);
    Bytes bytes(count);
    for (std::uint8_t& byte : bytes) byte = static_cast<std::uint8_t>(random());
    return bytes;
}

std::string sourcePath(std::string_view relative) {
    return QUARNEL_SOURCE_DIR "/" + std::string(relative);
}

std::string buildPath(std::string_view relative) {
    return QUARNEL_BUILD_DIR "/" + std::string(relative);
}

}  // namespace quarnel::test
