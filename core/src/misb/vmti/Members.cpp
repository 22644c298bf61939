/*
 * Converts the typed members of the VMTI sets to and from their wire bytes, with one readMember
 * and writeMember overload per type, which the templates in Members.h pick by the member's type.
 * Readers consume the whole value and return false if it is ill-formed. Writers append, and after
 * a false result the bytes may hold a partial value that the caller has to discard, as writeItem
 * does.
 */
#include "core/src/misb/vmti/Members.h"

#include "quarnel/misb/vmti/VChip.h"

namespace quarnel::misb::items {
namespace {

constexpr std::uint8_t kLongForm = 0x80;

// One byte gives the width, and the number follows. Of a width above 8 the leading bytes are
// skipped: with 10, two are passed over and eight are read.
std::uint64_t readPixelNumber(bytes::ByteReader& reader) {
    constexpr std::size_t kCountedBytes = 8;
    const std::size_t width = reader.u8();
    if (width >= kLongForm) reader.fail();
    if (width > kCountedBytes) reader.skip(width - kCountedBytes);
    return reader.unsignedOf(std::min(width, kCountedBytes));
}

bool writePixelNumber(Bytes& wire, std::uint64_t number) {
    const auto width = static_cast<std::uint8_t>(klv::byteWidth(number));
    bytes::ByteWriter(wire).u8(width).unsignedOf(width, number);
    // Numbers that need more than 6 bytes are refused, though their bytes have been appended by
    // then.
    return width <= kPixelNumber.width;
}

// A run length is a BER length of up to 64 bits.

std::uint64_t readRunLength(bytes::ByteReader& reader) {
    const std::uint8_t first = reader.u8();
    // From 0x80 on, the low seven bits count the bytes that follow: 0x82 0x01 0x2C is 300, while
    // 0x64 alone is 100.
    return first < kLongForm ? first : reader.unsignedOf(first - kLongForm);
}

void writeRunLength(Bytes& wire, std::uint64_t length) {
    const std::size_t width = klv::byteWidth(length);
    if (length >= kLongForm) wire.push_back(static_cast<std::uint8_t>(kLongForm | width));
    bytes::ByteWriter(wire).unsignedOf(width, length);
}

}  // namespace

bool readMember(ByteSpan wire, KinematicPack& pack) {
    return pack.update(wire);
}

bool writeMember(Bytes& wire, const KinematicPack& pack) {
    return pack.encode(wire);
}

// Each location of a series follows one byte with its length. An incomplete one brings what it has.

bool readMember(ByteSpan wire, std::list<Location>& series) {
    series.clear();
    bytes::ByteReader reader(wire);
    while (!reader.atEnd()) {
        if (!series.emplace_back().update(reader.bytes(reader.u8()))) return false;
    }
    return reader.ok();
}

bool writeMember(Bytes& wire, const std::list<Location>& series) {
    for (const Location& location : series) {
        const std::size_t lengthAt = wire.size();
        wire.push_back(0);
        location.encode(wire);
        // The length is known only after encoding, so its byte is reserved first and found again
        // by index, as appending may move the storage. A full location takes 22 bytes, which fits.
        wire[lengthAt] = static_cast<std::uint8_t>(wire.size() - lengthAt - 1);
    }
    return true;
}

bool readMember(ByteSpan wire, ArrayIndex& index) {
    // Two bytes at most; a single byte 5 gives {5, 0}.
    if (wire.size() > index.size()) return false;
    index = {};
    std::ranges::copy(wire, index.begin());
    return true;
}

bool writeMember(Bytes& wire, const ArrayIndex& index) {
    bytes::ByteWriter(wire).u8(index[0]).u8(index[1]);
    return true;
}

bool readMember(ByteSpan wire, VMask::Polygon& polygon) {
    polygon.clear();
    bytes::ByteReader reader(wire);
    while (!reader.atEnd()) polygon.push_back(readPixelNumber(reader));
    return reader.ok();
}

bool writeMember(Bytes& wire, const VMask::Polygon& polygon) {
    return std::ranges::all_of(polygon,
                               [&](auto vertex) { return writePixelNumber(wire, vertex); });
}

bool readMember(ByteSpan wire, VMask::Runs& runs) {
    runs.clear();
    bytes::ByteReader reader(wire);
    while (!reader.atEnd()) {
        // Read in a statement of its own, because the order in which function arguments are
        // evaluated is not fixed.
        const std::uint64_t start = readPixelNumber(reader);
        runs.emplace_back(start, readRunLength(reader));
    }
    return reader.ok();
}

bool writeMember(Bytes& wire, const VMask::Runs& runs) {
    for (const auto& [start, length] : runs) {
        if (!writePixelNumber(wire, start)) return false;
        writeRunLength(wire, length);
    }
    return true;
}

bool writeMember(Bytes& wire, const VChip& chip) {
    return writeMember(wire, chip, Image::QUALITY_BEST);
}

}  // namespace quarnel::misb::items
