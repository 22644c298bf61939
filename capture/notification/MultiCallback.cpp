/*
 * Keeps callbacks in a list that is never edited in place: each change builds a new one under the
 * mutex and swaps it in through Replace. A firing walks the snapshot that it fetched, untouched by
 * later changes. Removals hand the old list back to the public method, which releases it after
 * unlocking.
 */
#include "capture/notification/MultiCallback.h"

#include <algorithm>
#include <tuple>
#include <utility>

namespace NotificationSystem {
namespace {

CallbackHandle NewHandle() {
    static std::atomic<std::uint64_t> last = 0;
    // Incrementing first makes 1 the first handle, so 0 stays free for the empty one.
    return CallbackHandle{++last};
}

}  // namespace

CallbackHandle VCallbackList::Add(std::shared_ptr<const void> callback) {
    const std::lock_guard lock(m_Mutex);
    return AppendCallback(std::move(callback));
}

bool VCallbackList::Add(const std::shared_ptr<const void>& callback, const std::string& name) {
    const std::lock_guard lock(m_Mutex);
    if (m_Names.contains(name)) return false;
    m_Names.emplace(name, AppendCallback(callback));
    return true;
}

bool VCallbackList::Remove(const std::string& name) {
    // Declared before the lock and therefore destroyed after it: this may be the last reference to
    // the callback.
    Snapshot retired;
    const std::lock_guard lock(m_Mutex);
    const auto named = m_Names.find(name);
    if (named == m_Names.end()) return false;
    retired = EraseCallback(named->second);
    // The name is freed even if its callback was already removed by handle and nothing was erased
    // above.
    m_Names.erase(named);
    return true;
}

void VCallbackList::Remove(CallbackHandle handle) {
    Snapshot retired;
    const std::lock_guard lock(m_Mutex);
    retired = EraseCallback(handle);
}

void VCallbackList::Clear() {
    Snapshot retired;
    const std::lock_guard lock(m_Mutex);
    retired = Replace({});
}

VCallbackList::Snapshot VCallbackList::GetSnapshot() const {
    const std::lock_guard lock(m_Mutex);
    return m_Entries;
}

CallbackHandle VCallbackList::AppendCallback(std::shared_ptr<const void> callback) {
    const CallbackHandle handle = NewHandle();
    auto entries = m_Entries ? *m_Entries : std::vector<VEntry>();
    entries.push_back({handle, std::move(callback)});
    std::ignore = Replace(std::move(entries));  // destroys no callback: all are in the new list too
    return handle;
}

VCallbackList::Snapshot VCallbackList::EraseCallback(CallbackHandle handle) {
    const auto matches = [handle](const VEntry& entry) { return entry.m_Handle == handle; };
    if (!m_Entries || std::ranges::none_of(*m_Entries, matches)) return nullptr;
    auto entries = *m_Entries;
    std::erase_if(entries, matches);
    return Replace(std::move(entries));
}

VCallbackList::Snapshot VCallbackList::Replace(std::vector<VEntry> entries) {
    Snapshot next = std::make_shared<std::vector<VEntry>>(std::move(entries));
    // A separate atomic, so that Count can read it without the mutex.
    m_Count = static_cast<std::uint32_t>(next->size());
    return std::exchange(m_Entries, std::move(next));
}

}  // namespace NotificationSystem
