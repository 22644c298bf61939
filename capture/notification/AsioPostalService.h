#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "capture/notification/IPostalService.h"

namespace boost::asio {
class io_context;
}

namespace Zelm {

/// A postal service that lets its holder add Asio work of its own to the event loop.
class IAsioPostalService : public IPostalService {
public:
    virtual boost::asio::io_context& GetIoServiceRef() = 0;
    virtual std::shared_ptr<boost::asio::io_context> GetIoService() = 0;
};

}  // namespace Zelm

namespace NotificationSystem {

/// Runs jobs on worker threads, starting them in the order of posting. It can be stopped and
/// started again; jobs posted in between wait. An exception that leaves a job is logged.
///
/// A job may stop its own service, or hold the last reference to it.
class VAsioPostalService final : public Zelm::IAsioPostalService {
public:
    /// Workers are called `name` followed by their index. With none, the service starts stopped.
    VAsioPostalService(std::string name, unsigned threadCount);

    /// Stops the service. Jobs posted while it was stopped are discarded.
    ~VAsioPostalService() override;

    /// False when the service is running already or `threadCount` is 0. It waits for a `Stop` that
    /// is under way, so a job must not call it while another thread may be stopping the service.
    bool Start(unsigned threadCount);

    /// Lets the workers empty the queue and waits for them, except for the calling one. False when
    /// the service was not running.
    bool Stop();

    bool IsRunning() const;

    void Post(const std::function<void()>& job, std::int64_t reserved = 0) override;
    boost::asio::io_context& GetIoServiceRef() override { return *m_IoService; }
    std::shared_ptr<boost::asio::io_context> GetIoService() override { return m_IoService; }

private:
    void JoinOthers(std::unique_lock<std::mutex>& lock);

    const std::string m_Name;
    const std::shared_ptr<boost::asio::io_context> m_IoService;

    mutable std::mutex m_Mutex;
    std::shared_ptr<std::atomic<bool>> m_StopRequested;  ///< Of the current workers, if any.
    std::vector<std::thread> m_Threads;
    bool m_IsJoining = false;
    std::condition_variable m_Joined;
};

}  // namespace NotificationSystem
