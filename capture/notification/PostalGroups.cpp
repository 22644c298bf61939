/*
 * Sorts callbacks by the service they are to run on and hands the sorted list out as a snapshot. A
 * published list is not altered: a group is added or dropped in a copy, which Replace swaps in
 * under the mutex, so a reader can walk its snapshot without the lock. The callback lists inside
 * are shared between snapshots, so a callback removed through one is gone from the older ones too.
 */
#include "capture/notification/PostalGroups.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "capture/notification/JobGate.h"

namespace NotificationSystem {

VPostalGroups::VPostalGroups()
    : m_Groups(std::make_shared<std::vector<VGroup>>()), m_Gate(std::make_shared<VJobGate>()) {}

VPostalGroups::~VPostalGroups() {
    CancelPostedJobs();
    Clear();
}

CallbackHandle VPostalGroups::Add(const Service& service,
                                  const std::shared_ptr<const void>& callback) {
    // Held from the search to the insertion, since Prune could otherwise drop the new group while
    // it is still empty, and the callback with it.
    const std::lock_guard lock(m_Mutex);
    return FindOrAddGroup(service).Add(callback);
}

bool VPostalGroups::Add(const Service& service, const std::shared_ptr<const void>& callback,
                        const std::string& name) {
    const std::lock_guard lock(m_Mutex);
    return FindOrAddGroup(service).Add(callback, name);
}

bool VPostalGroups::Remove(const std::string& name) {
    bool found = false;
    const Snapshot groups = GetSnapshot();
    // There is no early exit, as the same name may be in the groups of several services.
    for (const VGroup& group : *groups) found |= group.m_Callbacks->Remove(name);
    Prune();
    return found;
}

void VPostalGroups::Remove(CallbackHandle handle) {
    const Snapshot groups = GetSnapshot();
    for (const VGroup& group : *groups) group.m_Callbacks->Remove(handle);
    Prune();
}

void VPostalGroups::Clear() {
    // Declared before the lock, so it is destroyed after the unlock, when a callback's destructor
    // may call back into this object.
    Snapshot retired;
    const std::lock_guard lock(m_Mutex);
    retired = Replace({});
}

std::uint32_t VPostalGroups::Count() const {
    const std::lock_guard lock(m_Mutex);
    std::uint32_t count = 0;
    for (const VGroup& group : *m_Groups) count += group.m_Callbacks->Count();
    return count;
}

VPostalGroups::Snapshot VPostalGroups::Prune() {
    const auto isEmpty = [](const VGroup& group) { return group.m_Callbacks->Count() == 0; };
    Snapshot retired;
    const std::lock_guard lock(m_Mutex);
    if (std::ranges::any_of(*m_Groups, isEmpty)) {
        auto groups = *m_Groups;
        std::erase_if(groups, isEmpty);
        retired = Replace(std::move(groups));
    }
    return m_Groups;
}

void VPostalGroups::Post(Zelm::IPostalService& service, std::function<void()> job) {
    // The job shares ownership of the gate and does not refer to this object, so it can still ask
    // the gate after the object is gone.
    service.Post([gate = m_Gate, job = std::move(job)] { gate->Run(job); });
}

void VPostalGroups::CancelPostedJobs() {
    m_Gate->Close();
}

VPostalGroups::Snapshot VPostalGroups::GetSnapshot() const {
    const std::lock_guard lock(m_Mutex);
    return m_Groups;
}

VCallbackList& VPostalGroups::FindOrAddGroup(const Service& service) {
    const auto found = std::ranges::find(*m_Groups, service, &VGroup::m_Service);
    if (found != m_Groups->end()) return *found->m_Callbacks;

    const auto callbacks = std::make_shared<VCallbackList>();
    auto groups = *m_Groups;
    // With groups for A and B, a null service gives null, A, B, while a new service C gives A, B,
    // C.
    groups.insert(service ? groups.end() : groups.begin(), {service, callbacks});
    std::ignore = Replace(std::move(groups));  // destroys no group: all are in the new list too
    return *callbacks;
}

VPostalGroups::Snapshot VPostalGroups::Replace(std::vector<VGroup> groups) {
    Snapshot next = std::make_shared<std::vector<VGroup>>(std::move(groups));
    m_HasGroups = !next->empty();
    return std::exchange(m_Groups, std::move(next));
}

}  // namespace NotificationSystem
