/*
 * Wraps stdio files and replaces a file's contents by way of a staged file. A Replacement creates
 * that file in its constructor, stage() fills it and commit() puts it in place; without a commit
 * the destructor removes it. Failures come back as false, null or an empty optional.
 */
#include "core/src/base/files/File.h"

#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <random>

#include "libs/files/Drafts.h"

namespace quarnel::files {

File open(const std::string& path, const std::string& mode) {
    return File(std::fopen(path.c_str(), (mode + 'e').c_str()));
}

bool close(File& file) {
    if (!file) return true;
    // Asked before the close, which frees the stream; fclose() need not report a write that failed
    // earlier.
    const bool sound = !std::ferror(file.get());
    return std::fclose(file.release()) == 0 && sound;
}

bool write(const File& file, std::string_view bytes) {
    return bytes.empty() || std::fwrite(bytes.data(), 1, bytes.size(), file.get()) == bytes.size();
}

std::optional<std::string> readAll(const std::string& path) {
    // length() accepts only regular files, so a named pipe, whose opening could block, is turned
    // away first.
    const File file = length(path) ? open(path, "r") : nullptr;
    if (!file) return std::nullopt;

    std::string contents;
    char block[16384];
    try {
        // Reads to the end instead of relying on the length, which may change meanwhile.
        while (const std::size_t count = std::fread(block, 1, sizeof block, file.get())) {
            contents.append(block, count);
        }
    } catch (const std::bad_alloc&) {
        return std::nullopt;
    }
    if (std::ferror(file.get())) return std::nullopt;
    return contents;
}

std::optional<unsigned long long> length(const std::string& path) {
    struct stat status;
    if (::stat(path.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) return std::nullopt;
    return status.st_size;
}

std::optional<Version> version(const std::string& path) {
    struct stat status;
    if (::stat(path.c_str(), &status) != 0) return std::nullopt;
    return Version{status.st_ino, static_cast<unsigned long long>(status.st_size),
                   status.st_mtim.tv_sec, status.st_mtim.tv_nsec};
}

bool writeAll(const std::string& path, std::string_view contents) {
    File file = open(path, "w");
    return file && write(file, contents) && close(file);
}

bool createDirectories(const std::string& path) {
    std::error_code error;
    if (!path.empty()) std::filesystem::create_directories(path, error);
    return !error;
}

Replacement::Replacement(const std::string& path)
    : _path(path),
      _stagedPath(draftNeighbour(path) + ".new" + std::to_string(std::random_device()())),
      _file(open(_stagedPath, "wx")) {
    struct stat old;
    if (!_file) {
        // Nothing was created, so the destructor must not unlink what another may have at this
        // path.
        _stagedPath.clear();
    } else if (::stat(path.c_str(), &old) == 0) {
        ::fchmod(::fileno(_file.get()), old.st_mode & ACCESSPERMS);
    }
}

Replacement::~Replacement() {
    if (!_stagedPath.empty()) ::unlink(_stagedPath.c_str());
}

bool Replacement::stage(std::string_view contents) {
    // The contents are forced to disk before commit(), so that a crash cannot leave a file in
    // place whose contents were never stored. close() empties _file, so a second call fails.
    return _file && write(_file, contents) && std::fflush(_file.get()) == 0 &&
           ::fdatasync(::fileno(_file.get())) == 0 && close(_file);
}

bool Replacement::commit() {
    return putInPlace(_stagedPath, _path);
}

}  // namespace quarnel::files
