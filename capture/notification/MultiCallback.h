#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "capture/notification/IMultiCallback.h"

namespace NotificationSystem {

/// Everything about a group of callbacks that does not depend on their signature.
///
/// The list is replaced rather than changed, so a firing needs no copy of it. Callbacks are never
/// destroyed under the mutex: their destructors may come back to the group.
class VCallbackList {
public:
    struct VEntry {
        CallbackHandle m_Handle;
        std::shared_ptr<const void> m_Callback;
    };
    using Snapshot = std::shared_ptr<const std::vector<VEntry>>;

    CallbackHandle Add(std::shared_ptr<const void> callback);
    bool Add(const std::shared_ptr<const void>& callback, const std::string& name);
    bool Remove(const std::string& name);
    void Remove(CallbackHandle handle);
    void Clear();

    std::uint32_t Count() const { return m_Count; }

    /// The callbacks in the order of their addition; may be null when there are none.
    Snapshot GetSnapshot() const;

private:
    // These need the mutex. A snapshot that they return is to be released after it.
    CallbackHandle AppendCallback(std::shared_ptr<const void> callback);
    [[nodiscard]] Snapshot EraseCallback(CallbackHandle handle);
    [[nodiscard]] Snapshot Replace(std::vector<VEntry> entries);

    mutable std::mutex m_Mutex;
    Snapshot m_Entries;
    std::map<std::string, CallbackHandle> m_Names;
    std::atomic<std::uint32_t> m_Count = 0;
};

template <class Signature>
class VMultiCallback;

/// A group of callbacks that are all called on the firing thread, in the order of their addition.
template <class... Arguments>
class VMultiCallback<void(Arguments...)> : public Zelm::IMultiCallback<void(Arguments...)> {
public:
    using Callback = std::function<void(Arguments...)>;

    bool Add(const Callback& callback, const std::string& name) override {
        return m_List.Add(std::make_shared<Callback>(callback), name);
    }
    CallbackHandle Add(const Callback& callback) override {
        return m_List.Add(std::make_shared<Callback>(callback));
    }
    bool Remove(const std::string& name) override { return m_List.Remove(name); }
    void Remove(CallbackHandle handle) override { m_List.Remove(handle); }
    void Clear() override { m_List.Clear(); }
    std::uint32_t Count() const override { return m_List.Count(); }

    /// True when some callback returned normally. Those that asked to leave are removed at the
    /// end; any other exception ends the firing at once and reaches the caller.
    bool operator()(const Arguments&... arguments) { return Fire(m_List, arguments...); }

    /// Fires a list that holds callbacks of this signature.
    static bool Fire(VCallbackList& list, const Arguments&... arguments) {
        const VCallbackList::Snapshot entries = list.GetSnapshot();
        if (!entries) return false;

        std::vector<CallbackHandle> leaving;
        for (const auto& [handle, callback] : *entries) {
            if (!CallWeakCallback(*static_cast<const Callback*>(callback.get()), arguments...)) {
                leaving.push_back(handle);
            }
        }
        for (const CallbackHandle handle : leaving) list.Remove(handle);
        return leaving.size() < entries->size();
    }

private:
    VCallbackList m_List;
};

}  // namespace NotificationSystem
