/*
 * Keeps a map of named properties, with its observers and checkers, in one shared VState behind a
 * single mutex. The setters of single members and UpdateProperty store the new content first, have
 * limits and checkers judge it in place through Confirm, and undo it when it is refused;
 * SetProperty, AddProperty and RemoveProperty skip that test. An accepted change ends in Notify,
 * which numbers it, tells the observers that run under the lock, releases the lock and tells the
 * others. The waiting calls register a one-shot observer and then sleep on a future with the lock
 * released.
 */
#include "capture/vesk/properties/Properties.h"

#include <algorithm>
#include <boost/function/function_base.hpp>
#include <boost/lexical_cast/bad_lexical_cast.hpp>
#include <future>
#include <mutex>
#include <utility>

#include "capture/notification/IMultiCallback.h"
#include "capture/vesk/properties/Wildcards.h"
#include "libs/diagnostics/Log.h"

namespace {

using TLock = std::unique_lock<std::mutex>;

struct VNotice {
    std::string m_Name;
    int m_Changes;
    VVeskProperty m_Property;
};

struct VObserverEntry {
    int m_Id;
    // Shared, so that the copies of the observer list made by Notify run the same function object
    // with its state, and so that it lives on if its entry is erased while a notice is on its way.
    std::shared_ptr<VVeskProperties::TObserver> m_Callback;
    bool m_UnderLock;

    /// False when the observer wants to hear no more.
    bool Tell(const VNotice& notice) const {
        // The exception counts as a request to be removed, just like kRemoveObserver. Other
        // exceptions pass on to the caller.
        try {
            return (*m_Callback)(notice.m_Name, notice.m_Changes, notice.m_Property) !=
                   VVeskProperties::kRemoveObserver;
        } catch (const Zelm::VDeregisterWeakCallbackException&) {
            VANTRACE_INFO("FenraShared",
                          "caught Zelm::VDeregisterWeakCallbackException Name=%s Changes=%d",
                          notice.m_Name, notice.m_Changes);
            return false;
        }
    }
};

struct VCheckerEntry {
    int m_Id;
    VVeskProperties::TChecker m_Checker;
};

/// The last entry takes the place of the erased one.
template <class Entry>
bool EraseById(std::vector<Entry>& entries, int id) {
    const auto found = std::ranges::find(entries, id, &Entry::m_Id);
    if (found == entries.end()) return false;
    std::swap(*found, entries.back());
    entries.pop_back();
    return true;
}

}  // namespace

/// Its operations expect the mutex to be held. Those that are handed the lock may release it.
struct VVeskProperties::VState : std::enable_shared_from_this<VState> {
    // Not recursive: a callback that runs while it is held must neither call the set nor run a
    // remover, or the thread waits for itself.
    std::mutex m_Mutex;
    std::uint32_t m_ChangeCount = 0;
    TMap m_Properties;
    std::vector<VObserverEntry> m_Observers;
    std::vector<VCheckerEntry> m_Checkers;
    // Observers and checkers are counted apart, and removal does not free an id, so a remover that
    // runs twice hits no later registration.
    int m_LastObserverId = 0;
    int m_LastCheckerId = 0;

    VObserverEntry AddObserver(TObserver observer, bool underLock) {
        auto callback = std::make_shared<TObserver>(std::move(observer));
        m_Observers.push_back({++m_LastObserverId, std::move(callback), underLock});
        return m_Observers.back();
    }

    void RemoveObserver(int id) {
        if (EraseById(m_Observers, id)) return;
        VANTRACE_INFO("FenraShared", "unrecognised observer id: Id=%d", id);
    }

    void RemoveChecker(int id) {
        if (EraseById(m_Checkers, id)) return;
        VANTRACE_INFO("FenraShared", "couldn't find consistency checker Id=%d", id);
    }

    // Needs the state to be owned by a shared_ptr, as the constructor arranges. The remover holds
    // it weakly, since a strong pointer would keep all properties alive as long as a forgotten
    // remover.
    TRemover MakeRemover(void (VState::*remove)(int), int id) {
        return [weak = weak_from_this(), remove, id] {
            if (const auto state = weak.lock()) {
                const TLock lock(state->m_Mutex);
                std::invoke(remove, state, id);
            }
        };
    }

