#pragma once

#include <atomic>
#include <cstddef>
#include <functional>

#include "quarnel/base/ThreadPool.h"

namespace quarnel {

/// Spreads the turns of a loop over a thread pool.
class JobPool {
public:
    using Body = std::function<void(std::size_t index)>;

    JobPool() = default;
    /// While `isAborted` is set, no further job starts.
    explicit JobPool(const std::atomic<bool>& isAborted) : _isAborted(&isAborted) {}

    bool start(int threadCount);
    int getThreadCount() const { return _threadCount; }

    /// Calls `body` for every index below `count`, and returns once no call runs or waits. The
    /// first exception ends the loop and is rethrown. Meanwhile `report` gets the share that is
    /// done, on the calling thread. Before `start`, and within a job, the calls are made on that
    /// thread too.
    void run(std::size_t count, const Body& body, const std::function<void(double)>& report = {});

private:
    static constexpr std::atomic<bool> kNever{false};

    const std::atomic<bool>* _isAborted = &kNever;
    ThreadPool _pool;
    int _threadCount = 1;
};

}  // namespace quarnel
