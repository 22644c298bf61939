#pragma once

#include <cstdint>
#include <vector>

#include "quarnel/Export.h"

namespace quarnel::codecs::mpeg2 {

/// Reads bit fields, most significant bit first, from its own copy of some bytes. Lengths and
/// offsets are in bits, sizes in bytes. An operation that fails changes nothing.
class QUARNEL_API BitBuffer {
public:
    /// Empty when `setData` would fail.
    explicit BitBuffer(const unsigned char* data = nullptr, unsigned int size = 0);
    BitBuffer(const BitBuffer&) = default;
    BitBuffer& operator=(const BitBuffer&) = default;
    virtual ~BitBuffer();

    /// Null when empty.
    unsigned char* getData() { return _data.empty() ? nullptr : _data.data(); }
    unsigned int getLength() const { return static_cast<unsigned int>(8 * _data.size()); }
    unsigned int getReadOffset() const { return static_cast<unsigned int>(_readOffset); }

    /// Starts anew on other bytes. False for null, and for 512 MiB or more.
    bool setData(const unsigned char* data, unsigned int size);

    /// Reads 0 to 16 bits.
    virtual bool read(unsigned short& value, unsigned char count);
    virtual bool moveReadOffset(unsigned int bits, bool forward);

protected:
    /// Where the bits that can be read end.
    virtual std::uint64_t getEndOffset() const { return getLength(); }

    std::vector<unsigned char> _data;
    std::uint64_t _readOffset = 0;
};

}  // namespace quarnel::codecs::mpeg2
