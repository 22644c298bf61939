/*
 * Runs a loop's indices on the workers of a thread pool, or on the calling thread if no worker can
 * be had. The same Loop object is queued once per worker; the workers draw indices from a shared
 * counter under its mutex, while the caller waits, reports progress and finally rethrows the first
 * failure.
 */
#include "core/src/base/threads/JobPool.h"

#include <algorithm>
#include <condition_variable>
#include <exception>
#include <mutex>

#include "quarnel/base/ThreadTask.h"

namespace quarnel {
namespace {

// Stays set on a worker's thread, so a nested run makes its calls itself instead of waiting for
// workers that may all be waiting too.
thread_local bool isWithinJob = false;

/// One loop. Each worker that runs it takes turns from it until none is left.
class Loop : public ThreadTask {
public:
    Loop(std::size_t count, const JobPool::Body& body, const std::atomic<bool>& isAborted)
        : _count(count), _body(body), _isAborted(isAborted) {}

    /// The workers still use the loop when a report has thrown.
    ~Loop() override {
        std::unique_lock lock(_mutex);
        _next = _count;
        _changed.wait(lock, [&] { return _workers == 0; });
    }

    bool addWorker(ThreadPool& pool) {
        // Held until the worker is counted, or a fast one could lower the count first.
        const std::lock_guard lock(_mutex);
        if (!pool.add(this, true)) return false;
        ++_workers;
        return true;
    }

    void run() override {
        isWithinJob = true;
        std::unique_lock lock(_mutex);
        while (_next < _count && !_failure && !_isAborted) {
            const std::size_t index = _next++;
            lock.unlock();
            const std::exception_ptr failure = attempt(index);
            lock.lock();
            if (!_failure) _failure = failure;
            ++_finished;
            _changed.notify_one();
        }
        --_workers;
        // Still under the mutex: once the count is 0 and the lock is free, the loop may be
        // destroyed.
        _changed.notify_one();
    }

    void waitForJobs(const std::function<void(double)>& report) {
        std::unique_lock lock(_mutex);
        for (std::size_t reported = 0; _workers > 0 || reported != _finished;) {
            _changed.wait(lock, [&] { return _workers == 0 || reported != _finished; });
            reported = _finished;
            // Reports without the lock, so workers go on; jobs that finish meanwhile share the
            // next report.
            lock.unlock();
            if (report) report(static_cast<double>(reported) / static_cast<double>(_count));
            lock.lock();
        }
        if (_failure) std::rethrow_exception(_failure);
    }

private:
    std::exception_ptr attempt(std::size_t index) const {
        try {
            _body(index);
            return nullptr;
        } catch (...) {
            return std::current_exception();
        }
    }

    const std::size_t _count;
    const JobPool::Body& _body;
    const std::atomic<bool>& _isAborted;

    std::mutex _mutex;
    std::condition_variable _changed;
    std::size_t _next = 0;
    std::size_t _finished = 0;
    int _workers = 0;  ///< Queued or running.
    std::exception_ptr _failure;
};

}  // namespace

bool JobPool::start(int threadCount) {
    if (threadCount < 1 || !_pool.start(threadCount, threadCount, ThreadPool::FIFO)) return false;
    _threadCount = threadCount;
    return true;
}

void JobPool::run(std::size_t count, const Body& body, const std::function<void(double)>& report) {
    Loop loop(count, body, *_isAborted);
    // More workers than indices would find nothing to do.
    const std::size_t wanted = isWithinJob ? 0 : std::min<std::size_t>(_threadCount, count);
    std::size_t workers = 0;
    while (workers < wanted && loop.addWorker(_pool)) ++workers;
    // Fewer workers than wanted will do, as they go on until no index is left.
    if (workers > 0) return loop.waitForJobs(report);

    for (std::size_t index = 0; index < count && !*_isAborted; ++index) {
        body(index);
        if (report) report(static_cast<double>(index + 1) / static_cast<double>(count));
    }
}

}  // namespace quarnel