    /// Tells one observer, with the lock held or not as that wants it, and removes it on request.
    bool Tell(const VObserverEntry& observer, const VNotice& notice) {
        if (observer.Tell(notice)) return true;
        // An observer under the lock runs in a thread that already holds the mutex, so it gets an
        // empty lock that owns nothing. For the others the mutex was free during the callback and
        // is taken just for the removal.
        const TLock lock = observer.m_UnderLock ? TLock() : TLock(m_Mutex);
        RemoveObserver(observer.m_Id);
        return false;
    }

    /// `beforeUnlock` runs between the observers under the lock and the others.
    void Notify(TLock& lock, TMap::iterator entry, int changes,
                const std::function<void()>& beforeUnlock = {}) {
        if (changes == 0) return;
        entry->second.m_ChangeCount = ++m_ChangeCount;
        // Copied before the erasure, which makes the iterator invalid, so a removal still reports
        // the last content. The copy also serves the observers outside the lock, when other
        // threads may already be altering the entry.
        const VNotice notice{entry->first, changes, entry->second};
        if (changes == EVeskPropertyChangeRemoved) m_Properties.erase(entry);

        // Walks a copy, because Tell may erase an entry and reorder m_Observers in the middle of
        // the loop.
        for (const VObserverEntry& observer : std::vector(m_Observers)) {
            if (observer.m_UnderLock) Tell(observer, notice);
        }
        if (beforeUnlock) beforeUnlock();
        // An observer that beforeUnlock added through Expect is in this copy, but it runs under
        // the lock, so the loop below passes it by: it hears the next change, not this one. A
        // remover called after the unlock does not stop a notice that is already on its way.
        const std::vector observers = m_Observers;
        lock.unlock();
        for (const VObserverEntry& observer : observers) {
            if (!observer.m_UnderLock) Tell(observer, notice);
        }
    }

    /// The next notice for `name`; with a `value`, the next in which the property has it.
    std::future<VNotice> Expect(const std::string& name,
                                const std::optional<std::string>& value = {}) {
        // std::function needs a copyable callable and a promise can only be moved, so the observer
        // holds it through a shared pointer.
        const auto promise = std::make_shared<std::promise<VNotice>>();
        const auto fulfil = [=](const std::string& changed, int changes,
                                const VVeskProperty& property) {
            if (changed != name || (value && property.m_Value != *value)) return 0;
            // Happens once: the observer is erased under the same lock, before another notice can
            // reach it. A second set_value would throw.
            promise->set_value({changed, changes, property});
            return kRemoveObserver;
        };
        // Registered directly, as the caller holds the mutex; the public AddObserver would lock it
        // again and report the present properties, too.
        AddObserver(fulfil, true);
        return promise->get_future();
    }

    bool IsConsistent(const VVeskProperty& property) const {
        const auto accepts = [&](const VCheckerEntry& entry) {
            return entry.m_Checker(m_Properties);
        };
        // Text that does not read as the property's type is a refusal, not an error for the
        // caller. The same holds when a checker lets bad_lexical_cast escape; other exceptions go
        // on to Confirm.
        try {
            if (!property.IsWithinLimits()) return false;
            if (std::ranges::all_of(m_Checkers, accepts)) return true;
            VANTRACE_INFO("FenraShared", "Consistency checker returned false");
        } catch (const boost::bad_lexical_cast& error) {
            VANTRACE_INFO("FenraShared", "boost::bad_lexical_cast: e.what()=%s", error.what());
        }
        return false;
    }

    /// Whether a change that was made to `property` may stand; if not, `revert` has been called.
    bool Confirm(const VVeskProperty& property, const std::function<void()>& revert) const {
        // The new content is already in the map, since the checkers are given the whole map. So
        // each way out except acceptance has to restore the old state, also when a checker throws.
        try {
            if (IsConsistent(property)) return true;
        } catch (...) {
            revert();
            throw;
        }
        // In UpdateProperty this may erase the very entry that the property parameter refers to,
        // so it must not be read afterwards.
        revert();
        return false;
    }

