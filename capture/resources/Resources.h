#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace Fenra {

/// A file that is built into the program. This folder's CMakeLists.txt lists them.
struct VResource {
    std::string_view Name;
    std::string_view Content;
};

std::span<const VResource> EmbeddedResources();

/// The bytes of the embedded file ":name" or ":/name", which last as long as the program.
std::optional<std::string_view> FindResource(std::string_view path);

/// The whole of an embedded file if `path` begins with a colon, and otherwise of a file on disk.
/// Nothing when it cannot be read.
std::optional<std::string> ReadResourceOrFile(const std::string& path);

}  // namespace Fenra
