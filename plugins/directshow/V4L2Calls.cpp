/*
 * Passes the calls on a camera straight to the system, so results and errno reach the caller
 * unchanged.
 */
#include "plugins/directshow/V4L2Calls.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <unistd.h>

namespace quarnel {

namespace {

class KernelCalls : public V4L2Calls {
public:
    int open(const std::string& path) override {
        // O_NONBLOCK makes a call without a ready frame fail rather than wait; O_CLOEXEC closes
        // the device in programs that this process executes.
        return ::open(path.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
    }
    int close(int device) override { return ::close(device); }
    int ioctl(int device, unsigned long request, void* argument) override {
        return ::ioctl(device, request, argument);
    }
    int poll(pollfd& device, int milliseconds) override { return ::poll(&device, 1, milliseconds); }
    void* mmap(int device, std::size_t length, off_t offset) override {
        return ::mmap(nullptr, length, PROT_READ | PROT_WRITE, MAP_SHARED, device, offset);
    }
    int munmap(void* memory, std::size_t length) override { return ::munmap(memory, length); }
};

}  // namespace

V4L2Calls& kernelCalls() {
    // Built on the first call, and only once even if threads race for it.
    static KernelCalls calls;
    return calls;
}

}  // namespace quarnel