    /// Takes the lock by itself.
    template <class T>
    bool SetMember(const std::string& name, T VVeskProperty::*member, const T& value, int change,
                   const std::function<void()>& beforeUnlock = {}) {
        TLock lock(m_Mutex);
        const auto entry = m_Properties.find(name);
        if (entry == m_Properties.end()) return false;
        T& stored = entry->second.*member;
        // An equal value succeeds without check or notice, and beforeUnlock does not run.
        // SetValueAndWait recognises the case by that.
        if (stored == value) return true;

        const T previous = std::exchange(stored, value);
        if (!Confirm(entry->second, [&] { stored = previous; })) {
            VANTRACE_INFO("FenraShared", "IsConsistent() returned false Name=%s", name);
            return false;
        }
        Notify(lock, entry, change, beforeUnlock);
        return true;
    }
};

VVeskProperties::VVeskProperties() : m_State(std::make_shared<VState>()) {}

VVeskProperties::VVeskProperties(const VVeskProperties& other) : VVeskProperties() {
    const TLock lock(other.m_State->m_Mutex);
    m_State->m_Properties = other.m_State->m_Properties;
}

void VVeskProperties::GetNames(const TPatterns& patterns, std::vector<std::string>& names) const {
    names.clear();
    const TLock lock(m_State->m_Mutex);
    for (const auto& [name, property] : m_State->m_Properties) {
        if (MatchesAnyPattern(name, patterns)) names.push_back(name);
    }
}

void VVeskProperties::GetNames(const TPatterns& patterns, std::set<std::string>& names) const {
    std::vector<std::string> list;
    GetNames(patterns, list);
    names = {list.begin(), list.end()};
}

void VVeskProperties::GetNamesAndProperties(const TPatterns& patterns,
                                            std::vector<std::string>& names,
                                            std::vector<VVeskProperty>& properties) const {
    // Both lists are filled in one locked pass, so names[i] belongs to properties[i];
    // VVeskPropertiesFilter::Apply relies on that.
    names.clear();
    properties.clear();
    const TLock lock(m_State->m_Mutex);
    for (const auto& [name, property] : m_State->m_Properties) {
        if (!MatchesAnyPattern(name, patterns)) continue;
        names.push_back(name);
        properties.push_back(property);
    }
}

bool VVeskProperties::GetProperty(const std::string& name, VVeskProperty& property) const {
    const TLock lock(m_State->m_Mutex);
    const auto entry = m_State->m_Properties.find(name);
    if (entry == m_State->m_Properties.end()) return false;
    property = entry->second;
    return true;
}

TVeskPropertyMap VVeskProperties::GetValues() const {
    TVeskPropertyMap values;
    const TLock lock(m_State->m_Mutex);
    for (const auto& [name, property] : m_State->m_Properties) {
        values.emplace_hint(values.end(), name, property.m_Value);
    }
    return values;
}

std::uint32_t VVeskProperties::GetChangeCount() const {
    const TLock lock(m_State->m_Mutex);
    return m_State->m_ChangeCount;
}

bool VVeskProperties::SetProperty(const std::string& name, const VVeskProperty& property) {
    TLock lock(m_State->m_Mutex);
    const auto [entry, isNew] = m_State->m_Properties.try_emplace(name);
    const VVeskProperty previous = std::exchange(entry->second, property);
    // The caller's count is not taken over. If the new content equals the old, ChangesFrom gives
    // 0, Notify returns early, and the entry must still show the number of its last notified
    // change.
    entry->second.m_ChangeCount = previous.m_ChangeCount;
    m_State->Notify(lock, entry, isNew ? EVeskPropertyChangeAll : property.ChangesFrom(previous));
    return isNew;
}

bool VVeskProperties::AddProperty(const std::string& name, const VVeskProperty& property,
                                  bool overwrite) {
    TLock lock(m_State->m_Mutex);
    const auto [entry, isNew] = m_State->m_Properties.try_emplace(name, property);
    if (!isNew) {
        if (!overwrite) return false;
        // The definition is replaced but the value survives: with "5" stored and "1" passed in,
        // "5" stays. The count needs no rescue here, since Notify assigns a new one.
        const VVeskProperty previous = std::exchange(entry->second, property);
        entry->second.m_Value = previous.m_Value;
    }
    m_State->Notify(lock, entry, EVeskPropertyChangeAll);
    return isNew;
}

