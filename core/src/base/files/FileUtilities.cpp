/*
 * Wraps POSIX file system calls so that failure comes back as `false` instead of an exception or
 * an error code. Renaming and copying refuse to replace an existing target, and `rename` falls
 * back on `copyFile` when the two paths lie on different file systems. Listing works in layers:
 * sorted names first, then described entries built from them, then directory totals summed over
 * those entries.
 */
#include "quarnel/base/FileUtilities.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>

#include "core/src/base/files/File.h"
#include "libs/files/Drafts.h"

namespace quarnel {

namespace fs = std::filesystem;

bool FileUtilities::createDirectory(const std::string& path) {
    std::string normalised = path;
    // A backslash is an ordinary character in a Linux file name, so "a\b" would otherwise make one
    // directory instead of two nested ones.
    std::ranges::replace(normalised, '\\', '/');
    return files::createDirectories(normalised);
}

bool FileUtilities::removeDirectory(const std::string& path) {
    return ::rmdir(path.c_str()) == 0;
}

// `stat` follows symbolic links, so a link to a directory counts as one.
// `FileInformation::describe` relies on this.
bool FileUtilities::directoryExists(const std::string& path) {
    struct stat status;
    return ::stat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

// Whatever exists and is not a directory counts, devices and pipes included; a dangling link does
// not.
bool FileUtilities::fileExists(const std::string& path) {
    struct stat status;
    return ::stat(path.c_str(), &status) == 0 && !S_ISDIR(status.st_mode);
}

bool FileUtilities::getFileLength(unsigned long long& length, const std::string& path) {
    const auto found = files::length(path);
    // On failure the caller's `length` keeps its old value.
    if (found) length = *found;
    return found.has_value();
}

bool FileUtilities::rename(const std::string& from, const std::string& to) {
    // The kernel checks for an existing target and renames in one step, so no other process can
    // create the target in between.
    if (::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) {
        return true;
    }
    if (errno == EINVAL || errno == ENOSYS) {  // Some network file systems lack the flag.
        struct stat status;
        // `lstat` also finds a dangling link at the target, which the plain rename below would
        // silently replace.
        if (::lstat(to.c_str(), &status) == 0) return false;
        if (std::rename(from.c_str(), to.c_str()) == 0) return true;
    }
    // EXDEV means that the paths are on different file systems, where a move has to be a copy
    // followed by a removal. Other errors are final.
    if (errno != EXDEV || !copyFile(from, to)) return false;
    if (struct stat old; ::stat(from.c_str(), &old) == 0) files::takeOwner(to, old);
    // If the source cannot be removed, the copy is deleted again, so a failed move does not leave
    // the file in both places.
    if (::unlink(from.c_str()) == 0) return true;
    ::unlink(to.c_str());
    return false;
}

bool FileUtilities::copyFile(const std::string& from, const std::string& to) {
    struct stat status;
    // The length is asked for first, so a source without one is never opened.
    const files::File source = files::length(from) ? files::open(from, "r") : nullptr;
    if (!source || ::fstat(::fileno(source.get()), &status) != 0) return false;
    // "x" makes the opening fail if the target exists. The clean-up below can therefore only
    // delete a file that this call has created.
    files::File copy = files::open(to, "wx");
    if (!copy) return false;
    ::fchmod(::fileno(copy.get()), status.st_mode & ALLPERMS);  // Not on all network storage.
    // Closing is checked too, because buffered data may not be written until then and a full disk
    // may show only there.
    if (!files::copyContents(::fileno(source.get()), ::fileno(copy.get())) || !files::close(copy)) {
        ::unlink(to.c_str());
        return false;
    }
    // The access time is left alone and the modification time is taken from the source. This
    // follows the closing, since a later write would change the time again.
    const timespec times[] = {{0, UTIME_OMIT}, status.st_mtim};
    ::utimensat(AT_FDCWD, to.c_str(), times, 0);
    return true;
}

bool FileUtilities::getFileList(std::list<std::string>& names, const std::string& directory) {
    std::error_code error;
    std::list<std::string> found;
    for (fs::directory_iterator entry(directory, error), end; entry != end;
         entry.increment(error)) {
        found.push_back(entry->path().filename());
    }
    found.sort();  // File systems list them in the order of their hashes.
    // Names are added after those already in the list. If reading breaks off, the ones found so
    // far are still handed over, with `false` as the result.
    names.splice(names.end(), found);
    return !error;
}

bool FileUtilities::getFileList(std::list<FileInformation>& entries, const std::string& directory,
                                bool files, bool directories) {
    std::list<std::string> names;
    if (!getFileList(names, directory)) return false;
    for (const std::string& name : names) {
        FileInformation entry;
        // An entry that vanished after the listing cannot be described and is skipped without
        // failing the call.
        if (entry.describe(directory, name) && (entry.isDirectory() ? directories : files)) {
            entries.push_back(std::move(entry));
        }
    }
    return true;
}

bool FileUtilities::getDirectoryInformation(unsigned long long& size, unsigned int& fileCount,
                                            unsigned int& directoryCount,
                                            const std::string& directory, bool recursive) {
    size = fileCount = directoryCount = 0;
    std::list<std::string> pending;
    const auto addUp = [&](const std::string& path) {
        std::list<FileInformation> entries;
        if (!getFileList(entries, path, true, true)) return false;
        for (const FileInformation& entry : entries) {
            size += entry.getSize();
            ++(entry.isDirectory() ? directoryCount : fileCount);
            // A linked directory is counted but not entered; a link to one of its own parents
            // would otherwise never end.
            if (recursive && entry.isDirectory() && !entry.isSymbolicLink()) {
                pending.push_back(path + '/' + entry.getFilename());
            }
        }
        return true;
    };

    if (!addUp(directory)) return false;
    // Only the top directory decides the result; a subdirectory that cannot be listed adds
    // nothing. The front is removed after its visit because `addUp` still uses that string while
    // it appends to the list.
    for (; !pending.empty(); pending.pop_front()) addUp(pending.front());
    return true;
}

bool FileUtilities::isPathAbsolute(const std::string& path) {
    const auto separatorAt = [&](std::size_t index) {
        return index < path.size() && (path[index] == '/' || path[index] == '\\');
    };
    // "C:/x" is absolute, "C:x" is not. The index test comes first and proves that `path[1]`
    // exists.
    if (separatorAt(2) && path[1] == ':') return true;

    const bool network = separatorAt(1) && path[0] == path[1];
    if (network && path.size() == 2) return false;
    // A network path needs a separator after the server name: "//server/share" passes, "//server"
    // does not.
    if (network && path.size() > 3) return path.find_first_of("/\\", 2) != std::string::npos;
    return separatorAt(0);
}

bool FileUtilities::getDiskStatistics(const std::string& directory, unsigned long long& total,
                                      unsigned long long& used, unsigned long long& available) {
    struct statvfs disk;
    if (::statvfs(directory.c_str(), &disk) != 0) return false;
    // Block counts are in units of `f_frsize`, and the results are in KiB: 1000 blocks of 4096
    // bytes give 4000.
    total = disk.f_blocks * disk.f_frsize / 1024;
    // What the file system keeps back for the superuser counts as used.
    available = disk.f_bavail * disk.f_frsize / 1024;
    used = total - available;
    return true;
}

}  // namespace quarnel
