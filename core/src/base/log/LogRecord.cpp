/*
 * Builds a binary log record in one growing byte vector: a fixed header, then tagged items. Items
 * carry a 16-bit length, or none where the tag implies the size, and containers are items whose
 * length is filled in when they end. The stream operators turn common types into such items, and a
 * record can also be read back from a stream.
 */
#include "quarnel/base/LogRecord.h"

#include <algorithm>
#include <cstring>
#include <istream>
#include <limits>
#include <stdexcept>

#include "quarnel/base/WideStrings.h"

namespace Zelm {
namespace {

using Length = std::uint16_t;

constexpr std::size_t kUsualSize = 256;

// Records are exchanged as raw bytes, so a change to the header's layout has to stop the build.
static_assert(sizeof(LogRecordHeader) == 72 && offsetof(LogRecordHeader, payloadLength) == 48);

Length checkedLength(std::size_t length, const char* complaint) {
    if (length > std::numeric_limits<Length>::max()) throw std::overflow_error(complaint);
    return static_cast<Length>(length);
}

}  // namespace

VLogRecord::VLogRecord(const LogRecordHeader& header) {
    _bytes.reserve(kUsualSize);
    append(&header, sizeof header);
}

VLogRecord::VLogRecord(std::istream& stream) : VLogRecord() {
    stream.read(reinterpret_cast<char*>(_bytes.data()), sizeof(LogRecordHeader));
    // The length is a stranger's claim: the record grows only as bytes arrive.
    char block[4096];
    // A stream that ends early leaves a shorter record: the short read clears `good()`, and just
    // the bytes counted by `gcount` are kept.
    for (std::size_t left = getHeader()->payloadLength; left > 0 && stream.good();) {
        stream.read(block, std::min(left, sizeof block));
        append(block, stream.gcount());
        left -= stream.gcount();
    }
}

ILogRecord& VLogRecord::addItem(std::uint32_t tag, const void* bytes, std::size_t length) {
    // Checked before anything is written, so an item above 65'535 bytes throws and leaves the
    // record as it was.
    const Length stored = checkedLength(length, "Maximum log item size exceeded");
    beginItem(tag);
    append(&stored, sizeof stored);
    append(bytes, length);
    return *this;
}

ILogRecord& VLogRecord::addFixedItem(std::uint32_t tag, const void* bytes, std::size_t length) {
    // No length is stored; a reader has to know the size from the tag.
    beginItem(tag);
    append(bytes, length);
    return *this;
}

std::size_t VLogRecord::beginContainer() {
    return beginContainer(0);
}

std::size_t VLogRecord::beginContainer(std::uint32_t identifier) {
    // Added before the depth rises, so an outermost container counts as an item of the header
    // while its contents do not.
    addItem(identifier, nullptr, 0);
    ++_depth;
    // The position of the container's length field. With the 72-byte header alone before it, the
    // tag starts at 72, the length at 76, and 76 is returned.
    return _bytes.size() - sizeof(Length);
}

ILogRecord& VLogRecord::endContainer(std::size_t offset) {
    // A surplus call or an offset beyond the last possible length field is ignored.
    if (_depth == 0 || offset > _bytes.size() - sizeof(Length)) return *this;
    --_depth;
    // The length covers the contents only. With offset 76 and 90 bytes in the record, it is 90 -
    // 76 - 2 = 12.
    const Length length = checkedLength(_bytes.size() - offset - sizeof(Length),
                                        "Maximum log container size exceeded");
    std::memcpy(&_bytes[offset], &length, sizeof length);
    return *this;
}

// The pointer leads into the vector, so the next append may invalidate it.
const LogRecordHeader* VLogRecord::getHeader() const {
    return reinterpret_cast<const LogRecordHeader*>(_bytes.data());
}

void VLogRecord::beginItem(std::uint32_t tag) {
    if (_depth == 0) ++reinterpret_cast<LogRecordHeader*>(_bytes.data())->itemCount;
    append(&tag, sizeof tag);
}

void VLogRecord::append(const void* bytes, std::size_t length) {
    const auto* const first = static_cast<const std::uint8_t*>(bytes);
    _bytes.insert(_bytes.end(), first, first + length);
}

ILogRecord& operator<<(ILogRecord& record, std::string_view text) {
    const Length length = checkedLength(text.size(), "Maximum log string length exceeded");
    return record.addItem(ILogRecord::EText, text.data(), length);
}

ILogRecord& operator<<(ILogRecord& record, std::wstring_view text) {
    return record << quarnel::wideToUtf8(text);
}

ILogRecord& operator<<(ILogRecord& record, const std::error_code& error) {
    const std::size_t container = record.beginContainer();
    const std::int32_t value = error.value();
    record << error.category().name();
    record.addFixedItem(ILogRecord::EInteger, &value, sizeof value);
    record << error.message();
    return record.endContainer(container);
}

ILogRecord& operator<<(ILogRecord& record, std::int32_t value) {
    return record.addItem(ILogRecord::ERaw, &value, sizeof value);
}

ILogRecord& operator<<(ILogRecord& record, const std::array<std::uint8_t, 16>& value) {
    return record.addItem(ILogRecord::ERaw, value.data(), value.size());
}

}  // namespace Zelm