bool VVeskProperties::UpdateProperty(const std::string& name, const VVeskProperty& property,
                                     int changes) {
    TLock lock(m_State->m_Mutex);
    TMap& properties = m_State->m_Properties;
    const bool isNew = !properties.contains(name);
    // Without this test the name would be added, because a new entry is notified as
    // EVeskPropertyChangeAll whatever the caller's flags say.
    if (isNew && changes == EVeskPropertyChangeRemoved) {
        VANTRACE_INFO("FenraShared", "Property not found: Name=%s", name);
        return false;
    }

    const auto entry = properties.try_emplace(name, property).first;
    const VVeskProperty previous = std::exchange(entry->second, property);
    entry->second.m_ChangeCount = previous.m_ChangeCount;
    entry->second.m_Annotations = previous.m_Annotations;
    const auto revert = [&] {
        if (isNew) {
            properties.erase(entry);
        } else {
            entry->second = previous;
        }
    };
    if (!m_State->Confirm(entry->second, revert)) {
        VANTRACE_INFO("FenraShared", "New value is inconsistent Name=%s New.m_Value=%s", name,
                      property.m_Value);
        return false;
    }
    // For a present name the caller's flags are passed on as they are: 0 stores the content
    // silently, and EVeskPropertyChangeRemoved makes Notify erase the entry after copying the new
    // content into the notice.
    m_State->Notify(lock, entry, isNew ? EVeskPropertyChangeAll : changes);
    return true;
}

bool VVeskProperties::SetValue(const std::string& name, const std::string& value) {
    return m_State->SetMember(name, &VVeskProperty::m_Value, value, EVeskPropertyChangeValue);
}

bool VVeskProperties::SetType(const std::string& name, EVeskPropertyType type) {
    return m_State->SetMember(name, &VVeskProperty::m_Type, type, EVeskPropertyChangeType);
}

bool VVeskProperties::SetReadonly(const std::string& name, bool readonly) {
    return m_State->SetMember(name, &VVeskProperty::m_Readonly, readonly,
                              EVeskPropertyChangeReadonly);
}

bool VVeskProperties::SetDescription(const std::string& name, const std::string& description) {
    return m_State->SetMember(name, &VVeskProperty::m_Description, description,
                              EVeskPropertyChangeDescription);
}

bool VVeskProperties::SetLowValue(const std::string& name, const std::string& value) {
    return m_State->SetMember(name, &VVeskProperty::m_LowValue, value, EVeskPropertyChangeLowValue);
}

bool VVeskProperties::SetHighValue(const std::string& name, const std::string& value) {
    return m_State->SetMember(name, &VVeskProperty::m_HighValue, value,
                              EVeskPropertyChangeHighValue);
}

bool VVeskProperties::SetAllowedValues(const std::string& name,
                                       const std::vector<std::string>& values) {
    return m_State->SetMember(name, &VVeskProperty::m_AllowedValues, values,
                              EVeskPropertyChangeAllowedValues);
}

bool VVeskProperties::SetVisibility(const std::string& name, EVeskPropertyVisibility visibility) {
    return m_State->SetMember(name, &VVeskProperty::m_Visibility, visibility,
                              EVeskPropertyChangeVisibility);
}

bool VVeskProperties::SetPersistent(const std::string& name, bool persistent) {
    return m_State->SetMember(name, &VVeskProperty::m_Persistent, persistent,
                              EVeskPropertyChangePersistent);
}

bool VVeskProperties::RemoveProperty(const std::string& name) {
    TLock lock(m_State->m_Mutex);
    const auto entry = m_State->m_Properties.find(name);
    if (entry == m_State->m_Properties.end()) return false;
    // Notify does the erasing. Checkers are not asked about a removal.
    m_State->Notify(lock, entry, EVeskPropertyChangeRemoved);
    return true;
}

int VVeskProperties::RemoveProperties(const TPatterns& patterns) {
    return RemovePropertiesExcept(*this, patterns, {});
}

VVeskProperties::TRemover VVeskProperties::AddObserver(TObserver observer, bool underLock) {
    TLock lock(m_State->m_Mutex);
    const VObserverEntry entry = m_State->AddObserver(std::move(observer), underLock);
    // Registration and copy share one locked step, so no change falls between them. An observer
    // outside the lock may hear of a later change before the loop below tells it the older state.
    const TMap present = m_State->m_Properties;
    if (!underLock) lock.unlock();

    for (const auto& [name, property] : present) {
        if (m_State->Tell(entry, {name, EVeskPropertyChangeAll, property})) continue;
        VANTRACE_INFO("FenraShared", "callback deregistered immediately");
        break;
    }
    // Also returned when the observer has just been removed; calling it then only logs an unknown
    // id.
    return m_State->MakeRemover(&VState::RemoveObserver, entry.m_Id);
}

