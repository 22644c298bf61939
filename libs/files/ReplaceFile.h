#pragma once

#include <cstddef>
#include <functional>
#include <iosfwd>
#include <span>
#include <string>

namespace quarnel::files {

/// Gives the file these contents, or throws `std::system_error` and leaves it as it was. An
/// existing file keeps its permissions, and its owner or else its group unless all may read and
/// write it; a symbolic link is followed. What a killed call left in the folder is removed.
void replaceFile(const std::string& fileName, std::span<const std::byte> contents);

/// The same with what `write` puts into a binary stream; its false is a failure, too. A device or
/// a pipe gets it directly.
void replaceFile(const std::string& fileName, const std::function<bool(std::ostream&)>& write);

}  // namespace quarnel::files
