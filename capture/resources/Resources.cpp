/*
 * Finds embedded files by name and reads disk files whole; a leading colon chooses the embedded
 * ones, without falling back to the disk.
 */
#include "capture/resources/Resources.h"

#include <array>
#include <filesystem>
#include <fstream>

namespace Fenra {
namespace {

std::optional<std::string> ReadFile(const std::string& path) {
    // A device or a pipe may never end.
    std::error_code error;
    if (!std::filesystem::is_regular_file(path, error)) return std::nullopt;

    std::ifstream file(path, std::ios::binary);
    std::string content;
    std::array<char, 16384> block;
    // A short last block fails the read but still counts: 20000 bytes arrive as 16384, then 3616,
    // then 0, which ends the loop.
    while (file.read(block.data(), block.size()).gcount() > 0) {
        content.append(block.data(), static_cast<std::size_t>(file.gcount()));
    }
    // A file that did not open never reaches its end and gives nothing; an empty one gives an
    // empty string.
    if (file.bad() || !file.eof()) return std::nullopt;
    return content;
}

}  // namespace

std::optional<std::string_view> FindResource(std::string_view path) {
    if (!path.starts_with(':')) return std::nullopt;
    path.remove_prefix(path.starts_with(":/") ? 2 : 1);
    for (const VResource& resource : EmbeddedResources()) {
        if (resource.Name == path) return resource.Content;
    }
    return std::nullopt;
}

std::optional<std::string> ReadResourceOrFile(const std::string& path) {
    if (!path.starts_with(':')) return ReadFile(path);
    return std::optional<std::string>(FindResource(path));
}

}  // namespace Fenra
