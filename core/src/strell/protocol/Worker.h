#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <optional>

#include "core/src/strell/protocol/Outcome.h"
#include "quarnel/strell/protocol/ThreadMessageQueue.h"

namespace quarnel::strell {

/// A thread that does its work in short steps, and between them the tasks that others give it. What
/// only its tasks and steps touch needs no lock. A subclass calls `stop` in its destructor.
class Worker : public Thread {
public:
    using Task = std::function<void()>;

    /// A task that the thread does not live to run is destroyed unrun. False once it has
    /// stopped.
    bool post(Task task);
    /// Runs `work` on the thread and waits for it. Fails when the thread has stopped, and on the
    /// thread itself.
    Outcome call(const std::function<Outcome()>& work);
    /// Waits for the thread's end.
    void stop();
    bool isCurrent() const;

protected:
    /// How long the next step can wait; without a value, until there has been a task.
    using Rest = std::optional<std::chrono::microseconds>;
    static constexpr Rest kNoRest = std::chrono::microseconds::zero();
    static constexpr Rest kIdle = std::nullopt;

    virtual Rest step() = 0;
    /// The last thing that the thread does.
    virtual void finish() = 0;
    bool isStopping() const { return _stopping; }

private:
    void run() final;
    void runNextTask(Rest rest);

    ThreadMessageQueue<Task> _tasks;
    std::atomic<bool> _stopping = false;
};

}  // namespace quarnel::strell
