#pragma once

#include <cstdint>
#include <list>
#include <optional>
#include <type_traits>

#include "core/src/misb/vmti/Members.h"

namespace quarnel::misb::items {

// A pack is its identifier, which has no tag, and then items with one-byte tags and BER lengths.
constexpr unsigned int kIdentifier = 0;
constexpr std::uint32_t kLargestIdentifier = 0xFFFFFF;

template <class Members>
bool readPack(Values& values, const Members& members, ByteSpan value) {
    constexpr std::size_t kShortestItem = 2;
    values.clear();
    bytes::ByteReader reader(value);
    const std::uint32_t identifier = klv::readOid(reader);
    if (!reader.ok() || identifier > kLargestIdentifier) return false;
    values.set(kIdentifier, identifier);

    while (reader.remaining() >= kShortestItem) {
        const unsigned int tag = reader.u8();
        const ByteSpan wire = reader.bytes(klv::readBerLength(reader));
        const bool isKnown = tag != kIdentifier && values.format().items.find(tag);
        if (!reader.ok() || (isKnown && !readItem(values, members, tag, wire))) return false;
    }
    return true;
}

/// An empty boundary is left out; any other item that is present is written even without bytes.
template <class Members>
bool isLeftOut(const Values& values, const Members& members, unsigned int tag) {
    const auto isEmptyBoundary = []<class T>(const T& member) {
        if constexpr (std::is_same_v<T, std::list<Location>>) return member.empty();
        return false;
    };
    return !values.has(tag) || visitMember(members, tag, isEmptyBoundary).value_or(false);
}

/// A set takes an incomplete location into its series, but a pack cannot be written with one.
constexpr bool isWhole(const auto&) {
    return true;
}
inline bool isWhole(const std::list<Location>& series) {
    Bytes unused;
    return std::ranges::all_of(series, [&](const auto& place) { return place.encode(unused); });
}

template <class Members>
std::optional<Bytes> writePack(const Values& values, const Members& members) {
    if (!values.has(kIdentifier) || values.code(kIdentifier) > kLargestIdentifier) {
        return std::nullopt;
    }
    Bytes value;
    values.write(kIdentifier, value);
    for (const Item& item : values.format().items) {
        if (item.tag == kIdentifier || isLeftOut(values, members, item.tag)) continue;
        const auto wire = writeItem(values, members, item.tag);
        const auto check = [](const auto& member) { return isWhole(member); };
        if (!wire || !visitMember(members, item.tag, check).value_or(true)) return std::nullopt;
        value.push_back(static_cast<std::uint8_t>(item.tag));
        klv::appendBerLength(value, static_cast<std::uint32_t>(wire->size()));
        bytes::ByteWriter(value).bytes(*wire);
    }
    return value;
}

/// The tags of the items that both packs have, and name alike.
template <class Pack, class Tags>
constexpr Tags sharedTags() {
    return {
        .identifier = Pack::TARGET_ID_NUMBER,
        .centroid = Pack::CENTROID_PIXEL_NUMBER,
        .topLeft = Pack::TOP_LEFT_PIXEL_NUMBER,
        .bottomRight = Pack::BOTTOM_RIGHT_PIXEL_NUMBER,
        .row = Pack::CENTROID_PIXEL_ROW,
        .column = Pack::CENTROID_PIXEL_COLUMN,
        .priority = Pack::PRIORITY,
        .confidence = Pack::CONFIDENCE,
        .history = Pack::HISTORY,
        .percentage = Pack::PERCENTAGE_OF_PIXELS,
        .color = Pack::COLOR,
        .intensity = Pack::INTENSITY,
        .location = Pack::LOCATION,
        .boundary = Pack::BOUNDARY,
        .arrayIndex = Pack::WAMI_FPA_INDEX,
        .mask = Pack::VMASK,
        .object = Pack::VOBJECT,
        .feature = Pack::VFEATURE,
        .chip = Pack::VCHIP,
    };
}

}  // namespace quarnel::misb::items
