#pragma once

#include "quarnel/Export.h"
#include "quarnel/base/Semaphore.h"

namespace quarnel {

/// Holds at most one count of a semaphore, and returns it at the end of its scope.
class QUARNEL_API SemaphoreLock {
public:
    explicit SemaphoreLock(Semaphore& semaphore, bool lock = true)
        : _semaphore(semaphore), _locked(lock && semaphore.lock()) {}
    SemaphoreLock(const SemaphoreLock&) = delete;
    SemaphoreLock& operator=(const SemaphoreLock&) = delete;
    virtual ~SemaphoreLock() { unlock(); }

    bool isLocked() const { return _locked; }
    /// True when the count is held afterwards. Unlike for `Semaphore`, 0 waits without limit.
    bool lock(unsigned int milliseconds = 0);
    /// True when the count is not held afterwards.
    bool unlock();
    /// Lets waiting threads in for a millisecond, then locks again.
    bool pulse(unsigned int milliseconds = 0);

private:
    Semaphore& _semaphore;
    bool _locked;
};

}  // namespace quarnel
