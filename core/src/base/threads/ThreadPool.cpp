/*
 * Runs queued tasks on worker threads that are created on demand up to a maximum and end when told
 * to or, with an expiration set, when no task comes. Public methods take the one mutex and work on
 * the state; a worker holds it except while it waits or runs a task. Three conditions carry the
 * signals: a task was queued, the queue ran empty, a worker ended. Ended workers stay in the list
 * until a later call removes them. start must come before add, and the pool does not own the
 * tasks.
 */
#include "quarnel/base/ThreadPool.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <list>
#include <mutex>

#include "quarnel/base/Thread.h"

namespace quarnel {

namespace {

using Lock = std::unique_lock<std::mutex>;
using Milliseconds = std::chrono::milliseconds;

}  // namespace

/// One mutex guards all of this, the workers' flags included, and every operation expects it held.
struct ThreadPool::State {
    struct Worker final : Thread {
        explicit Worker(State& owner) : pool(owner) {}
        // `ended` is set before the thread's last write to the object, so this waits for that
        // write. The ended thread no longer needs the mutex, which the caller holds.
        ~Worker() override { waitUntilInactive(); }

        void run() override { pool.serve(*this); }

        bool isAlive() const { return !ended; }
        bool isServing() const { return !stopRequested; }
        bool isIdle() const { return !stopRequested && !busy; }
        bool isBusy() const { return busy; }
        // A worker told to stop while it runs a task counts as leaving only after the task.
        bool isLeaving() const { return stopRequested && !busy && !ended; }

        State& pool;
        bool busy = false;
        bool stopRequested = false;
        bool ended = false;
    };

    unsigned int count(bool (Worker::*condition)() const) const {
        return static_cast<unsigned int>(std::ranges::count_if(workers, condition));
    }

    bool isBusy() const {
        return count(&Worker::isAlive) >= maximumThreadCount && count(&Worker::isIdle) == 0;
    }

    /// The body of a worker's thread, and so the one operation that locks by itself.
    void serve(Worker& worker) {
        Lock lock(mutex);
        while (ThreadTask* task = getNextTask(lock, worker)) {
            worker.busy = true;
            lock.unlock();
            // Runs unlocked, so that others go on and the task may use the pool. The worker does
            // not touch the task afterwards.
            task->run();
            lock.lock();
            worker.busy = false;
        }
        // An expired worker was never told to stop; the flag keeps it from counting as idle or
        // serving.
        worker.stopRequested = worker.ended = true;
        // The call to a task may have gone to this worker just as it was told to leave.
        if (!tasks.empty()) taskQueued.notify_one();
        workerEnded.notify_all();
    }

    /// Null when the worker is to end.
    ThreadTask* getNextTask(Lock& lock, const Worker& worker) {
        const auto isNeeded = [&] { return worker.stopRequested || !tasks.empty(); };
        // Read before each wait, so a new expiration does not reach a worker that is already
        // waiting. 0 waits without limit.
        if (expiration == 0) {
            taskQueued.wait(lock, isNeeded);
        } else {
            taskQueued.wait_for(lock, Milliseconds(expiration), isNeeded);
        }
        if (worker.stopRequested || tasks.empty()) return nullptr;
        return unqueue(queueType == LIFO ? std::prev(tasks.end()) : tasks.begin());
    }

    ThreadTask* unqueue(std::deque<ThreadTask*>::iterator place) {
        ThreadTask* const task = *place;
        tasks.erase(place);
        if (tasks.empty()) queueEmptied.notify_all();
        return task;
    }

    void enqueue(ThreadTask* task) {
        tasks.push_back(task);
        taskQueued.notify_one();
        // A woken worker still counts as idle and its task as queued until this thread releases
        // the mutex, so the two balance.
        growToDemand();
        clearInactiveThreads();
    }

    /// `wait` is given the lock and the condition, and tells whether that came true.
    template <class Wait>
    bool enqueueWhenEmpty(Lock lock, ThreadTask* task, Wait wait) {
        if (!running || !task) return false;
        const auto wasStopped = [this, before = stops] { return stops != before; };
        // A stop empties the queue too, so `stops` has to be checked even when the wait succeeded.
        if (!wait(lock, [&] { return tasks.empty() || wasStopped(); }) || wasStopped()) {
            return false;
        }
        enqueue(task);
        return true;
    }

