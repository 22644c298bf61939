#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

namespace UtilsThreading {

/// Runs jobs on a fixed set of workers, starting them in the order of posting. Any thread may post,
/// a job too. An exception that leaves a job is logged, and its worker goes on.
class VThreadPool {
public:
    /// Starts `count` workers, and at least one.
    explicit VThreadPool(int count);

    /// Waits for the running jobs and discards the queued ones. Not to be reached from a job.
    ~VThreadPool();

    void Post(std::function<void()> job);

    /// Waits until some worker is idle, then posts.
    void PostWhenIdle(std::function<void()> job);

    /// Returns when no job is queued or running. Not to be called from a job.
    void WaitUntilIdle();

private:
    void WorkerLoop(int index, int count);
    void Stop();

    const int m_Count;
    std::mutex m_Mutex;
    std::condition_variable m_WorkAvailable;
    std::condition_variable m_StateChanged;
    bool m_Stop = false;
    int m_IdleCount = 0;
    std::deque<std::function<void()>> m_Jobs;
    std::vector<std::thread> m_Threads;
};

}  // namespace UtilsThreading