VVeskProperties::TRemover VVeskProperties::AddConsistencyChecker(TChecker checker) {
    if (!checker) throw boost::bad_function_call();
    const TLock lock(m_State->m_Mutex);
    // Judged against the present state before it is stored. The caller must test for the empty
    // remover that a refusal returns, as calling that throws std::bad_function_call.
    if (!checker(m_State->m_Properties)) {
        VANTRACE_INFO("FenraShared", "new consistency checker fails current state");
        return {};
    }
    const int id = ++m_State->m_LastCheckerId;
    m_State->m_Checkers.push_back({id, std::move(checker)});
    return m_State->MakeRemover(&VState::RemoveChecker, id);
}

void VVeskProperties::WaitForProperty(const std::string& name) {
    TLock lock(m_State->m_Mutex);
    if (m_State->m_Properties.contains(name)) return;
    // Registered under the lock that saw the name missing, so an arrival cannot slip in between.
    // The lock must go before the wait, or no thread could add the property.
    const auto arrival = m_State->Expect(name);
    lock.unlock();
    arrival.wait();
}

void VVeskProperties::WaitForValue(const std::string& name, const std::string& value) {
    TLock lock(m_State->m_Mutex);
    const auto entry = m_State->m_Properties.find(name);
    if (entry != m_State->m_Properties.end() && entry->second.m_Value == value) return;
    const auto arrival = m_State->Expect(name, value);
    lock.unlock();
    arrival.wait();
}

bool VVeskProperties::SetValueAndWait(const std::string& name, const std::string& value,
                                      int& changes, VVeskProperty& property) {
    std::future<VNotice> answer;
    // Expect runs before the lock is released and before the observers outside it are told, so an
    // answer that one of them gives at once is caught. When "1" becomes "2", that change does not
    // fulfil the future; a following change to "3" does, and so does a removal.
    if (!m_State->SetMember(name, &VVeskProperty::m_Value, value, EVeskPropertyChangeValue,
                            [&] { answer = m_State->Expect(name); })) {
        return false;
    }
    if (!answer.valid()) {
        changes = 0;
        // Another thread may have removed the property since SetMember released the lock; the
        // result is then false.
        return GetProperty(name, property);
    }
    VNotice notice = answer.get();
    changes = notice.m_Changes;
    property = std::move(notice.m_Property);
    return true;
}

bool HasProperty(const VVeskProperties& properties, const std::string& name) {
    VVeskProperty property;
    return properties.GetProperty(name, property);
}

std::string GetValueOr(const VVeskProperties& properties, const std::string& name,
                       const std::string& fallback) {
    VVeskProperty property;
    // A stored empty value is returned as it is; the fallback stands in for an absent name only.
    return properties.GetProperty(name, property) ? property.m_Value : fallback;
}

std::string GetValueOr(const std::shared_ptr<const VVeskProperties>& properties,
                       const std::string& name, const std::string& fallback) {
    return properties ? GetValueOr(*properties, name, fallback) : fallback;
}

bool SetAllowedValuesList(VVeskProperties& properties, const std::string& name,
                          const char* const* values) {
    std::vector<std::string> list;
    // The array pointer itself must not be null. An array with just the end marker gives an empty
    // list, which lifts the restriction in IsWithinLimits.
    for (; *values; ++values) list.emplace_back(*values);
    return properties.SetAllowedValues(name, list);
}

int RemovePropertiesExcept(VVeskProperties& properties, const VVeskProperties::TPatterns& patterns,
                           const std::set<std::string>& keep) {
    std::vector<std::string> names;
    properties.GetNames(patterns, names);
    int removed = 0;
    // The names are a snapshot, and each removal locks and notifies by itself, so other threads
    // can see the set half cleared. A name that another thread removed first is not counted.
    for (const std::string& name : names) {
        if (!keep.contains(name) && properties.RemoveProperty(name)) ++removed;
    }
    return removed;
}
