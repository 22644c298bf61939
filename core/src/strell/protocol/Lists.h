#pragma once

#include <algorithm>
#include <list>

#include "quarnel/base/Deserializer.h"
#include "quarnel/base/Serializer.h"

namespace quarnel::strell {

// A list travels as its 32-bit count, then its items.

template <class Items>
bool writeList(Serializer& out, const Items& items) {
    return out.serialize(static_cast<unsigned int>(items.size())) &&
           std::ranges::all_of(items, [&](const auto& item) { return out.serialize(item); });
}

/// Appends. Memory is taken only as items arrive, whatever the count claims.
template <class Item>
bool readList(Deserializer& in, std::list<Item>& items) {
    unsigned int count = 0;
    if (!in.deserialize(count)) return false;
    for (; count > 0; --count) {
        Item item;
        if (!in.deserialize(item)) return false;
        items.push_back(std::move(item));
    }
    return true;
}

}  // namespace quarnel::strell
