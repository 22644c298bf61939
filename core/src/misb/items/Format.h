#pragma once

#include <array>

#include "core/src/codecs/klv/Wire.h"
#include "core/src/misb/items/Checksums.h"
#include "core/src/misb/items/Coding.h"

namespace quarnel::misb::items {

using codecs::Bytes;
using codecs::ByteSpan;
using klv::makeKey;

/// One row of a set's table.
struct Item {
    unsigned int tag;
    Coding coding;
    klv::Key key{};  ///< In the universal form.
};

/// The rows of a set in the order in which they are written, indexed by tag.
class Table {
public:
    template <std::size_t Count>
    constexpr Table(const Item (&rows)[Count]) : _rows(rows) {
        for (const Item& item : rows) {
            const bool isString = item.coding.wire == Coding::Wire::Bytes;
            _places.at(item.tag) = {&item, isString ? _stringCount++ : _codeCount++};
        }
    }

    constexpr auto begin() const { return _rows.begin(); }
    constexpr auto end() const { return _rows.end(); }
    constexpr const Item* find(unsigned int tag) const {
        return tag < kTagLimit ? _places[tag].item : nullptr;
    }

    /// Numbers and byte strings are each stored densely; this is the tag's place among its kind.
    std::size_t slot(unsigned int tag) const { return _places[tag].slot; }
    std::size_t codeCount() const { return _codeCount; }
    std::size_t stringCount() const { return _stringCount; }

private:
    struct Place {
        const Item* item = nullptr;
        std::size_t slot = 0;
    };

    std::span<const Item> _rows;
    std::array<Place, kTagLimit> _places{};
    std::size_t _codeCount = 0;
    std::size_t _stringCount = 0;
};

/// All that the engine needs to know of a set.
struct Format {
    enum class Update { Merges, Replaces, ReplacesIfAccepted };

    Table items;
    klv::Key localKey{};  ///< Or the key of a pack.
    klv::Key universalKey{};
    /// An `update` with another key leaves a set that `Replaces` empty, and others as they were.
    Update update = Update::Merges;
    bool acceptsAnyVersion = false;  ///< Byte 8 of the key is not compared.
    /// Its item is read like any other, but written last and freshly computed.
    Checksum checksum{};
};

inline void copyKey(const klv::Key& key, unsigned char* out) {
    std::ranges::copy(key, out);
}

/// Decodes the value of a set (or, with a `Carrier`, a pack) that travelled without its key.
template <class Carrier = klv::LocalSet, class Nested>
bool decodeNested(ByteSpan value, Nested& nested) {
    klv::Key key;
    if constexpr (std::is_same_v<Carrier, klv::LocalSet>) {
        Nested::getDefaultLocalSetKey(key.data());
    } else {
        Nested::getDefaultPackKey(key.data());
    }
    Carrier carrier;
    if (!carrier.set(key, value)) return false;
    nested.clear();
    return nested.update(carrier);
}

/// The value of a set or pack without its key; `options` go to its `encode`.
template <class Carrier = klv::LocalSet, class Nested, class... Options>
std::optional<Bytes> encodeNested(const Nested& nested, Options... options) {
    Carrier carrier;
    if (!nested.encode(carrier, options...)) return std::nullopt;
    return codecs::toBytes(carrier.getBytes());
}

}  // namespace quarnel::misb::items
