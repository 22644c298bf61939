#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <iosfwd>
#include <string_view>
#include <system_error>
#include <typeinfo>
#include <variant>
#include <vector>

#include "quarnel/Export.h"

namespace Zelm {

/// The first 72 bytes of a record, in the machine's byte order. The two addresses mean something
/// only in the process that built it.
struct LogRecordHeader {
    std::uint8_t level = 0;
    std::uint8_t constant = 0;
    std::uint16_t itemCount = 0;  ///< Of the items and containers outside any container.
    std::uint32_t reserved = 0;
    const wchar_t* format = nullptr;
    const wchar_t* category = nullptr;
    std::array<std::uint8_t, 24> unused{};
    std::uint32_t payloadLength = 0;  ///< In a stream, the number of bytes after the header.
    std::uint32_t sequenceNumber = 0;
    std::int64_t time = 0;  ///< Local time: Julian day number × 86,400,000,000 + microseconds.
    std::uint32_t processId = 0;
    std::uint32_t threadId = 0;
};

/// A log message as bytes: a header, then items that each begin with a 32-bit tag. An item or a
/// container of more than 65,535 bytes throws `std::overflow_error`.
class QUARNEL_API ILogRecord {
public:
    enum ETag : std::uint32_t { EInteger = 1, EText = 6, ERaw = 7 };

    ILogRecord() = default;
    ILogRecord(const ILogRecord&) = delete;
    ILogRecord& operator=(const ILogRecord&) = delete;
    virtual ~ILogRecord() = default;

    /// Appends the tag, a 16-bit length and the bytes.
    virtual ILogRecord& addItem(std::uint32_t tag, const void* bytes, std::size_t length) = 0;
    /// Appends the tag and the bytes, without a length.
    virtual ILogRecord& addFixedItem(std::uint32_t tag, const void* bytes, std::size_t length) = 0;
    /// Opens an item that holds those added next. The result is for `endContainer`.
    virtual std::size_t beginContainer() = 0;
    virtual std::size_t beginContainer(std::uint32_t identifier) = 0;
    virtual ILogRecord& endContainer(std::size_t offset) = 0;

    /// All three give the record's first byte, and are valid until it grows.
    virtual const LogRecordHeader* getHeader() const = 0;
    virtual const void* getData() const = 0;
    virtual const std::uint8_t* getBytes() const = 0;
    virtual std::uint32_t getSize() const = 0;
};

class QUARNEL_API VLogRecord : public ILogRecord {
public:
    explicit VLogRecord(const LogRecordHeader& header = {});
    /// Reads a header and its payload. A record that is cut short leaves `stream` failed.
    explicit VLogRecord(std::istream& stream);

    ILogRecord& addItem(std::uint32_t tag, const void* bytes, std::size_t length) override;
    ILogRecord& addFixedItem(std::uint32_t tag, const void* bytes, std::size_t length) override;
    std::size_t beginContainer() override;
    std::size_t beginContainer(std::uint32_t identifier) override;
    ILogRecord& endContainer(std::size_t offset) override;

    const LogRecordHeader* getHeader() const override;
    const void* getData() const override { return _bytes.data(); }
    const std::uint8_t* getBytes() const override { return _bytes.data(); }
    std::uint32_t getSize() const override { return static_cast<std::uint32_t>(_bytes.size()); }

private:
    void beginItem(std::uint32_t tag);
    void append(const void* bytes, std::size_t length);

    std::vector<std::uint8_t> _bytes;
    std::uint32_t _depth = 0;
};

/// Text items; wide text is stored as UTF-8.
QUARNEL_API ILogRecord& operator<<(ILogRecord& record, std::string_view text);
QUARNEL_API ILogRecord& operator<<(ILogRecord& record, std::wstring_view text);
/// A container of the category's name, the value and the message.
QUARNEL_API ILogRecord& operator<<(ILogRecord& record, const std::error_code& error);
/// Raw items.
QUARNEL_API ILogRecord& operator<<(ILogRecord& record, std::int32_t value);
QUARNEL_API ILogRecord& operator<<(ILogRecord& record, const std::array<std::uint8_t, 16>& value);

/// Thrown for a variant whose value a record cannot hold.
class QUARNEL_API VBadLogValue : public std::bad_cast {
public:
    const char* what() const noexcept override { return "bad cast"; }
};

/// A raw item of the integer, or of the first 16 bytes of the second alternative.
template <class Second, class... Others>
ILogRecord& operator<<(ILogRecord& record,
                       const std::variant<std::int32_t, Second, Others...>& value) {
    constexpr std::size_t kRawLength = 16;
    static_assert(sizeof(Second) >= kRawLength);
    if (const auto* integer = std::get_if<0>(&value)) return record << *integer;
    if (const auto* raw = std::get_if<1>(&value)) {
        return record.addItem(ILogRecord::ERaw, raw, kRawLength);
    }
    throw VBadLogValue();
}

}  // namespace Zelm
