#pragma once

#include <mutex>

#include "quarnel/misb/ItemValues.h"

namespace quarnel::misb {

/// What the MISB sets share. All of them may be used from several threads, and follow these rules:
///
///  - `update` takes the items of a received set and is false only for a set with another key.
///    Ill-formed items are skipped. Unless a class says otherwise, items that the set lacks stay.
///  - `encode` starts its target afresh and writes the items that are present.
///  - A getter is false (or `NOT_SET`) for an absent item and then leaves its argument alone. A
///    `Buffer` is appended to.
///  - A setter is false, and changes nothing, for a value outside the item's limits. An item whose
///    getter returns a `StatusEnum` stores its reserved code instead, and the setter is true.
///  - `copy` and `clear` cover all items; `copy` also the keys.
class QUARNEL_API MetadataSet {
public:
    MetadataSet(const MetadataSet&) = delete;
    MetadataSet& operator=(const MetadataSet&) = delete;

    virtual void clear();

protected:
    using Lock = std::lock_guard<std::mutex>;

    explicit MetadataSet(const items::Format& format);
    virtual ~MetadataSet() = default;

    // The key that `update` accepts and `encode` writes. Each set publishes the forms that it has.
    void getLocalSetKey(unsigned char key[16]) const;
    void setLocalSetKey(const unsigned char key[16]);
    void getUniversalSetKey(unsigned char key[16]) const;
    void setUniversalSetKey(const unsigned char key[16]);
    void getPackKey(unsigned char key[16]) const { getLocalSetKey(key); }
    void setPackKey(const unsigned char key[16]) { setLocalSetKey(key); }

    // These take the lock.
    template <class T>
    bool get(unsigned int tag, T& value) const {
        const Lock lock(_mutex);
        return _values.get(tag, value);
    }
    template <class Result>
    Result measure(unsigned int tag, double& value) const {
        const Lock lock(_mutex);
        return static_cast<Result>(_values.measure(tag, value));
    }
    template <class T>
    bool set(unsigned int tag, const T& value) {
        const Lock lock(_mutex);
        return _values.set(tag, value);
    }
    bool has(std::initializer_list<unsigned int> tags) const;
    void clearItem(unsigned int tag);
    /// A consistent copy to work on at leisure.
    items::Values snapshot() const;
    /// `update` and `encode` of a set that is no more than its table.
    template <class Set>
    bool updateFrom(const Set& set) {
        const Lock lock(_mutex);
        return read(set);
    }
    template <class Set>
    bool encodeInto(Set& set) const {
        const Lock lock(_mutex);
        return write(set);
    }
    /// Calls `copyRest` while both sets are locked. Copying onto itself does nothing.
    template <class Rest = void (*)()>
    bool copyTo(
        MetadataSet& target, Rest copyRest = [] {}) const {
        if (&target == this) return true;
        const std::scoped_lock lock(_mutex, target._mutex);
        target._values = _values;
        target._localKey = _localKey;
        target._universalKey = _universalKey;
        copyRest();
        return true;
    }

    // These expect the lock to be held.
    bool read(const klv::LocalSet& set);
    bool read(const klv::UniversalSet& set);
    bool write(klv::LocalSet& set) const;
    bool write(klv::UniversalSet& set) const;

    mutable std::mutex _mutex;
    items::Values _values;
    klv::Key _localKey;  ///< Also the key of a pack.
    klv::Key _universalKey;
};

}  // namespace quarnel::misb
