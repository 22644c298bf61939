#pragma once

#include "quarnel/misb/MetadataSet.h"

namespace quarnel::misb {

namespace items {

/// Copies a set through its `copy`, and anything else by assignment.
template <class T>
bool copyMember(const T& from, T& to) {
    if constexpr (std::derived_from<T, MetadataSet>) {
        return from.copy(to);
    } else {
        to = from;
        return true;
    }
}

}  // namespace items

/// What the sets and packs of MISB ST 0903 add to the rules of `MetadataSet`:
///
///  - `update` replaces all items. Unless a class says otherwise, another key changes nothing.
///  - Setting an empty text makes its item absent.
///  - Pixels are numbered row by row from 1, and times are microseconds since 1970.
class QUARNEL_API VMTISet : public MetadataSet {
protected:
    using MetadataSet::MetadataSet;
    ~VMTISet() = default;

    bool setText(unsigned int tag, const std::string& text) {
        if (text.empty()) clearItem(tag);
        return text.empty() || set(tag, text);
    }

    // An item with a structure lives in a member of its own. `_values` holds only its presence,
    // and the member means nothing while it is absent. These take the lock.
    template <class T>
    bool getMember(unsigned int tag, const T& member, T& value) const {
        const Lock lock(_mutex);
        return _values.has(tag) && items::copyMember(member, value);
    }
    template <class T>
    bool setMember(unsigned int tag, T& member, const T& value) {
        const Lock lock(_mutex);
        return items::copyMember(value, member) && markPresent(tag);
    }
    /// An empty list makes the item absent.
    template <class T>
    bool setList(unsigned int tag, T& member, const T& value) {
        if (value.empty()) clearItem(tag);
        return value.empty() || setMember(tag, member, value);
    }

    /// Expects the lock to be held.
    bool markPresent(unsigned int tag) { return _values.set(tag, items::Values::View()); }
};

}  // namespace quarnel::misb
