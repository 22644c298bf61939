/*
 * Hands a KLV set or pack to the item that accepts it and records in `_isSet` which items hold a
 * reading. The items sit in a tuple, and their place there gives their type. Updating, encoding,
 * clearing and copying all walk this tuple under the lock. An item whose bit is off isn't encoded.
 */
#include "quarnel/misb/photogrammetry/Metadata.h"

namespace quarnel::misb::photogrammetry {

namespace {

/// Calls `visit(type, item)` for each item in turn.
template <class Items, class Visitor>
void forEachItem(Items& items, Visitor visit) {
    // The first item gets NONE + 1, so the tuple has to follow the order of TypeEnum.
    unsigned int type = Metadata::NONE;
    std::apply([&](auto&... item) { (visit(static_cast<Metadata::TypeEnum>(++type), item), ...); },
               items);
}

// Tells which items can be encoded into a carrier; `if constexpr` then leaves out calls that
// wouldn't compile for the others.
template <class Item, class Carrier>
concept TravelsIn = requires(Item item, Carrier carrier) {
    item.encode(carrier);
};

}  // namespace

template <class Carrier>
Metadata::TypeEnum Metadata::updateFrom(const Carrier& carrier) {
    const Lock lock(_mutex);
    TypeEnum taken = NONE;
    forEachItem(_items, [&]<class Item>(TypeEnum type, Item& item) {
        if constexpr (TravelsIn<Item, Carrier>) {
            // The first item that accepts the carrier ends the search, and later ones aren't asked
            // to update.
            if (taken == NONE && item.update(carrier)) taken = type;
        }
    });
    if (taken != NONE) _isSet[taken] = true;
    return taken;
}

template <class Carrier>
bool Metadata::encodeInto(Carrier& carrier, TypeEnum wanted) const {
    const Lock lock(_mutex);
    bool isEncoded = false;
    forEachItem(_items, [&]<class Item>(TypeEnum type, const Item& item) {
        if constexpr (TravelsIn<Item, Carrier>) {
            if (type == wanted && _isSet[type]) isEncoded = item.encode(carrier);
        }
    });
    return isEncoded;
}

Metadata::TypeEnum Metadata::update(const klv::LocalSet& set) {
    return updateFrom(set);
}

Metadata::TypeEnum Metadata::update(const klv::FixedLengthPack& pack) {
    return updateFrom(pack);
}

bool Metadata::encode(klv::LocalSet& set, TypeEnum type) const {
    return encodeInto(set, type);
}

bool Metadata::encode(klv::FixedLengthPack& pack, TypeEnum type) const {
    return encodeInto(pack, type);
}

void Metadata::clear() {
    const Lock lock(_mutex);
    _isSet.reset();
    forEachItem(_items, [](TypeEnum, auto& item) { item.clear(); });
}

void Metadata::clear(TypeEnum unwanted) {
    const Lock lock(_mutex);
    forEachItem(_items, [&](TypeEnum type, auto& item) {
        if (type != unwanted) return;
        _isSet[type] = false;
        item.clear();
    });
}

bool Metadata::copy(Metadata& destination) const {
    if (&destination == this) return true;
    const std::scoped_lock lock(_mutex, destination._mutex);
    forEachItem(_items, [&]<class Item>(TypeEnum type, const Item& item) {
        // Found by its type, so no type may occur twice in the tuple.
        Item& twin = std::get<Item>(destination._items);
        twin.clear();
        // An item that fails to copy leaves its bit off, which makes the comparison at the end
        // false.
        destination._isSet[type] = _isSet[type] && item.copy(twin);
    });
    return destination._isSet == _isSet;
}

}  // namespace quarnel::misb::photogrammetry
