/*
 * Wraps the POSIX file calls so that interrupted and partial transfers are continued and results
 * follow one convention. Reads and writes share one loop, and the positioned variants seek first
 * and then use the plain ones.
 */
#include "capture/utils/File64.h"

#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <limits>

namespace {

constexpr std::uint64_t kLargestTransfer = std::numeric_limits<std::int32_t>::max();
constexpr std::uint64_t kLargestRead = std::numeric_limits<std::int64_t>::max();

int Fail(int error) {
    errno = error;
    return -1;
}

/// Repeats `step`, which is `read` or `write`, until `size` bytes have passed.
template <class Step, class Byte>
int Transfer(Step step, int fd, Byte* bytes, std::uint64_t size, std::uint64_t* done) {
    if (fd < 0) return Fail(EBADF);
    std::uint64_t unreported = 0;
    std::uint64_t& total = done ? *done : unreported;
    // The count restarts at zero and grows with each step, so after a failure it still tells how
    // much has passed. An interrupted call is simply repeated.
    for (total = 0; total < size;) {
        const ssize_t count = step(fd, bytes + total, std::min(size - total, kLargestTransfer));
        if (count == 0) return 1;
        if (count < 0 && errno != EINTR) return -1;
        if (count > 0) total += count;
    }
    return 0;
}

}  // namespace

int FileOpen64(const char* utf8Name, int flags, int mode) {
    if (!utf8Name) return Fail(EINVAL);
    // Without this, a new file would have no permissions at all, even for its owner.
    if ((flags & O_CREAT) && mode == 0) mode = S_IRUSR | S_IWUSR;
    // The descriptor closes itself when the process executes another program.
    return open(utf8Name, flags | O_CLOEXEC, mode);
}

int FileClose64(int fd) {
    return fd < 0 ? Fail(EBADF) : close(fd);
}

int FileRead64(int fd, void* buffer, std::uint64_t size, std::uint64_t* done) {
    if (size > kLargestRead) return Fail(ERANGE);
    const int result = Transfer(read, fd, static_cast<char*>(buffer), size, done);
    // The system sets no error at the end of a file, so callers that look only at `errno` get one
    // here.
    if (result == 1) errno = EIO;
    return result;
}

int FileWrite64(int fd, const void* data, std::uint64_t size, std::uint64_t* done) {
    if (size > kLargestTransfer) return Fail(ERANGE);
    return Transfer(write, fd, static_cast<const char*>(data), size, done);
}

int FileSeek64(int fd, std::int64_t offset, int origin) {
    if (fd < 0) return fd;
    // The new offset is reduced to 0, as a positive one would look like a result of its own.
    return lseek(fd, offset, origin) < 0 ? -1 : 0;
}

int FileTell64(int fd, std::int64_t* position) {
    if (fd < 0) return fd;
    *position = lseek(fd, 0, SEEK_CUR);
    return *position < 0 ? -1 : 0;
}

int FileReadAt64(int fd, std::int64_t offset, void* buffer, std::uint64_t size,
                 std::uint64_t* done) {
    const int result = FileSeek64(fd, offset, SEEK_SET);
    return result != 0 ? result : FileRead64(fd, buffer, size, done);
}

int FileWriteAt64(int fd, std::int64_t offset, const void* data, std::uint64_t size,
                  std::uint64_t* done) {
    const int result = FileSeek64(fd, offset, SEEK_SET);
    return result != 0 ? result : FileWrite64(fd, data, size, done);
}

std::int64_t FileGetSize64(int fd) {
    // Pipes, devices and descriptors that are not open all end up as -1.
    struct stat status {};
    return fstat(fd, &status) == 0 && S_ISREG(status.st_mode) ? status.st_size : -1;
}

bool VFileDescriptor::TryLock(bool exclusive) const {
    // Does not wait. Only a conflicting lock counts as a refusal; every other error yields true.
    return flock(m_Descriptor, (exclusive ? LOCK_EX : LOCK_SH) | LOCK_NB) == 0 ||
           errno != EWOULDBLOCK;
}
