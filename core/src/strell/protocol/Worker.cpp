#include "core/src/strell/protocol/Worker.h"

#include <future>

namespace quarnel::strell {

bool Worker::post(Task task) {
    return _tasks.push(std::make_shared<Task>(std::move(task)));
}

bool Worker::isCurrent() const {
    unsigned long id = 0;
    return getThreadID(id) && id == getCurrentThreadID();
}

Outcome Worker::call(const std::function<Outcome()>& work) {
    if (isCurrent()) return failure("A thread cannot wait for its own commands.");

    Outcome outcome = failure("Thread to route to is inactive.");
    const auto done = std::make_shared<std::promise<void>>();
    const std::future<void> wait = done->get_future();
    // Fires when the task is destroyed, whether or not it has run.
    std::shared_ptr<void> signal(nullptr, [done](void*) { done->set_value(); });
    post([&, signal = std::move(signal)] { outcome = work(); });
    wait.wait();
    return outcome;
}

void Worker::stop() {
    _stopping = true;
    _tasks.close();
    waitUntilInactive();
}

void Worker::run() {
    for (Rest rest = kIdle; !_stopping; rest = step()) {
        runNextTask(rest);
        if (_stopping) break;
    }
    _tasks.close();
    while (_tasks.pop().message) {
    }
    finish();
}

void Worker::runNextTask(Rest rest) {
    ThreadMessageQueue<Task>::Element next;
    if (rest) {
        _tasks.tryPop(next, *rest);
    } else {
        next = _tasks.pop();
    }
    if (next.message) (*next.message)();
}

}  // namespace quarnel::strell
