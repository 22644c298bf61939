/*
 * Records the thread of each running job, so that closing can wait for exactly those on other
 * threads.
 */
#include "capture/notification/JobGate.h"

#include <algorithm>

namespace NotificationSystem {

void VJobGate::Run(const std::function<void()>& job) {
    {
        const std::lock_guard lock(m_Mutex);
        if (m_Closed) return;
        m_Inside.push_back(std::this_thread::get_id());
    }
    try {
        job();
    } catch (...) {
        Leave();
        throw;
    }
    Leave();
}

void VJobGate::Leave() {
    const std::lock_guard lock(m_Mutex);
    m_Inside.erase(std::ranges::find(m_Inside, std::this_thread::get_id()));
    m_JobEnded.notify_all();
}

void VJobGate::Close() {
    std::unique_lock lock(m_Mutex);
    m_Closed = true;
    // The caller's own entries don't count, or a job closing its gate would wait for itself: with
    // A, A, B inside, thread A waits only for B.
    m_JobEnded.wait(lock, [this] {
        return std::ranges::count(m_Inside, std::this_thread::get_id()) == std::ssize(m_Inside);
    });
}

}  // namespace NotificationSystem
