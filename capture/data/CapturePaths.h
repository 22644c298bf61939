#pragma once

/// Finding capture files after a project has moved, possibly from another operating system.

#include <string>

namespace Fenra::CapturePaths {

/// False for a directory, and for whatever cannot be examined.
bool IsExistingFile(const std::string& path);

/// The file name of `storedPath`, which may use either separator, in the folder of `referencePath`.
std::string Beside(const std::string& referencePath, const std::string& storedPath);

/// For messages: in double quotes, with an ampersand before each quote and ampersand inside.
std::string Quoted(const std::string& path);

}  // namespace Fenra::CapturePaths
