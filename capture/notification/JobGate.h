#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

namespace NotificationSystem {

/// Lets queued jobs run only while the object that they refer to is alive.
class VJobGate {
public:
    /// Runs `job` unless the gate is closed.
    void Run(const std::function<void()>& job);

    /// Admits no further job, and waits for those that are running on other threads.
    void Close();

private:
    void Leave();

    std::mutex m_Mutex;
    std::condition_variable m_JobEnded;
    std::vector<std::thread::id> m_Inside;
    bool m_Closed = false;
};

}  // namespace NotificationSystem
