#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "core/src/base/files/File.h"
#include "core/src/nitf/segments/Payload.h"
#include "quarnel/base/Buffer.h"

namespace quarnel::nitf {

/// Input of a known length, so that no length read from it makes us allocate more than it holds.
class Source {
public:
    virtual ~Source() = default;

    std::uint64_t position() const { return _position; }
    std::uint64_t remaining() const { return _length - _position; }

    /// Nothing when fewer bytes remain, or they cannot be read.
    std::optional<Payload> peek(std::uint64_t count);
    std::optional<Payload> peekLast(std::uint64_t count);
    /// Moves on in any case.
    std::optional<Payload> take(std::uint64_t count);
    void skip(std::uint64_t count) { _position += std::min(count, remaining()); }

protected:
    explicit Source(std::uint64_t length) : _length(length) {}

private:
    /// Gives the bytes from `position()` on.
    virtual bool fill(std::span<std::uint8_t> bytes) = 0;

    std::uint64_t _length;
    std::uint64_t _position = 0;
};

/// Opens only a regular file that is not empty.
class FileSource : public Source {
public:
    explicit FileSource(const std::string& path);

    bool isOpen() const { return _file != nullptr; }

private:
    bool fill(std::span<std::uint8_t> bytes) override;

    files::File _file;
};

/// The unread bytes of a buffer, which stay unread until `consume`.
class BufferSource : public Source {
public:
    explicit BufferSource(Buffer& buffer) : Source(buffer.getLength()), _buffer(buffer) {}

    bool consume() { return _buffer.seek(static_cast<unsigned int>(position()), true); }

private:
    bool fill(std::span<std::uint8_t> bytes) override;

    Buffer& _buffer;
};

}  // namespace quarnel::nitf
