#pragma once

#include <poll.h>
#include <sys/types.h>

#include <cstddef>
#include <string>

namespace quarnel {

/// The system calls that reach a camera. They answer and set `errno` as POSIX has it.
class V4L2Calls {
public:
    virtual ~V4L2Calls() = default;

    /// For reading and writing, without blocking.
    virtual int open(const std::string& path) = 0;
    virtual int close(int device) = 0;
    virtual int ioctl(int device, unsigned long request, void* argument) = 0;
    virtual int poll(pollfd& device, int milliseconds) = 0;
    /// Shared, for reading and writing.
    virtual void* mmap(int device, std::size_t length, off_t offset) = 0;
    virtual int munmap(void* memory, std::size_t length) = 0;
};

/// Those of the kernel.
V4L2Calls& kernelCalls();

}  // namespace quarnel
