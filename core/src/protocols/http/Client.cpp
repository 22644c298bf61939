/*
 * Runs HTTP requests on the calling thread or on a thread pool. Each request gets a ConnectionTask
 * that connects on the caller's thread, so an unreachable server is reported at once. An
 * asynchronous task then gives its connection up and waits in the pool, while _tasks owns it until
 * it has finished. The list is guarded by _mutex, and requests are accepted only after a
 * successful start and before shutdown.
 */
#include "quarnel/protocols/http/Client.h"

#include <new>

namespace quarnel::protocols::http {
namespace {

constexpr char kNotRunning[] = "HTTP Client thread pool is not running";

bool refuse(Request& request, const char* message) {
    request.fail(message);
    return false;
}

}  // namespace

Client::Client() = default;

Client::~Client() {
    shutdown();
}

bool Client::start(unsigned int initialThreadCount, unsigned int maximumThreadCount,
                   ThreadPool::QueueTypeEnum queueType, unsigned int priority,
                   unsigned int stackSize) {
    clearFinishedTasks();
    const std::lock_guard lock(_mutex);
    _started = _pool.isRunning() ||
               _pool.start(initialThreadCount, maximumThreadCount, queueType, priority, stackSize);
    return _started;
}

bool Client::stop() {
    const std::lock_guard lock(_mutex);
    _pool.removeAllTasks();
    // Aborting has to come before the wait: it shuts the sockets down, which wakes a worker
    // blocked on one and lets the pool stop.
    for (const auto& task : _tasks) task->abort();
    while (!_pool.stop()) {
        // Each round waits a moment for the tasks that are still handing over a response.
    }
    for (const auto& task : _tasks) {
        if (!task->isFinished()) task->run();  // never left the queue; now marks its request
    }
    _tasks.clear();
    return true;
}

bool Client::shutdown() {
    _started = false;
    return stop();
}

bool Client::addRequest(Request* request, bool synchronous) {
    if (!_started || !request) return false;
    if (!synchronous) return addAsynchronous(*request);
    // A local object is enough here, because run returns only when the exchange is over.
    ConnectionTask task(this);
    if (!connect(task, *request)) return false;
    task.run();
    return true;
}

bool Client::connect(ConnectionTask& task, Request& request) const {
    task.setDataTimeout(_dataTimeout);
    if (task.initialize(&request, _connectionTimeout)) return true;
    request.reportFailure();
    return false;
}

bool Client::addAsynchronous(Request& request) {
    clearFinishedTasks();
    if (!_pool.isRunning()) return refuse(request, kNotRunning);
    std::unique_ptr<ConnectionTask> task(new (std::nothrow) ConnectionTask(this));
    if (!task) {
        return refuse(request, "Failed to create Connection Task for HTTP Client thread pool");
    }
    if (!connect(*task, request)) return false;
    task->postpone();
    request.setStatus(Request::DOWNLOADING);
    return enqueue(std::move(task)) || refuse(request, kNotRunning);
}

bool Client::enqueue(std::unique_ptr<ConnectionTask> task) {
    const std::lock_guard lock(_mutex);
    // The list owns the task before the pool learns its address, as a worker may start on it
    // immediately. The lock keeps it last in the list, so pop_back removes this very task if the
    // pool refuses it.
    if (_pool.add(_tasks.emplace_back(std::move(task)).get(), /*force*/ true)) return true;
    _tasks.pop_back();
    return false;
}

void Client::clearFinishedTasks() {
    const std::lock_guard lock(_mutex);
    // Setting that flag is the last thing run does, so no worker still uses a task that is
    // destroyed here.
    _tasks.remove_if([](const auto& task) { return task->isFinished(); });
}

}  // namespace quarnel::protocols::http