    void dropTasks() {
        tasks.clear();
        queueEmptied.notify_all();
    }

    bool addThread() {
        // The worker is built inside the list because its thread keeps its address. Starting under
        // the mutex works, as start waits only until the thread is about to enter run, before
        // serve locks.
        if (workers.emplace_back(*this).start(priority, stackSize)) return true;
        workers.pop_back();
        return false;
    }

    void growToDemand() {
        // Workers told to leave do not count, so a replacement can start while they finish their
        // tasks. With 3 tasks queued, 1 idle worker and room enough, 2 threads are added.
        while (count(&Worker::isServing) < maximumThreadCount &&
               count(&Worker::isIdle) < tasks.size()) {
            if (!addThread()) break;
        }
    }

    void shrinkTo(unsigned int limit) {
        unsigned int serving = count(&Worker::isServing);
        // Idle workers go first, then busy ones, which still finish their task. To get from 4
        // serving workers, 1 of them idle, to 2, the idle one and one busy one are told.
        for (const auto isCandidate : {&Worker::isIdle, &Worker::isServing}) {
            for (Worker& worker : workers) {
                if (serving <= limit || !(worker.*isCandidate)()) continue;
                worker.stopRequested = true;
                --serving;
            }
        }
        taskQueued.notify_all();
    }

    /// Waits for the workers that were told to end and have no task to finish.
    void collectLeavers(Lock& lock) {
        workerEnded.wait(lock, [this] { return count(&Worker::isLeaving) == 0; });
        clearInactiveThreads();
    }

    void clearInactiveThreads() {
        workers.remove_if([](const Worker& worker) { return worker.ended; });
    }

    void requestStop() {
        running = false;
        ++stops;
        dropTasks();
        shrinkTo(0);
    }

    bool stop(Lock& lock) {
        constexpr unsigned int kLongestGrace = 100;
        requestStop();
        // One millisecond for each thread, up to 100, and one more: 4 threads give 5 ms. A worker
        // whose task lasts longer stays in the list, and stop gives false.
        const Milliseconds grace(std::min(maximumThreadCount, kLongestGrace) + 1);
        workerEnded.wait_for(lock, grace, [this] { return count(&Worker::isAlive) == 0; });
        collectLeavers(lock);
        return workers.empty();
    }

    std::mutex mutex;
    std::condition_variable taskQueued;
    std::condition_variable queueEmptied;
    std::condition_variable workerEnded;
    std::deque<ThreadTask*> tasks;
    std::list<Worker> workers;

