#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// Whole-file and byte helpers. All throw on failure, which fails the calling test.
namespace quarnel::test {

using Bytes = std::vector<std::uint8_t>;

Bytes readFile(const std::string& path);
std::string readText(const std::string& path);
void writeFile(const std::string& path, std::span<const std::uint8_t> bytes);
void writeText(const std::string& path, std::string_view text);

/// "06 0e2B" gives {0x06, 0x0E, 0x2B}.
Bytes fromHex(std::string_view text);
/// Lower case, without spaces.
std::string toHex(std::span<const std::uint8_t> bytes);
Bytes randomBytes(std::size_t count, std::uint32_t seed);

/// The absolute path of a file of the checkout, such as "tests/core/src/base/peer.py".
std::string sourcePath(std::string_view relative);
/// The absolute path of a file of this build, such as "bin/read_stream".
std::string buildPath(std::string_view relative);

}  // namespace quarnel::test
