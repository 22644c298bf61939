#pragma once

#include <atomic>
#include <cstdint>

#include "quarnel/Export.h"

namespace quarnel {

/// A counting semaphore; with a count and maximum of 1, a non-recursive mutex. Any thread may
/// return a count that another took. Only waiting, and waking a waiter, enter the kernel.
class QUARNEL_API Semaphore {
public:
    /// A free mutex.
    Semaphore() : Semaphore(1, 1) {}
    /// `initialCount` is limited to `maximumCount`.
    Semaphore(unsigned int initialCount, unsigned int maximumCount);
    Semaphore(const Semaphore&) = delete;
    Semaphore& operator=(const Semaphore&) = delete;

    /// Waits for a count without limit.
    bool lock();
    /// False on time-out; 0 polls.
    bool lock(unsigned int milliseconds);
    bool tryLock();
    /// False, with nothing changed, when the count is at its maximum.
    bool unlock();

private:
    /// The count in the low half and the number of waiters in the high half. As one atomic step
    /// is all that `unlock` does to the object, the thread that it lets in may destroy it.
    std::atomic<std::uint64_t> _state;
    const unsigned int _maximumCount;
};

}  // namespace quarnel
