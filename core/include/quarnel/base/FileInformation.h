#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/Timestamp.h"

namespace quarnel {

/// One entry of a directory listing. Times are UTC, to the millisecond.
class QUARNEL_API FileInformation {
public:
    /// The entry's name, without its directory.
    std::string getFilename() const { return _filename; }
    /// The modification time where the file system records no creation time.
    Timestamp getCreationTime() const { return _creationTime; }
    Timestamp getModificationTime() const { return _modificationTime; }
    Timestamp getLastAccessTime() const { return _lastAccessTime; }
    /// In bytes; 0 for directories and symbolic links.
    unsigned long long getSize() const { return _size; }

    /// A symbolic link is also a file or a directory, after what it points to.
    bool isFile() const { return _attributes & ATTRIBUTE_FILE; }
    bool isDirectory() const { return _attributes & ATTRIBUTE_DIRECTORY; }
    bool isSymbolicLink() const { return _attributes & ATTRIBUTE_SYMBOLIC_LINK; }
    /// Whether the name begins with a dot.
    bool isHidden() const { return _attributes & ATTRIBUTE_HIDDEN; }

    /// Orders directories first, then by name without regard to case.
    static bool compareFilename(const FileInformation& a, const FileInformation& b);
    static bool compareCreationTime(const FileInformation& a, const FileInformation& b);
    static bool compareModificationTime(const FileInformation& a, const FileInformation& b);
    static bool compareLastAccessTime(const FileInformation& a, const FileInformation& b);
    static bool compareSize(const FileInformation& a, const FileInformation& b);

private:
    friend class FileUtilities;

    static constexpr unsigned int ATTRIBUTE_FILE = 1;
    static constexpr unsigned int ATTRIBUTE_DIRECTORY = 2;
    static constexpr unsigned int ATTRIBUTE_SYMBOLIC_LINK = 4;
    static constexpr unsigned int ATTRIBUTE_HIDDEN = 8;

    bool describe(const std::string& directory, const std::string& name);

    std::string _filename;
    Timestamp _creationTime{0, 0, 0, 0, 0, 0, 0};
    Timestamp _modificationTime{0, 0, 0, 0, 0, 0, 0};
    Timestamp _lastAccessTime{0, 0, 0, 0, 0, 0, 0};
    unsigned long long _size = 0;
    unsigned int _attributes = 0;
};

}  // namespace quarnel
