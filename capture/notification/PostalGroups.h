#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "capture/notification/MultiCallback.h"

namespace NotificationSystem {

class VJobGate;

/// Everything about a postal signal that does not depend on its signature: one group of callbacks
/// for each postal service. Neither callbacks nor services are destroyed under the mutex.
class VPostalGroups {
public:
    using Service = std::shared_ptr<Zelm::IPostalService>;
    struct VGroup {
        Service m_Service;  ///< Null for the synchronous group, which comes first.
        std::shared_ptr<VCallbackList> m_Callbacks;
    };
    using Snapshot = std::shared_ptr<const std::vector<VGroup>>;

    VPostalGroups();
    ~VPostalGroups();

    CallbackHandle Add(const Service& service, const std::shared_ptr<const void>& callback);
    bool Add(const Service& service, const std::shared_ptr<const void>& callback,
             const std::string& name);
    bool Remove(const std::string& name);
    void Remove(CallbackHandle handle);
    void Clear();
    std::uint32_t Count() const;

    bool HasGroups() const { return m_HasGroups; }

    /// Drops the groups that have become empty and returns the others.
    Snapshot Prune();

    /// Posts a job that runs only until `CancelPostedJobs`.
    void Post(Zelm::IPostalService& service, std::function<void()> job);
    void CancelPostedJobs();

private:
    Snapshot GetSnapshot() const;

    // These need the mutex. A snapshot that they return is to be released after it.
    VCallbackList& FindOrAddGroup(const Service& service);
    [[nodiscard]] Snapshot Replace(std::vector<VGroup> groups);

    mutable std::mutex m_Mutex;
    Snapshot m_Groups;
    std::atomic<bool> m_HasGroups = false;
    const std::shared_ptr<VJobGate> m_Gate;
};

}  // namespace NotificationSystem
