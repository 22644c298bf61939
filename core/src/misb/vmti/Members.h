#pragma once

#include <list>
#include <tuple>

#include "core/src/misb/items/Format.h"
#include "core/src/misb/vmti/Codings.h"
#include "quarnel/misb/vmti/Location.h"
#include "quarnel/misb/vmti/VMask.h"

// Extends the item engine to items with a structure, which a set keeps in typed members.
namespace quarnel::misb {

class VChip;

namespace items {

// The wire form of each type of member. Reading replaces, and writing appends.

using ArrayIndex = std::array<std::uint8_t, 2>;

bool readMember(ByteSpan wire, KinematicPack& pack);
bool readMember(ByteSpan wire, std::list<Location>& series);
bool readMember(ByteSpan wire, ArrayIndex& index);
bool readMember(ByteSpan wire, VMask::Polygon& polygon);
bool readMember(ByteSpan wire, VMask::Runs& runs);

bool writeMember(Bytes& wire, const KinematicPack& pack);
bool writeMember(Bytes& wire, const std::list<Location>& series);
bool writeMember(Bytes& wire, const ArrayIndex& index);
bool writeMember(Bytes& wire, const VMask::Polygon& polygon);
bool writeMember(Bytes& wire, const VMask::Runs& runs);
bool writeMember(Bytes& wire, const VChip& chip);

template <std::derived_from<MetadataSet> Nested>
bool readMember(ByteSpan wire, Nested& nested) {
    return decodeNested(wire, nested);
}

template <std::derived_from<MetadataSet> Nested, class... Options>
bool writeMember(Bytes& wire, const Nested& nested, Options... options) {
    const auto value = encodeNested(nested, options...);
    if (value) bytes::ByteWriter(wire).bytes(*value);
    return value.has_value();
}

/// Ties a tag to its member. A set lists these in a tuple, called `members` below.
template <class T>
struct Member {
    unsigned int tag;
    T& value;
};

template <class T>
Member(unsigned int, T&) -> Member<T>;

/// What `visit` says of the member with this tag; nothing for a plain item.
template <class Members, class Visitor>
std::optional<bool> visitMember(const Members& members, unsigned int tag, Visitor visit) {
    std::optional<bool> result;
    const auto offer = [&](const auto& member) {
        if (member.tag == tag) result = visit(member.value);
    };
    std::apply([&](const auto&... member) { (offer(member), ...); }, members);
    return result;
}

/// False for an unknown or ill-formed item.
template <class Members>
bool readItem(Values& values, const Members& members, unsigned int tag, ByteSpan wire) {
    const auto isRead =
        visitMember(members, tag, [&](auto& member) { return readMember(wire, member); });
    if (!isRead) return values.read(tag, wire);
    values.clear(tag);
    return *isRead && values.set(tag, ByteSpan());
}

/// The wire bytes of an item, empty when it is absent; nothing when it cannot be written.
template <class Members>
std::optional<Bytes> writeItem(const Values& values, const Members& members, unsigned int tag) {
    Bytes wire;
    if (!values.has(tag)) return wire;
    const auto isWritten =
        visitMember(members, tag, [&](const auto& member) { return writeMember(wire, member); });
    if (!isWritten) values.write(tag, wire);
    return isWritten.value_or(true) ? std::optional(std::move(wire)) : std::nullopt;
}

/// Replaces all items by the first of each tag in `set`. The set's own key is not looked at.
template <class Members>
void readItems(Values& values, const Members& members, const klv::LocalSet& set) {
    values.clear();
    std::bitset<kTagLimit> seen;
    set.forEachItem([&](unsigned int tag, ByteSpan wire) {
        if (tag >= kTagLimit || seen[tag]) return;
        seen[tag] = true;
        readItem(values, members, tag, wire);
    });
}

/// Appends the items that have bytes, except for the checksum. False at one that fails.
template <class Members>
bool writeItems(const Values& values, const Members& members, klv::LocalSet& set) {
    const Format& format = values.format();
    return std::ranges::all_of(format.items, [&](const Item& item) {
        if (format.checksum.function && item.tag == format.checksum.tag) return true;
        const auto wire = writeItem(values, members, item.tag);
        return wire && (wire->empty() || set.add(item.tag, *wire) == klv::LocalSet::SUCCESS);
    });
}

/// Copies the members that `values` has.
template <class... From, class... To>
void copyMembers(const Values& values, const std::tuple<From...>& from,
                 const std::tuple<To...>& to) {
    [&]<std::size_t... Index>(std::index_sequence<Index...>) {
        const auto copy = [&](const auto& source, const auto& target) {
            if (values.has(source.tag)) copyMember(source.value, target.value);
        };
        (copy(std::get<Index>(from), std::get<Index>(to)), ...);
    }
    (std::index_sequence_for<From...>());
}

}  // namespace items
}  // namespace quarnel::misb
