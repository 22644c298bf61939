/*
 * Fills a directory entry's record from one `statx` call and orders such records for sorting.
 * `describe` turns the metadata into a size, attribute bits and three UTC timestamps, and writes
 * no field until that call has succeeded. The comparison functions are strict orderings over those
 * fields, so they suit a standard sort.
 */
#include "quarnel/base/FileInformation.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <ctime>
#include <optional>

#include "quarnel/base/FileUtilities.h"
#include "quarnel/base/StringUtilities.h"

namespace quarnel {
namespace {

std::optional<Timestamp> toTimestamp(const statx_timestamp& time, bool recorded) {
    constexpr unsigned int kMillisecond = 1'000'000;
    const std::time_t seconds = time.tv_sec;
    std::tm utc;
    if (!recorded || !::gmtime_r(&seconds, &utc)) return std::nullopt;
    // `tm` counts years from 1900 and months from 0. Nanoseconds are cut to whole milliseconds:
    // 123'456'789 becomes 123'000'000.
    return Timestamp(utc.tm_year + 1900, utc.tm_mon + 1, utc.tm_mday, utc.tm_hour, utc.tm_min,
                     utc.tm_sec, time.tv_nsec / kMillisecond * kMillisecond);
}

}  // namespace

bool FileInformation::describe(const std::string& directory, const std::string& name) {
    const std::string path = directory + '/' + name;
    struct statx status;
    if (::statx(AT_FDCWD, path.c_str(), AT_SYMLINK_NOFOLLOW, STATX_BASIC_STATS | STATX_BTIME,
                &status) != 0) {
        return false;
    }
    const bool link = S_ISLNK(status.stx_mode);
    // A link to a directory gets both the directory and the link bit; a dangling link ends up as a
    // file.
    const bool folder = link ? FileUtilities::directoryExists(path) : S_ISDIR(status.stx_mode);

    _filename = name;
    _size = S_ISREG(status.stx_mode) ? status.stx_size : 0;
    _attributes = folder ? ATTRIBUTE_DIRECTORY : ATTRIBUTE_FILE;
    if (link) _attributes |= ATTRIBUTE_SYMBOLIC_LINK;
    if (name.starts_with('.')) _attributes |= ATTRIBUTE_HIDDEN;

    // Set first, because the other two times fall back on it when the file system does not record
    // them.
    _modificationTime = toTimestamp(status.stx_mtime, status.stx_mask & STATX_MTIME)
                            .value_or(Timestamp(1970, 1, 1, 0, 0, 0, 0));
    _lastAccessTime =
        toTimestamp(status.stx_atime, status.stx_mask & STATX_ATIME).value_or(_modificationTime);
    _creationTime =
        toTimestamp(status.stx_btime, status.stx_mask & STATX_BTIME).value_or(_modificationTime);
    return true;
}

bool FileInformation::compareFilename(const FileInformation& a, const FileInformation& b) {
    // Directories come before files whatever their names. Within each group, names that differ
    // just in case are equivalent.
    if (a.isDirectory() != b.isDirectory()) return a.isDirectory();
    return StringUtilities::toLowercase(a._filename) < StringUtilities::toLowercase(b._filename);
}

bool FileInformation::compareCreationTime(const FileInformation& a, const FileInformation& b) {
    return a._creationTime < b._creationTime;
}

bool FileInformation::compareModificationTime(const FileInformation& a, const FileInformation& b) {
    return a._modificationTime < b._modificationTime;
}

bool FileInformation::compareLastAccessTime(const FileInformation& a, const FileInformation& b) {
    return a._lastAccessTime < b._lastAccessTime;
}

bool FileInformation::compareSize(const FileInformation& a, const FileInformation& b) {
    return a._size < b._size;
}

}  // namespace quarnel
