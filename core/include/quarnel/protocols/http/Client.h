#pragma once

#include <atomic>
#include <list>
#include <memory>
#include <mutex>

#include "quarnel/Export.h"
#include "quarnel/base/ThreadPool.h"
#include "quarnel/protocols/http/ConnectionTask.h"
#include "quarnel/protocols/http/Request.h"

namespace quarnel::protocols::http {

/// Runs plain HTTP requests, on the caller's thread or on workers of its own. There is no TLS.
/// Safe to share between threads, but not for a request to call from its hooks.
class QUARNEL_API Client {
public:
    Client();
    /// A subclass that overrides `taskFinished` calls `stop` in its own destructor.
    virtual ~Client();

    /// The arguments are those of `ThreadPool::start`. Changes nothing while the workers run.
    bool start(unsigned int initialThreadCount, unsigned int maximumThreadCount,
               ThreadPool::QueueTypeEnum queueType = ThreadPool::FIFO, unsigned int priority = 0,
               unsigned int stackSize = 0);
    /// Aborts the asynchronous requests and waits until no worker uses them. Synchronous requests
    /// still work afterwards.
    bool stop();
    /// Stops, and refuses all requests until the next `start`.
    bool shutdown();
    bool isStarted() const { return _started; }

    /// Connects on the caller's thread, and for an asynchronous request again on a worker's. True
    /// when the exchange took place or was queued: how it went is the request's status. An
    /// asynchronous request is borrowed until it `isFinished`, or until `stop`. After false its
    /// message says why, unless the client is not started.
    bool addRequest(Request* request, bool synchronous);

    void setMaximumThreadCount(unsigned int count) { _pool.setMaximumThreadCount(count); }
    /// In milliseconds; both 20 seconds at first.
    void setConnectionTimeout(unsigned int timeout) { _connectionTimeout = timeout; }
    unsigned int getConnectionTimeout() const { return _connectionTimeout; }
    void setDataTimeout(unsigned int timeout) { _dataTimeout = timeout; }
    unsigned int getDataTimeout() const { return _dataTimeout; }

    /// Each task calls this at the end of its run.
    virtual void taskFinished(ConnectionTask* /*task*/) {}
    virtual void clearFinishedTasks();

private:
    bool connect(ConnectionTask& task, Request& request) const;
    bool addAsynchronous(Request& request);
    bool enqueue(std::unique_ptr<ConnectionTask> task);

    std::atomic<bool> _started = false;
    std::atomic<unsigned int> _connectionTimeout = ConnectionTask::DEFAULT_TIMEOUT;
    std::atomic<unsigned int> _dataTimeout = ConnectionTask::DEFAULT_TIMEOUT;
    /// Guards the tasks, and the starting and stopping of the pool.
    std::mutex _mutex;
    std::list<std::unique_ptr<ConnectionTask>> _tasks;
    ThreadPool _pool;
};

}  // namespace quarnel::protocols::http
