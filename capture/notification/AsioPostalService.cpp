#include "capture/notification/AsioPostalService.h"

#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <utility>

#include "capture/notification/IMultiCallback.h"
#include "capture/utils/WorkerThread.h"

namespace NotificationSystem {
namespace {

void WakeOneWorker(boost::asio::io_context& loop) {
    boost::asio::post(loop, [] {});
}

// Workers end on a flag rather than when the loop runs out of work: a running job counts as work,
// so a job that stops its own service would wait for the other workers for ever. They share the
// loop's ownership because such a job may destroy the service as well.
void Run(const std::string& name, const std::shared_ptr<boost::asio::io_context>& loop,
         const std::shared_ptr<std::atomic<bool>>& stopRequested) {
    UtilsThreading::SetCurrentThreadName(name);
    const auto serve = [&] {
        while (!*stopRequested && loop->run_one() > 0) continue;
        loop->poll();
    };
    while (!UtilsThreading::RunAndLogFailure(serve)) continue;
    WakeOneWorker(*loop);
}

}  // namespace

VAsioPostalService::VAsioPostalService(std::string name, unsigned threadCount)
    : m_Name(std::move(name)), m_IoService(std::make_shared<boost::asio::io_context>()) {
    // Work that never finishes keeps the loop from stopping by itself.
    m_IoService->get_executor().on_work_started();
    try {
        Start(threadCount);
    } catch (...) {
        Stop();
        throw;
    }
}

VAsioPostalService::~VAsioPostalService() {
    Stop();
    std::unique_lock lock(m_Mutex);
    JoinOthers(lock);
    for (std::thread& callingWorker : m_Threads) callingWorker.detach();
}

bool VAsioPostalService::Start(unsigned threadCount) {
    std::unique_lock lock(m_Mutex);
    m_Joined.wait(lock, [this] { return !m_IsJoining; });
    if (m_StopRequested || threadCount == 0) return false;
    if (m_IoService->stopped()) m_IoService->restart();
    m_StopRequested = std::make_shared<std::atomic<bool>>(false);
    for (unsigned i = 0; i < threadCount; ++i) {
        m_Threads.emplace_back(Run, m_Name + std::to_string(i), m_IoService, m_StopRequested);
    }
    return true;
}

bool VAsioPostalService::Stop() {
    std::unique_lock lock(m_Mutex);
    if (!m_StopRequested) return false;
    *std::exchange(m_StopRequested, nullptr) = true;
    WakeOneWorker(*m_IoService);
    JoinOthers(lock);
    return true;
}

bool VAsioPostalService::IsRunning() const {
    const std::lock_guard lock(m_Mutex);
    return m_StopRequested != nullptr;
}

void VAsioPostalService::Post(const std::function<void()>& job, std::int64_t) {
    boost::asio::post(*m_IoService, [job] { CallWeakCallback(job); });
}

// The calling thread, when it is a worker, stays in the list to be joined later. The wait is
// outside the lock, which the remaining jobs may need.
void VAsioPostalService::JoinOthers(std::unique_lock<std::mutex>& lock) {
    std::vector<std::thread> others;
    for (std::thread& thread : std::exchange(m_Threads, {})) {
        const bool isCaller = thread.get_id() == std::this_thread::get_id();
        (isCaller ? m_Threads : others).push_back(std::move(thread));
    }

    m_IsJoining = true;
    lock.unlock();
    for (std::thread& thread : others) thread.join();
    lock.lock();
    m_IsJoining = false;
    m_Joined.notify_all();
}

}  // namespace NotificationSystem
