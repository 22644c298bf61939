#pragma once

#include <cstdio>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace quarnel::files {

struct FileCloser {
    void operator()(std::FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<std::FILE, FileCloser>;

/// `fopen`, with a descriptor that child processes do not inherit. Null on failure.
File open(const std::string& path, const std::string& mode);
/// Closes `file`, and says whether all that was written to it arrived.
bool close(File& file);
bool write(const File& file, std::string_view bytes);

/// The contents, or the length, of a regular file.
std::optional<std::string> readAll(const std::string& path);
std::optional<unsigned long long> length(const std::string& path);

/// Two that are equal mean that a file has not changed in between.
struct Version {
    unsigned long long inode;
    unsigned long long length;
    long long seconds;
    long long nanoseconds;

    bool operator==(const Version&) const = default;
};
std::optional<Version> version(const std::string& path);

/// Replaces the contents in place; false unless all of them arrived.
bool writeAll(const std::string& path, std::string_view contents);

/// Creates a directory and its parents, taking every character of `path` as it stands.
bool createDirectories(const std::string& path);

/// New contents for a file, which take its place in one step or not at all. The file keeps its
/// permissions, and its owner or else its group unless all may read and write it. One that can only
/// be written in place is.
class Replacement {
public:
    explicit Replacement(const std::string& path);
    ~Replacement();

    /// Before anything is staged: false, with `errno` set, if no new file can be made.
    bool isOpen() const { return _file != nullptr; }
    /// Stores all of the contents, for now elsewhere. Call it once.
    bool stage(std::string_view contents);
    /// In place of `stage`: where a writer that takes a path may put the contents. They are then
    /// not forced onto the disk.
    const std::string& stagedPath() const { return _stagedPath; }
    bool commit();

private:
    std::string _path;
    std::string _stagedPath;
    File _file;
};

}  // namespace quarnel::files
