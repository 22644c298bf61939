#include "capture/utils/ThreadPool.h"

#include <algorithm>

#include "capture/utils/WorkerThread.h"
#include "libs/diagnostics/Log.h"

namespace UtilsThreading {

VThreadPool::VThreadPool(int count) : m_Count(std::max(count, 1)) {
    try {
        for (int index = 0; index < m_Count; ++index) {
            m_Threads.emplace_back(&VThreadPool::WorkerLoop, this, index, m_Count);
        }
    } catch (...) {
        Stop();
        throw;
    }
}

VThreadPool::~VThreadPool() {
    Stop();
}

void VThreadPool::Post(std::function<void()> job) {
    const std::lock_guard lock(m_Mutex);
    m_Jobs.push_back(std::move(job));
    m_WorkAvailable.notify_one();
}

void VThreadPool::PostWhenIdle(std::function<void()> job) {
    std::unique_lock lock(m_Mutex);
    m_StateChanged.wait(lock, [this] { return m_IdleCount > 0; });
    m_Jobs.push_back(std::move(job));
    m_WorkAvailable.notify_one();
}

void VThreadPool::WaitUntilIdle() {
    std::unique_lock lock(m_Mutex);
    m_StateChanged.wait(lock, [this] { return m_IdleCount == m_Count && m_Jobs.empty(); });
}

void VThreadPool::WorkerLoop(int index, int count) {
    SetCurrentThreadName(Vantrace::Format("Pool Thread %d of %d", index + 1, count));
    while (true) {
        std::unique_lock lock(m_Mutex);
        ++m_IdleCount;
        m_StateChanged.notify_all();
        m_WorkAvailable.wait(lock, [this] { return m_Stop || !m_Jobs.empty(); });
        if (m_Stop) return;

        --m_IdleCount;
        const std::function<void()> job = std::move(m_Jobs.front());
        m_Jobs.pop_front();
        lock.unlock();
        RunAndLogFailure(job);
    }
}

void VThreadPool::Stop() {
    {
        const std::lock_guard lock(m_Mutex);
        m_Stop = true;
    }
    m_WorkAvailable.notify_all();
    for (std::thread& thread : m_Threads) thread.join();
}

}  // namespace UtilsThreading
