#pragma once

#include "quarnel/Export.h"

namespace quarnel {

/// A piece of work for a `ThreadPool`.
class QUARNEL_API ThreadTask {
public:
    virtual ~ThreadTask();

    /// How `ThreadPool::remove` finds a task: by identity, unless overridden. Called with the pool
    /// locked, so it must not use the pool.
    virtual bool operator==(const ThreadTask& other) const { return this == &other; }
    /// Called on a worker's thread. The pool does not touch the task afterwards.
    virtual void run() = 0;
};

}  // namespace quarnel
