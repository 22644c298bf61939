#pragma once

#include <memory>
#include <mutex>

#include "capture/notification/IPostalService.h"

namespace NotificationSystem {

/// A postal service for requests of which only the latest matters: a job that has not started when
/// the next one is posted is dropped. Jobs run on the service that it wraps.
class VDispatchCollapserDontDispatchIfAnotherQueued final
    : public Zelm::IPostalService,
      public std::enable_shared_from_this<VDispatchCollapserDontDispatchIfAnotherQueued> {
public:
    /// Null when `inner` is.
    static std::shared_ptr<Zelm::IPostalService> Create(
        std::shared_ptr<Zelm::IPostalService> inner);

    void Post(const std::function<void()>& job, std::int64_t reserved = 0) override;

private:
    explicit VDispatchCollapserDontDispatchIfAnotherQueued(
        std::shared_ptr<Zelm::IPostalService> inner);

    void Dispatch(unsigned ticket);

    const std::shared_ptr<Zelm::IPostalService> m_PostalService;
    std::mutex m_Mutex;
    unsigned m_PostCount = 0;  ///< The ticket of the newest post.
    std::function<void()> m_PendingFunction;
};

}  // namespace NotificationSystem
