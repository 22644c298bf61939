#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "capture/vesk/properties/Properties.h"

/// Keeps one property set in step with another, limited to the names that a predicate accepts.
/// Any thread may use it.
class VVeskPropertiesFilter {
public:
    using TPredicate = std::function<bool(const std::string& name)>;

    ~VVeskPropertiesFilter();

    /// Makes the destination hold what `predicate`, which must not be empty, accepts of the source.
    /// If another call is at work, this one returns at once and that one applies the predicate.
    void SetFilter(TPredicate predicate);

private:
    friend std::shared_ptr<VVeskPropertiesFilter> MakeVeskPropertiesFilter(
        std::shared_ptr<VVeskProperties> source, std::shared_ptr<VVeskProperties> destination);

    VVeskPropertiesFilter() = default;

    void Forward(const std::string& name);
    void Apply(TPredicate predicate);
    /// An empty result ends the busy spell.
    TPredicate TakePending();

    std::shared_ptr<VVeskProperties> m_Source;
    std::shared_ptr<VVeskProperties> m_Destination;
    VVeskProperties::TRemover m_RemoveObserver;

    std::mutex m_StateMutex;  ///< Guards the predicate and changes to the destination.
    TPredicate m_Predicate;

    std::mutex m_PendingMutex;  ///< Guards the two members below.
    bool m_Busy = false;
    TPredicate m_Pending;
};

/// Nothing passes until `SetFilter` is called.
std::shared_ptr<VVeskPropertiesFilter> MakeVeskPropertiesFilter(
    std::shared_ptr<VVeskProperties> source, std::shared_ptr<VVeskProperties> destination);
