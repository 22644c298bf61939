#pragma once

#include <string>
#include <vector>

namespace UtilsIO {

/// Whether `text` is the root of a file system tree; here only "/" is.
bool IsLogicalDrive(const std::string& text);

/// Whether `text` is a name that every platform takes: not empty, and without control characters,
/// separators, wildcards and the like.
bool IsValidPathComponent(const std::string& text);

/// Checks that `path` is absolute and that its components, parted by slashes or backslashes, are
/// valid. Only then writes it, with slashes, to `validated`.
bool ValidatePath(const std::string& path, std::string& validated);

/// Appends, in order of name, the files whose extension (with its dot) is `extension` in any case.
/// False when the directory, or one of its entries, cannot be read.
bool ListFilesWithExtension(const std::string& directory, std::vector<std::string>& files,
                            const std::string& extension, bool namesOnly, bool dropExtension);

/// True when `path` exists afterwards.
bool CreateDirectories(const std::string& path);

/// Renames in one step, so a failure leaves both files as they were.
bool MoveFileReplacing(const std::string& source, const std::string& destination, bool overwrite);

/// The programs of the processes that have `path` open, as far as this user may see them.
std::vector<std::string> FindProcessesHoldingFile(const std::string& path);

}  // namespace UtilsIO
