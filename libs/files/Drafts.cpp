#include "libs/files/Drafts.h"

#include <fcntl.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <filesystem>
#include <utility>

namespace quarnel::files {
namespace {

namespace fs = std::filesystem;

struct VDescriptor {
    ~VDescriptor() { Close(); }
    bool Close() { return m_Value < 0 || close(std::exchange(m_Value, -1)) == 0; }

    int m_Value;
};

bool CopyFrom(off_t start, int from, int to) {
    return lseek(from, start, SEEK_SET) == start && lseek(to, start, SEEK_SET) == start &&
           copyContents(from, to);
}

/// A full disk must show before any of the old contents are lost.
bool MakeRoom(off_t length, int in, int out) {
    struct stat old;
    if (fstat(out, &old) != 0) return false;
    if (fallocate(out, FALLOC_FL_KEEP_SIZE, 0, length) == 0) return true;
    // Where none can be reserved, what goes behind the old end is written first.
    const bool isFull = errno == ENOSPC || errno == EDQUOT;
    if (!isFull && CopyFrom(old.st_size, in, out) && fsync(out) == 0) return true;

    const int reason = errno;
    static_cast<void>(ftruncate(out, old.st_size) == 0);  // It would keep what room there was.
    errno = reason;
    return false;
}

bool Overwrite(const std::string& path, const std::string& draft) {
    const VDescriptor in{open(draft.c_str(), O_RDONLY | O_CLOEXEC)};
    VDescriptor out{open(path.c_str(), O_WRONLY | O_CLOEXEC)};
    struct stat status;
    if (in.m_Value < 0 || out.m_Value < 0 || fstat(in.m_Value, &status) != 0) return false;

    return MakeRoom(status.st_size, in.m_Value, out.m_Value) &&
           CopyFrom(0, in.m_Value, out.m_Value) && ftruncate(out.m_Value, status.st_size) == 0 &&
           fsync(out.m_Value) == 0 && out.Close();
}

}  // namespace

std::string draftNeighbour(const std::string& path) {
    const fs::path folder = fs::path(path).parent_path();
    const bool isClosed = access(folder.empty() ? "." : folder.c_str(), W_OK) != 0;
    std::error_code error;
    const fs::path temporary = fs::temp_directory_path(error) / fs::path(path).filename();
    return isClosed && !error && access(path.c_str(), W_OK) == 0 ? temporary.native() : path;
}

bool takeOwner(const std::string& path, const struct stat& other) {
    struct stat own;
    return lchown(path.c_str(), other.st_uid, other.st_gid) == 0 ||
           lchown(path.c_str(), -1, other.st_gid) == 0 ||
           (stat(path.c_str(), &own) == 0 && own.st_gid == other.st_gid);
}

bool putInPlace(const std::string& draft, const std::string& path) {
    struct stat old;
    const bool exists = stat(path.c_str(), &old) == 0;
    const bool isWritable = exists && S_ISREG(old.st_mode) && access(path.c_str(), W_OK) == 0;
    // Who could use the file keeps it, even if that means to write it in place.
    constexpr mode_t kOpenToAll = 0666;
    const bool keepsUsers =
        !exists || takeOwner(draft, old) || (old.st_mode & kOpenToAll) == kOpenToAll;
    if ((keepsUsers || !isWritable) && rename(draft.c_str(), path.c_str()) == 0) return true;
    return isWritable && Overwrite(path, draft);
}

bool writeAll(int file, std::span<const std::byte> bytes) {
    while (!bytes.empty()) {
        const ssize_t written = write(file, bytes.data(), bytes.size());
        if (written < 0 && errno != EINTR) return false;
        if (written > 0) bytes = bytes.subspan(written);
    }
    return true;
}

bool copyContents(int from, int to) {
    std::array<std::byte, 1 << 16> block;
    while (const ssize_t count = read(from, block.data(), block.size())) {
        if (count < 0 && errno != EINTR) return false;
        if (count > 0 && !writeAll(to, std::span(block).first(count))) return false;
    }
    return true;
}

}  // namespace quarnel::files
