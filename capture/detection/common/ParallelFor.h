#pragma once

#include <cstddef>
#include <functional>

namespace Blob {

/// How many threads a loop that the calling thread starts may use: all cores, unless this thread
/// is itself one of several that share them.
std::size_t AvailableThreads();

/// Gives the calling thread, while it lives, its share of `threads` split `ways` ways. That keeps
/// nested loops from starting more threads than there are cores.
class ThreadShare {
public:
    ThreadShare(std::size_t threads, std::size_t ways);
    ~ThreadShare();
    ThreadShare(const ThreadShare&) = delete;
    ThreadShare& operator=(const ThreadShare&) = delete;

private:
    std::size_t m_Previous;
};

/// `worker` is below `AvailableThreads()`, and is 0 on the thread that started the loop.
using LoopBody = std::function<void(std::size_t index, std::size_t worker)>;

/// Calls `body` for every index below `count`: in order, or with `parallel` on several threads.
/// An exception that leaves it is rethrown once all of them have ended.
void ParallelFor(std::size_t count, bool parallel, const LoopBody& body);

}  // namespace Blob
