#pragma once

#include <bitset>
#include <concepts>
#include <cstdint>
#include <span>
#include <string>
#include <type_traits>
#include <vector>

#include "quarnel/codecs/klv/FixedLengthPack.h"
#include "quarnel/codecs/klv/LocalSet.h"
#include "quarnel/codecs/klv/UniversalSet.h"

namespace quarnel::misb {

namespace klv = codecs::klv;

namespace items {

struct Format;

/// Tags of known items are below this.
constexpr unsigned int kTagLimit = 128;

/// The outcome of asking for a measurement; numbered like the `StatusEnum` of each set.
enum class Reading { NotSet, Valid, OutOfRange, Error };

template <class T>
concept Integer = std::integral<T> || std::is_enum_v<T>;

/// The items of one set in their wire form, read, written and converted as its `Format` says.
/// The sets are built on this; clients need only the sets. Takes no lock. A tag that the format
/// lacks is never present and takes no value.
class QUARNEL_API Values {
public:
    using View = std::span<const std::uint8_t>;

    /// `format` is borrowed for good.
    explicit Values(const Format& format);

    const Format& format() const { return *_format; }
    bool has(unsigned int tag) const { return tag < kTagLimit && _present[tag]; }
    bool hasAll(std::initializer_list<unsigned int> tags) const;
    void clear() { _present.reset(); }
    void clear(unsigned int tag);

    /// Getters leave `value` alone unless they succeed. A buffer is appended to.
    Reading measure(unsigned int tag, double& value) const;
    bool get(unsigned int tag, double& value) const {
        return measure(tag, value) == Reading::Valid;
    }
    bool get(unsigned int tag, float& value) const;
    bool get(unsigned int tag, std::string& value) const;
    bool get(unsigned int tag, Buffer& value) const;
    template <Integer T>
    bool get(unsigned int tag, T& value) const {
        if (has(tag)) value = static_cast<T>(code(tag));
        return has(tag);
    }

    /// Setters change nothing when the item's limits refuse the value.
    bool set(unsigned int tag, double value);
    bool set(unsigned int tag, const std::string& value);
    bool set(unsigned int tag, const Buffer& value);
    bool set(unsigned int tag, View value);
    template <Integer T>
    bool set(unsigned int tag, T value) {
        return setInteger(tag, static_cast<std::uint64_t>(value));
    }

    /// The stored number (sign-extended) or bytes; 0 or empty when absent.
    std::uint64_t code(unsigned int tag) const;
    View bytes(unsigned int tag) const;

    /// Takes the wire bytes of one item; false, with nothing changed, when they are ill-formed.
    bool read(unsigned int tag, View wire);
    /// Both merge, and take the first item of each tag or key. The set's own key is not looked at.
    void read(const klv::LocalSet& set);
    void read(const klv::UniversalSet& set);

    /// Each appends the item, or all items in table order, if present.
    void write(unsigned int tag, std::vector<std::uint8_t>& wire) const;
    void write(unsigned int tag, klv::LocalSet& set) const;
    void write(unsigned int tag, klv::UniversalSet& set) const;
    void write(klv::LocalSet& set) const;
    void write(klv::UniversalSet& set) const;

private:
    bool setInteger(unsigned int tag, std::uint64_t value);
    bool storeCode(unsigned int tag, std::uint64_t code);
    bool storeBytes(unsigned int tag, View bytes);

    const Format* _format;
    std::bitset<kTagLimit> _present;
    std::vector<std::uint64_t> _codes;
    std::vector<std::vector<std::uint8_t>> _strings;
};

}  // namespace items
}  // namespace quarnel::misb
