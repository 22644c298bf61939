/*
 * Stores the items of one set and converts them to and from their wire form. Numbers are kept as
 * 64-bit codes and texts as bytes, in two arrays with separate slot numbers, and a flag per tag
 * tells whether the slot holds anything. Setters encode and check a value before they store it;
 * received items are decoded from the wire and stored, with range checks only where the coding
 * asks for them. A refused value leaves the earlier one in place. Writing follows the order of the
 * format's table.
 */
#include <bit>

#include "core/src/misb/items/Format.h"
#include "quarnel/base/StringUtilities.h"

namespace quarnel::misb::items {
namespace {

using Wire = Coding::Wire;

constexpr std::size_t kLongestShortText = 255;

ByteSpan asBytes(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

const Name* findName(const Coding& coding, std::uint64_t code) {
    const auto name = std::ranges::find(coding.names, code, &Name::code);
    return name == coding.names.end() ? nullptr : &*name;
}

double asNumber(const Coding& coding, std::uint64_t code) {
    // Lets a range with a negative minimum work: a code with all 64 bits set compares as -1.
    if (coding.wire == Wire::Signed) return static_cast<double>(static_cast<std::int64_t>(code));
    return static_cast<double>(code);
}

std::optional<std::uint64_t> readCode(const Coding& coding, ByteSpan wire) {
    bytes::ByteReader reader(wire);
    switch (coding.wire) {
        case Wire::Oid: {
            const std::uint32_t code = klv::readOid(reader);
            return reader.ok() ? std::optional(code) : std::nullopt;
        }
        case Wire::AnyFloat:
            // Widened at once, so that the stored code is the bit pattern of a double whichever
            // width arrived; `decode` and `writeCode` count on that. 1.0f, 0x3F800000, is stored
            // as 0x3FF0000000000000.
            if (wire.size() == 4) return std::bit_cast<std::uint64_t>(double{reader.f32()});
            return wire.size() == 8 ? std::optional(reader.u64()) : std::nullopt;
        case Wire::Compact:
            if (wire.size() > coding.width) return std::nullopt;
            return reader.unsignedOf(wire.size());
        default:
            if (wire.size() != coding.width) return std::nullopt;
            // The sign has to reach all 64 bits, since `decode` compares the code with
            // `reservedCode` and casts it to `int64_t`: FF FE is stored as -2.
            if (coding.wire == Wire::Signed) return reader.signedOf(wire.size());
            return reader.unsignedOf(wire.size());
    }
}

void writeCode(const Coding& coding, std::uint64_t code, Bytes& wire) {
    bytes::ByteWriter writer(wire);
    if (coding.wire == Wire::Oid) {
        klv::appendOid(wire, static_cast<std::uint32_t>(code));
    } else if (coding.wire == Wire::Compact) {
        // A code that needs more than `width` bytes writes nothing, and the wire stays empty.
        if (klv::byteWidth(code) <= coding.width) writer.unsignedOf(klv::byteWidth(code), code);
    } else if (coding.wire == Wire::AnyFloat && coding.width == 4) {
        writer.f32(static_cast<float>(std::bit_cast<double>(code)));
    } else {
        // Takes the low bytes of the code, so -2 in two bytes becomes FF FE again.
        writer.unsignedOf(coding.width, code);
    }
}

bool fitsUniversalSet(const Coding& coding, ByteSpan wire) {
    return !coding.isShortInUniversalSet || wire.size() <= kLongestShortText;
}

/// The coding of a tag, if the format has the tag and holds it as bytes, or as a number.
const Coding* findCoding(const Format& format, unsigned int tag, bool isString) {
    const Item* item = format.items.find(tag);
    // Null for an unknown tag and also for one of the other kind. Callers rely on this before they
    // use a slot, because the same slot number means different items in `_codes` and `_strings`.
    return item && (item->coding.wire == Wire::Bytes) == isString ? &item->coding : nullptr;
}

const Coding* numberCoding(const Format& format, unsigned int tag) {
    return findCoding(format, tag, false);
}

const Coding* stringCoding(const Format& format, unsigned int tag) {
    return findCoding(format, tag, true);
}

}  // namespace

// The format is kept by pointer and must outlive this object and its copies.
Values::Values(const Format& format)
    : _format(&format), _codes(format.items.codeCount()), _strings(format.items.stringCount()) {}

bool Values::hasAll(std::initializer_list<unsigned int> tags) const {
    return std::ranges::all_of(tags, [this](unsigned int tag) { return has(tag); });
}

void Values::clear(unsigned int tag) {
    // Only the flag is reset. The old content stays in its slot, which is why the getters look at
    // the flag first.
    if (tag < kTagLimit) _present[tag] = false;
}

std::uint64_t Values::code(unsigned int tag) const {
    // Gives 0 for an absent item as well, so a caller that must tell the two apart has to ask
    // `has`.
    return has(tag) && numberCoding(*_format, tag) ? _codes[_format->items.slot(tag)] : 0;
}

ByteSpan Values::bytes(unsigned int tag) const {
    if (!has(tag) || !stringCoding(*_format, tag)) return {};
    return _strings[_format->items.slot(tag)];
}

Reading Values::measure(unsigned int tag, double& value) const {
    const Coding* coding = numberCoding(*_format, tag);
    return coding && has(tag) ? coding->decode(code(tag), value) : Reading::NotSet;
}

bool Values::get(unsigned int tag, float& value) const {
    double wide = 0;
    if (!get(tag, wide)) return false;
    value = static_cast<float>(wide);
    return true;
}

bool Values::get(unsigned int tag, std::string& value) const {
    if (!has(tag)) return false;
    const ByteSpan stored = bytes(tag);
    value.assign(reinterpret_cast<const char*>(stored.data()), stored.size());
    return true;
}

bool Values::get(unsigned int tag, Buffer& value) const {
    return has(tag) && codecs::appendBytes(value, bytes(tag));
}

bool Values::set(unsigned int tag, double value) {
    const Coding* coding = numberCoding(*_format, tag);
    // For a coding with a reserved code, a value out of range still succeeds here: it is stored as
    // that code, and `measure` later returns the reserved reading.
    const auto encoded = coding ? coding->encode(value) : std::nullopt;
    return encoded && storeCode(tag, *encoded);
}

bool Values::setInteger(unsigned int tag, std::uint64_t value) {
    const Coding* coding = numberCoding(*_format, tag);
    // `value` is stored as the code itself, without scale or origin, so the range is compared with
    // the unscaled number.
    return coding && coding->range.contains(asNumber(*coding, value)) && storeCode(tag, value);
}

bool Values::set(unsigned int tag, View value) {
    const Coding* coding = stringCoding(*_format, tag);
    return coding && coding->range.contains(static_cast<double>(value.size())) &&
           storeBytes(tag, value);
}

bool Values::set(unsigned int tag, const std::string& value) {
    return set(tag, asBytes(value));
}

bool Values::set(unsigned int tag, const Buffer& value) {
    return set(tag, codecs::storedBytes(value));
}

bool Values::storeCode(unsigned int tag, std::uint64_t code) {
    // Does no checks: the tag must already be known to belong to a number of this format, as
    // `slot` does not test it.
    _codes[_format->items.slot(tag)] = code;
    return _present[tag] = true;
}

bool Values::storeBytes(unsigned int tag, View bytes) {
    _strings[_format->items.slot(tag)].assign(bytes.begin(), bytes.end());
    return _present[tag] = true;
}

bool Values::read(unsigned int tag, View wire) {
    const Item* item = _format->items.find(tag);
    if (!item) return false;
    const Coding& coding = item->coding;
    if (coding.skipsEmpty && wire.empty()) return false;
    if (coding.wire == Wire::Bytes) {
        // Without `checksReceived`, a received text is kept even if its length is one that the
        // setter would refuse.
        return coding.checksReceived ? set(tag, wire) : storeBytes(tag, wire);
    }

    const auto received = readCode(coding, wire);
    // Applies to received codes only; the setters do not look at the names.
    if (!received || (!coding.names.empty() && !findName(coding, *received))) return false;
    return coding.checksReceived ? setInteger(tag, *received) : storeCode(tag, *received);
}

void Values::read(const klv::LocalSet& set) {
    std::bitset<kTagLimit> seen;
    set.forEachItem([&](unsigned int tag, View wire) {
        if (tag >= kTagLimit || seen[tag]) return;
        // Marked before the item is read, so the first occurrence of a tag counts even when its
        // value is rejected, and later ones are ignored.
        seen[tag] = true;
        read(tag, wire);
    });
}

void Values::read(const klv::UniversalSet& set) {
    for (const auto& [tag, coding, key] : _format->items) {
        // Goes through the table and looks up each key, so items of the set that the format does
        // not know are never visited. A row with no universal key is passed over.
        const auto wire = key == klv::Key{} ? std::nullopt : set.findItem(key);
        if (!wire || !fitsUniversalSet(coding, *wire)) continue;
        if (coding.names.empty()) {
            read(tag, *wire);
            continue;
        }
        // The received text is put in capitals before the comparison, so a name in a table can
        // match only if it is in capitals itself. An unknown text leaves the item unchanged.
        const std::string text =
            StringUtilities::toUppercase(std::string(wire->begin(), wire->end()));
        const auto name = std::ranges::find(coding.names, text, &Name::text);
        if (name != coding.names.end()) storeCode(tag, name->code);
    }
}

void Values::write(unsigned int tag, Bytes& wire) const {
    if (!has(tag)) return;
    if (const Coding* coding = numberCoding(*_format, tag)) {
        writeCode(*coding, code(tag), wire);
    } else {
        bytes::ByteWriter(wire).bytes(bytes(tag));
    }
}

void Values::write(unsigned int tag, klv::LocalSet& set) const {
    Bytes wire;
    write(tag, wire);
    set.add(tag, wire);  // which leaves an empty value out
}

void Values::write(unsigned int tag, klv::UniversalSet& set) const {
    if (!has(tag)) return;
    // The tag is certain to be in the table, because an item becomes present only after its tag
    // was found there.
    const Item& item = *_format->items.find(tag);
    Bytes wire;
    if (item.coding.names.empty()) {
        write(tag, wire);
    } else if (const Name* name = findName(item.coding, code(tag))) {
        wire = codecs::toBytes(asBytes(name->text));
    }
    if (fitsUniversalSet(item.coding, wire)) set.add(item.key.data(), wire);
}

void Values::write(klv::LocalSet& set) const {
    const Checksum& checksum = _format->checksum;
    for (const Item& item : _format->items) {
        // A received checksum is stored like any item but not written back, since it belonged to
        // the old packet; `MetadataSet::write` appends a new one.
        if (has(item.tag) && !(checksum.function && item.tag == checksum.tag)) write(item.tag, set);
    }
}

void Values::write(klv::UniversalSet& set) const {
    for (const Item& item : _format->items) write(item.tag, set);
}

}  // namespace quarnel::misb::items
