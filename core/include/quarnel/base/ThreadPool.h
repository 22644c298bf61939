#pragma once

#include <memory>

#include "quarnel/Export.h"
#include "quarnel/base/ThreadTask.h"

namespace quarnel {

/// Runs borrowed tasks on workers that it adds on demand, up to a maximum. It never deletes a task
/// and does not tell when one is done. Safe to use from any thread, its own tasks included.
class QUARNEL_API ThreadPool {
public:
    /// Whether the oldest or the newest queued task runs next.
    enum QueueTypeEnum { FIFO = 0, LIFO = 1 };

    ThreadPool();
    /// Stops, and waits for the tasks that are running; so not for one of those to call.
    virtual ~ThreadPool();

    /// Stops an earlier run first, and fails when that fails or no initial worker starts. The
    /// maximum is at least the initial count. `priority` and `stackSize` are those of `Thread`.
    bool start(unsigned int initialThreadCount, unsigned int maximumThreadCount,
               QueueTypeEnum queueType = FIFO, unsigned int priority = 0,
               unsigned int stackSize = 0);
    /// Drops the queued tasks and ends the workers. False when tasks are still running after a few
    /// milliseconds; a later call collects their workers.
    bool stop();

    bool isRunning() const;
    /// Not running, and no worker is left.
    bool isStopped() const;
    /// At the maximum, with no worker idle.
    bool isBusy() const;
    /// No task is queued or running.
    bool isIdle() const;

    /// False when not running, for a null task, and, without `force`, when the pool is busy.
    bool add(ThreadTask* task, bool force);
    /// Paces a producer: waits until no task is queued, then adds by force. False also when the
    /// pool is stopped meanwhile.
    bool addWhenEmptyQueue(ThreadTask* task);
    /// False also on time-out.
    bool addWhenEmptyQueue(ThreadTask* task, unsigned int milliseconds);
    /// Takes the oldest equal task off the queue; false when none is queued.
    bool remove(ThreadTask* task);
    bool removeAllTasks();

    unsigned int getMaximumThreadCount() const;
    /// Surplus workers end, the idle ones first and the others after their task.
    void setMaximumThreadCount(unsigned int count);
    unsigned int getThreadExpiration() const;
    /// How long a worker stays idle before it ends, from its next wait on; 0 for ever.
    void setThreadExpiration(unsigned int milliseconds);
    /// Forgets the workers that have ended, as `add` and `stop` do by themselves.
    void clearInactiveThreads();

    QueueTypeEnum getQueueType() const;
    unsigned int getTaskQueueLength() const;
    /// Includes ended workers that are not yet forgotten.
    unsigned int getThreadCount() const;
    unsigned int getActiveThreadCount() const;
    unsigned int getIdleThreadCount() const;

private:
    struct State;
    const std::unique_ptr<State> _state;
};

}  // namespace quarnel
