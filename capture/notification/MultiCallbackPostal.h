#pragma once

#include <utility>

#include "capture/notification/PostalGroups.h"

namespace NotificationSystem {

template <class Signature>
class VMultiCallbackPostal;

/// A signal that calls each subscriber either synchronously or through a postal service.
///
/// Firing one that has no subscribers costs a single load. Destroying it cancels the jobs that it
/// has posted, so that a callback never gets a pointer to an owner that is gone.
template <class... Arguments>
class VMultiCallbackPostal<void(Arguments...)>
    : public Zelm::IMultiCallbackPostal<void(Arguments...)> {
public:
    using Callback = std::function<void(Arguments...)>;
    using Service = std::shared_ptr<Zelm::IPostalService>;

    VMultiCallbackPostal() = default;

    /// Subscriptions that name no service use `defaultService`; null means synchronous.
    explicit VMultiCallbackPostal(Service defaultService)
        : m_DefaultService(std::move(defaultService)) {}

    bool Add(const Callback& callback, const std::string& name) override {
        return m_Groups.Add(m_DefaultService, std::make_shared<Callback>(callback), name);
    }
    CallbackHandle Add(const Callback& callback) override {
        return Add(callback, m_DefaultService);
    }
    CallbackHandle Add(const Callback& callback, Service service) override {
        return m_Groups.Add(service, std::make_shared<Callback>(callback));
    }
    CallbackHandle AddSynchronous(const Callback& callback) override {
        return Add(callback, Service());
    }
    bool Remove(const std::string& name) override { return m_Groups.Remove(name); }
    void Remove(CallbackHandle handle) override { m_Groups.Remove(handle); }

    /// Unlike `Remove`, this does not withdraw callbacks from jobs that are already queued.
    void Clear() override { m_Groups.Clear(); }
    std::uint32_t Count() const override { return m_Groups.Count(); }

    /// Calls the synchronous subscribers, then posts one job with copies of the arguments to each
    /// service. True when a synchronous callback returned normally or a posted one is waiting. An
    /// exception from a synchronous callback reaches the caller, and nothing is posted.
    bool operator()(const Arguments&... arguments) {
        return m_Groups.HasGroups() && Dispatch(arguments...);
    }

    /// Ends postal delivery for good, waiting for callbacks that are running on other threads. An
    /// owner whose other members die before the signal calls this first in its destructor.
    void CancelPostedJobs() { m_Groups.CancelPostedJobs(); }

private:
    using Group = VMultiCallback<void(Arguments...)>;

    [[gnu::noinline]] bool Dispatch(const Arguments&... arguments) {
        bool answered = false;
        const VPostalGroups::Snapshot groups = m_Groups.Prune();
        for (const VPostalGroups::VGroup& group : *groups) {
            if (group.m_Service) {
                m_Groups.Post(*group.m_Service, [callbacks = group.m_Callbacks, arguments...] {
                    Group::Fire(*callbacks, arguments...);
                });
                answered |= group.m_Callbacks->Count() > 0;
            } else {
                answered |= Group::Fire(*group.m_Callbacks, arguments...);
            }
        }
        return answered;
    }

    const Service m_DefaultService;
    VPostalGroups m_Groups;
};

}  // namespace NotificationSystem
