#pragma once

#include <atomic>

#include "quarnel/Export.h"

namespace quarnel {

/// The base of a worker thread. A derived class supplies `run` and its own way to ask for a stop;
/// the owner destroys the object only once it is no longer active.
///
/// Priorities run from 1 (idle) over 4 (the system's normal) to 7 (time critical); 0 inherits.
/// They are applied as nice values, as far as the privileges of the process allow.
class QUARNEL_API Thread {
public:
    static unsigned long getCurrentThreadID();
    static void sleep(unsigned int milliseconds);
    static unsigned int getMaximumPriority() { return 7; }
    /// The usual priority of a worker, one step below the system's normal.
    static unsigned int getNormalPriority() { return 3; }

    Thread() = default;
    Thread(const Thread&) = delete;
    Thread& operator=(const Thread&) = delete;
    /// Leaves a thread that still runs alone.
    virtual ~Thread();

    /// Returns once the thread runs. False while active. `stackSize` is a minimum in bytes, raised
    /// to 1 MiB; 0 takes the system's default.
    bool start(unsigned int priority = 0, unsigned int stackSize = 0);
    /// True from `start` until `run` has returned.
    bool isActive() const { return _active; }
    /// Polls until the thread is not active. Not for the thread itself to call.
    void waitUntilInactive() const;

    /// False unless active.
    bool getThreadID(unsigned long& id) const;
    /// The priority given to `start`, with 4 for 0. False unless active.
    bool getPriority(unsigned int& priority) const;

    virtual void run() = 0;

private:
    static void* entry(void* startRecord);
    void join();

    std::atomic<bool> _active = false;
    std::atomic<unsigned long> _id = 0;
    std::atomic<unsigned int> _priority = 0;
    unsigned long _handle = 0;  ///< Of a thread that nobody has joined yet.
};

/// Names a thread of this process for debuggers and profilers, which see the first 15 characters.
QUARNEL_API void setThreadName(const char* name, unsigned long threadId);
QUARNEL_API void setCurrentThreadName(const char* name);

}  // namespace quarnel
