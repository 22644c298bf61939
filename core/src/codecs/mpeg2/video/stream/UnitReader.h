#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "core/src/codecs/stream/BufferBytes.h"

namespace quarnel::codecs::mpeg2 {

/// The byte after 00 00 01 (ISO/IEC 13818-2, Table 6-1).
enum StartCode : std::uint8_t {
    kPictureCode = 0x00,
    kFirstSliceCode = 0x01,
    kLastSliceCode = 0xAF,
    kUserDataCode = 0xB2,
    kSequenceCode = 0xB3,
    kNoCode = 0xB4,
    kExtensionCode = 0xB5,
    kSequenceEndCode = 0xB7,
    kGroupCode = 0xB8,
};

/// Cuts chunks of a stream into units: what lies between one start code and the next.
class UnitReader {
public:
    struct Unit {
        /// `kNoCode` for one that is longer than `VideoDecoder::BUFFER_SIZE`.
        std::uint8_t code;
        /// Padded as `SliceBits` asks. Valid until the next call.
        std::span<std::uint8_t> bytes;
    };

    /// This and `setInput` throw `std::bad_alloc`.
    UnitReader();

    void reset();
    /// Copies a chunk, in place of what is left of the last.
    void setInput(ByteSpan chunk);
    /// `source` must hold `length` bytes.
    void setInput(Buffer& source, unsigned length);

    /// The start code of the unit that `next` will give.
    std::uint8_t code() const { return _code; }
    /// Where that start code begins, in bytes since the last reset.
    std::uint64_t codePosition() const { return _codePosition; }
    /// Where the input begins that `next` has not looked at yet.
    std::uint64_t position() const { return _position; }
    /// Nothing when the input ends first; the unit then goes on in the next chunk.
    std::optional<Unit> next();
    /// What there is so far of the unit that `next` will give.
    Unit unfinished();

private:
    /// The position of the last byte of the first start code that ends in `input`.
    std::optional<std::size_t> findCode(ByteSpan input);

    Bytes _chunk;
    ByteSpan _input;
    std::uint32_t _lastThreeBytes;
    std::uint8_t _code;
    std::uint64_t _codePosition;
    std::uint64_t _position;
    std::unique_ptr<std::uint8_t[]> _unit;
    std::size_t _length;  ///< Counts on where the bytes no longer fit.
};

}  // namespace quarnel::codecs::mpeg2
