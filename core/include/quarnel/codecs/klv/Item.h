#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"

namespace quarnel::codecs::klv {

/// A universal label. SMPTE ST 336 numbers its bytes from 1, as these comments do.
using Key = std::array<std::uint8_t, 16>;

/// What bytes 5 and 6 of a key make of an item.
enum class Kind {
    Invalid,
    Other,
    DataItem,
    Label,
    UniversalSet,
    LocalSet,
    GlobalSet,
    VariableLengthPack,
    FixedLengthPack,
};

/// What all SMPTE ST 336 items share: a key of one kind, and a value as the wire carries it.
/// Items are values, and take no lock.
class QUARNEL_API Item {
public:
    /// All zeros before the first `set`.
    const Key& getKey() const { return _key; }
    void getKey(unsigned char key[16]) const;
    unsigned int getStructureDesignator() const { return _key[6]; }
    unsigned int getVersionNumber() const { return _key[7]; }

    unsigned int getLength() const { return static_cast<unsigned int>(_value.size()); }
    /// Replaces the contents of `out`.
    void getValue(Buffer& out) const;
    /// The value in place, until the item next changes.
    std::span<const std::uint8_t> getBytes() const { return _value; }

    /// False, with nothing changed, for a key of another kind. A malformed set or pack is kept
    /// whole, and the members before the fault can be looked up.
    bool set(const unsigned char* key, const unsigned char* value, unsigned int length);
    /// Consumes the unread bytes of `value`.
    bool set(const unsigned char* key, Buffer& value);
    bool set(const unsigned char* key) { return set(key, nullptr, 0); }
    bool set(const Key& key, std::span<const std::uint8_t> value = {});

protected:
    using View = std::span<const std::uint8_t>;

    /// Where one member of a set or pack lies in the value.
    struct Entry {
        std::uint32_t tag;    ///< Local sets only.
        std::uint32_t start;  ///< Of its tag or key.
        std::uint32_t offset;
        std::uint32_t length;
    };

    explicit Item(Kind kind) : _kind(kind) {}

    bool accepts(const unsigned char* key) const;
    void getDesignator(unsigned char designator[8]) const;

    View valueOf(const Entry& entry) const { return {_value.data() + entry.offset, entry.length}; }
    /// Replaces the contents of `out`; false for an index past the end.
    bool getMember(std::size_t index, Buffer& out) const;
    /// Appends `name`, a length in the key's coding and `value`. False when the length does not
    /// fit.
    bool addMember(std::uint32_t tag, View name, View value);

    Key _key{};
    std::vector<std::uint8_t> _value;
    std::vector<Entry> _index;

private:
    void parseValue();

    Kind _kind;
};

}  // namespace quarnel::codecs::klv