    QueueTypeEnum queueType = FIFO;
    unsigned int maximumThreadCount = 1;
    unsigned int priority = 0;
    unsigned int stackSize = 0;
    unsigned int expiration = 0;
    bool running = false;
    unsigned long stops = 0;  ///< Shows a waiting producer a stop that a new start has followed.
};

ThreadTask::~ThreadTask() = default;

ThreadPool::ThreadPool() : _state(std::make_unique<State>()) {}

ThreadPool::~ThreadPool() {
    Lock lock(_state->mutex);
    _state->requestStop();
    // Unlike stop, this waits without limit, since a worker with a running task still needs the
    // state.
    _state->workerEnded.wait(lock, [this] { return _state->count(&State::Worker::isAlive) == 0; });
    _state->clearInactiveThreads();
}

bool ThreadPool::start(unsigned int initialThreadCount, unsigned int maximumThreadCount,
                       QueueTypeEnum queueType, unsigned int priority, unsigned int stackSize) {
    Lock lock(_state->mutex);
    // Starting again first stops the pool and drops its queue, and fails while an old task still
    // runs.
    if (!_state->stop(lock)) return false;
    _state->maximumThreadCount = std::max(initialThreadCount, maximumThreadCount);
    _state->queueType = queueType;
    _state->priority = priority;
    _state->stackSize = stackSize;
    for (unsigned int i = 0; i < initialThreadCount; ++i) {
        if (!_state->addThread()) break;
    }
    // Some threads missing is no failure, but at least one must have started unless none was asked
    // for.
    _state->running = initialThreadCount == 0 || !_state->workers.empty();
    return _state->running;
}

bool ThreadPool::stop() {
    Lock lock(_state->mutex);
    return _state->stop(lock);
}

bool ThreadPool::isRunning() const {
    const Lock lock(_state->mutex);
    return _state->running;
}

bool ThreadPool::isStopped() const {
    const Lock lock(_state->mutex);
    return !_state->running && _state->workers.empty();
}

bool ThreadPool::isBusy() const {
    const Lock lock(_state->mutex);
    return _state->isBusy();
}

bool ThreadPool::isIdle() const {
    const Lock lock(_state->mutex);
    return _state->tasks.empty() && _state->count(&State::Worker::isBusy) == 0;
}

bool ThreadPool::add(ThreadTask* task, bool force) {
    const Lock lock(_state->mutex);
    if (!_state->running || !task || (!force && _state->isBusy())) return false;
    _state->enqueue(task);
    return true;
}

bool ThreadPool::addWhenEmptyQueue(ThreadTask* task) {
    return _state->enqueueWhenEmpty(Lock(_state->mutex), task, [this](Lock& lock, auto condition) {
        _state->queueEmptied.wait(lock, condition);
        return true;
    });
}

bool ThreadPool::addWhenEmptyQueue(ThreadTask* task, unsigned int milliseconds) {
    return _state->enqueueWhenEmpty(Lock(_state->mutex), task, [&](Lock& lock, auto condition) {
        return _state->queueEmptied.wait_for(lock, Milliseconds(milliseconds), condition);
    });
}

bool ThreadPool::remove(ThreadTask* task) {
    if (!task) return false;
    const Lock lock(_state->mutex);
    // Compares by operator== from the front, and takes the first match. A task that already runs
    // is no longer queued and is not found.
    const auto place = std::ranges::find_if(
        _state->tasks, [task](const ThreadTask* queued) { return queued->operator==(*task); });
    if (place == _state->tasks.end()) return false;
    _state->unqueue(place);
    return true;
}

bool ThreadPool::removeAllTasks() {
    const Lock lock(_state->mutex);
    _state->dropTasks();
    return true;
}

unsigned int ThreadPool::getMaximumThreadCount() const {
    const Lock lock(_state->mutex);
    return _state->maximumThreadCount;
}

void ThreadPool::setMaximumThreadCount(unsigned int count) {
    Lock lock(_state->mutex);
    _state->maximumThreadCount = count;
    // Surplus workers are told to leave before threads are added for queued tasks; then those
    // without a task are waited for.
    _state->shrinkTo(count);
    _state->growToDemand();
    _state->collectLeavers(lock);
}

unsigned int ThreadPool::getThreadExpiration() const {
    const Lock lock(_state->mutex);
    return _state->expiration;
}

void ThreadPool::setThreadExpiration(unsigned int milliseconds) {
    const Lock lock(_state->mutex);
    _state->expiration = milliseconds;
}

void ThreadPool::clearInactiveThreads() {
    const Lock lock(_state->mutex);
    _state->clearInactiveThreads();
}

ThreadPool::QueueTypeEnum ThreadPool::getQueueType() const {
    const Lock lock(_state->mutex);
    return _state->queueType;
}

unsigned int ThreadPool::getTaskQueueLength() const {
    const Lock lock(_state->mutex);
    return static_cast<unsigned int>(_state->tasks.size());
}

unsigned int ThreadPool::getThreadCount() const {
    const Lock lock(_state->mutex);
    // Includes ended workers that have not been cleared yet, unlike the active count.
    return static_cast<unsigned int>(_state->workers.size());
}

unsigned int ThreadPool::getActiveThreadCount() const {
    const Lock lock(_state->mutex);
    return _state->count(&State::Worker::isAlive);
}

unsigned int ThreadPool::getIdleThreadCount() const {
    const Lock lock(_state->mutex);
    return _state->count(&State::Worker::isIdle);
}

}  // namespace quarnel
