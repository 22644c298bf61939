/*
 * Mirrors the accepted part of a source property set into a destination. An observer on the
 * source, run outside its lock, hands each changed name to Forward, which copies the property's
 * present state or removes it. SetFilter queues a predicate, and Apply rebuilds the destination by
 * it. Forward and Apply take turns on m_StateMutex, while m_PendingMutex covers just the handover
 * of predicates, so that SetFilter need not wait for a running Apply.
 */
#include "capture/vesk/properties/PropertiesFilter.h"

#include <utility>

std::shared_ptr<VVeskPropertiesFilter> MakeVeskPropertiesFilter(
    std::shared_ptr<VVeskProperties> source, std::shared_ptr<VVeskProperties> destination) {
    const std::shared_ptr<VVeskPropertiesFilter> filter(new VVeskPropertiesFilter);
    filter->m_Source = std::move(source);
    filter->m_Destination = std::move(destination);

    // Held weakly, as the source's observer list would otherwise keep the filter alive and its
    // destructor from running.
    const auto observer = [weak = std::weak_ptr(filter)](const std::string& name, int,
                                                         const VVeskProperty&) {
        const auto alive = weak.lock();
        if (!alive) return VVeskProperties::kRemoveObserver;
        alive->Forward(name);
        return 0;
    };
    filter->m_RemoveObserver = filter->m_Source->AddObserver(observer, false);
    return filter;
}

VVeskPropertiesFilter::~VVeskPropertiesFilter() {
    if (m_RemoveObserver) m_RemoveObserver();
}

void VVeskPropertiesFilter::SetFilter(TPredicate predicate) {
    {
        const std::lock_guard lock(m_PendingMutex);
        m_Pending = std::move(predicate);
        if (std::exchange(m_Busy, true)) return;
    }
    try {
        while (TPredicate next = TakePending()) Apply(std::move(next));
    } catch (...) {
        const std::lock_guard lock(m_PendingMutex);
        m_Busy = false;
        throw;
    }
}

VVeskPropertiesFilter::TPredicate VVeskPropertiesFilter::TakePending() {
    const std::lock_guard lock(m_PendingMutex);
    // The flag falls in the same locked step that finds nothing pending. A predicate queued a
    // moment later therefore starts its own loop and is not left behind.
    m_Busy = m_Pending != nullptr;
    return std::exchange(m_Pending, nullptr);
}

void VVeskPropertiesFilter::Apply(TPredicate predicate) {
    const std::lock_guard lock(m_StateMutex);
    m_Predicate = std::move(predicate);

    std::vector<std::string> names;
    m_Destination->GetNames({"*"}, names);
    for (const std::string& name : names) {
        if (!m_Predicate(name)) m_Destination->RemoveProperty(name);
    }

    std::vector<VVeskProperty> properties;
    m_Source->GetNamesAndProperties({"*"}, names, properties);
    for (std::size_t i = 0; i < names.size(); ++i) {
        if (m_Predicate(names[i])) m_Destination->SetProperty(names[i], properties[i]);
    }
}

// Notices of changes that follow each other closely may arrive in another order, so only the source
// tells how the property is now.
void VVeskPropertiesFilter::Forward(const std::string& name) {
    const std::lock_guard lock(m_StateMutex);
    if (!m_Predicate || !m_Predicate(name)) return;
    VVeskProperty property;
    if (m_Source->GetProperty(name, property)) {
        m_Destination->SetProperty(name, property);
    } else {
        m_Destination->RemoveProperty(name);
    }
}
