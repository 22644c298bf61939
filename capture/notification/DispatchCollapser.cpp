/*
 * Forwards every post to the wrapped service as a numbered ticket but keeps only the newest job,
 * so outdated tickets find nothing to do.
 */
#include "capture/notification/DispatchCollapser.h"

#include <utility>

#include "capture/notification/IMultiCallback.h"

namespace NotificationSystem {

using VCollapser = VDispatchCollapserDontDispatchIfAnotherQueued;

std::shared_ptr<Zelm::IPostalService> VCollapser::Create(
    std::shared_ptr<Zelm::IPostalService> inner) {
    if (!inner) return nullptr;
    return std::shared_ptr<VCollapser>(new VCollapser(std::move(inner)));
}

VCollapser::VDispatchCollapserDontDispatchIfAnotherQueued(
    std::shared_ptr<Zelm::IPostalService> inner)
    : m_PostalService(std::move(inner)) {}

void VCollapser::Post(const std::function<void()>& job, std::int64_t reserved) {
    std::function<void()> swapped = job;  // ends up as the dropped job, destroyed after the lock
    const std::lock_guard lock(m_Mutex);
    m_PendingFunction.swap(swapped);
    // If two posts are queued, ticket 1 meets a count of 2 and does nothing, and ticket 2 takes
    // the job. Posting under the mutex relies on the inner service never running a job before it
    // returns.
    m_PostalService->Post(
        [self = shared_from_this(), ticket = ++m_PostCount] { self->Dispatch(ticket); }, reserved);
}

void VCollapser::Dispatch(unsigned ticket) {
    std::function<void()> job;
    {
        const std::lock_guard lock(m_Mutex);
        if (ticket == m_PostCount) job.swap(m_PendingFunction);
    }
    if (job) CallWeakCallback(job);
}

}  // namespace NotificationSystem
