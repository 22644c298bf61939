#pragma once

#include "quarnel/codecs/mpeg2/audio/BitBuffer.h"

namespace quarnel::codecs::mpeg2 {

/// A `BitBuffer` whose bytes form a ring: bytes are appended at one end and bits read at the
/// other. `getLength` is the capacity. Offsets grow until `clear`, and are reported modulo 2^32.
class QUARNEL_API CircularBitBuffer : public BitBuffer {
public:
    /// A ring that is full of the given bytes; `clear` then makes it an empty one of that size.
    explicit CircularBitBuffer(const unsigned char* data = nullptr, int size = 0);
    bool initialize(const unsigned char* data, unsigned int size);

    void clear() { _readOffset = _writeOffset = 0; }

    /// Appends all of the bytes or, when the ring lacks room, none.
    bool append(const unsigned char* data, unsigned int size);

    unsigned int getWriteOffset() const { return static_cast<unsigned int>(_writeOffset); }

protected:
    std::uint64_t getEndOffset() const override { return _writeOffset; }

private:
    std::uint64_t _writeOffset;
};

}  // namespace quarnel::codecs::mpeg2
