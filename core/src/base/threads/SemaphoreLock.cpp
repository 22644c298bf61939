/*
 * Holds at most one count of a semaphore at a time. Here 0 milliseconds waits without limit,
 * whereas Semaphore::lock(0) only tries.
 */
#include "quarnel/base/SemaphoreLock.h"

#include "quarnel/base/Thread.h"

namespace quarnel {

bool SemaphoreLock::lock(unsigned int milliseconds) {
    if (!_locked) _locked = milliseconds == 0 ? _semaphore.lock() : _semaphore.lock(milliseconds);
    return _locked;
}

bool SemaphoreLock::unlock() {
    if (_locked) _locked = !_semaphore.unlock();
    return !_locked;
}

bool SemaphoreLock::pulse(unsigned int milliseconds) {
    if (!unlock()) return true;
    // Gives a waiting thread time to take the count.
    Thread::sleep(1);
    return lock(milliseconds);
}

}  // namespace quarnel
