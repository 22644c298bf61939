#pragma once

#include <list>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/FileInformation.h"

namespace quarnel {

/// File-system operations. They report failure by their result alone.
class QUARNEL_API FileUtilities {
public:
    /// Creates `path` and its missing parents; a backslash counts as a slash. True when the
    /// directory exists afterwards, and for an empty path.
    static bool createDirectory(const std::string& path);
    /// Removes a directory that is empty.
    static bool removeDirectory(const std::string& path);

    static bool directoryExists(const std::string& path);
    /// True for any entry that is not a directory.
    static bool fileExists(const std::string& path);
    static bool getFileLength(unsigned long long& length, const std::string& path);

    /// Never replaces `to`. A file moves to another volume by being copied and deleted.
    static bool rename(const std::string& from, const std::string& to);
    /// Never replaces `to`, and leaves no partial copy.
    static bool copyFile(const std::string& from, const std::string& to);

    /// Appends the names of all entries but "." and "..", sorted.
    static bool getFileList(std::list<std::string>& names, const std::string& directory);
    /// Appends the entries of the chosen kinds.
    static bool getFileList(std::list<FileInformation>& entries, const std::string& directory,
                            bool files, bool directories);

    /// Totals the bytes, files and subdirectories in `directory`. Links are counted but not
    /// followed, and a subdirectory that cannot be listed adds nothing.
    static bool getDirectoryInformation(unsigned long long& size, unsigned int& fileCount,
                                        unsigned int& directoryCount, const std::string& directory,
                                        bool recursive);

    /// Judges the text alone, and also knows drive ("C:/x") and network ("//host/share") paths.
    static bool isPathAbsolute(const std::string& path);

    /// The size and use, in KiB, of the disk that holds `directory`.
    static bool getDiskStatistics(const std::string& directory, unsigned long long& total,
                                  unsigned long long& used, unsigned long long& available);
};

}  // namespace quarnel
