#pragma once

/// Finding capture files after a project has moved, possibly from another operating system.

#include <optional>
#include <string>

#include "capture/project/Rows.h"

namespace Fenra::CapturePaths {

/// False for a directory, and for whatever cannot be examined.
bool IsExistingFile(const std::string& path);

/// The file that a camera's pictures were imported from. Where it has gone, it is looked for in the
/// folder of the file `referencePath`, by its name and then below that with more and more of its
/// old folders. Another capture of the same name is passed over.
std::optional<std::string> FindCapture(const VImageFileSpec& file,
                                       const std::string& referencePath);

/// The same, but a copy beside the file `referencePath` is preferred.
std::optional<std::string> FindLocalCapture(const VImageFileSpec& file,
                                            const std::string& referencePath);

/// For messages: in double quotes, with an ampersand before each quote and ampersand inside.
std::string Quoted(const std::string& path);

}  // namespace Fenra::CapturePaths
