#pragma once

#include <atomic>
#include <cstddef>
#include <functional>

namespace quarnel::parallel {

/// How many threads a loop that the calling thread starts can keep busy: all cores, unless this
/// thread is itself one of several that share them.
std::size_t availableThreads();

/// Gives the calling thread, while it lives, its share of `threads` split `ways` ways. That keeps
/// nested loops from starting more threads than there are cores.
class ThreadShare {
public:
    ThreadShare(std::size_t threads, std::size_t ways);
    ~ThreadShare();
    ThreadShare(const ThreadShare&) = delete;
    ThreadShare& operator=(const ThreadShare&) = delete;

private:
    std::size_t _previous;
};

using LoopBody = std::function<void(std::size_t index)>;

struct Watch {
    const std::atomic<bool>* isAborted = nullptr;  ///< While it is set, no further call begins.
    std::function<void(double)> report =
        {};  ///< Gets the share that is done, on the caller's thread.
};

/// Calls `body` for every index below `count`, and returns once no call runs: in order on one
/// thread, else on as many of `threads` as the calling one may start. The first exception ends the
/// loop and is rethrown.
void forEach(std::size_t count, std::size_t threads, const LoopBody& body, const Watch& watch = {});

}  // namespace quarnel::parallel
