#pragma once

/// Files by descriptor, with 64-bit positions. Flags and origins are those of <fcntl.h>.
///
/// Results are 0 for success, -1 for failure with `errno` set, and 1 when a read meets the end of
/// the file or a write makes no progress. The functions that position a file hand a negative
/// descriptor back unchanged. `done`, which may be null, receives the bytes transferred.

#include <fcntl.h>

#include <cstdint>
#include <utility>

/// The descriptor, or -1. A file created with `mode` 0 can be read and written by its owner.
int FileOpen64(const char* utf8Name, int flags, int mode = 0);
int FileClose64(int fd);

int FileRead64(int fd, void* buffer, std::uint64_t size, std::uint64_t* done = nullptr);
/// Refuses a `size` of 2 GiB or more with ERANGE.
int FileWrite64(int fd, const void* data, std::uint64_t size, std::uint64_t* done = nullptr);

int FileSeek64(int fd, std::int64_t offset, int origin);
int FileTell64(int fd, std::int64_t* position);

/// Both leave the file's position behind the bytes transferred.
int FileReadAt64(int fd, std::int64_t offset, void* buffer, std::uint64_t size,
                 std::uint64_t* done = nullptr);
int FileWriteAt64(int fd, std::int64_t offset, const void* data, std::uint64_t size,
                  std::uint64_t* done = nullptr);

/// In bytes; -1 unless it is an open, regular file.
std::int64_t FileGetSize64(int fd);

/// Owns a descriptor: `VFileDescriptor file(FileOpen64(name, O_RDONLY));`.
class VFileDescriptor {
public:
    explicit VFileDescriptor(int fd = -1) : m_Descriptor(fd) {}
    VFileDescriptor(VFileDescriptor&& other) noexcept
        : m_Descriptor(std::exchange(other.m_Descriptor, -1)) {}
    VFileDescriptor& operator=(VFileDescriptor other) noexcept {
        std::swap(m_Descriptor, other.m_Descriptor);
        return *this;
    }
    ~VFileDescriptor() { Close(); }

    int Get() const { return m_Descriptor; }
    bool IsOpen() const { return m_Descriptor >= 0; }

    std::int64_t GetSize() const { return FileGetSize64(m_Descriptor); }

    /// Takes an advisory lock that lasts until the file is closed. False when another holder's
    /// lock is in the way; a file system without locks has no such holder.
    bool TryLock(bool exclusive) const;

    /// False when nothing was open, or the system reported a late write error.
    bool Close() { return IsOpen() && FileClose64(std::exchange(m_Descriptor, -1)) == 0; }

private:
    int m_Descriptor;
};
