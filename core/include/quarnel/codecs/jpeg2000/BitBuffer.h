#pragma once

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"

namespace quarnel::codecs::jpeg2000 {

/// Reads the bits of a packet header, most significant first, leaving out the bit that is stuffed
/// after each 0xFF (ISO/IEC 15444-1 B.10.1). A copy shares the source.
class QUARNEL_API BitBuffer {
public:
    BitBuffer() = default;
    BitBuffer(const BitBuffer&) = default;
    BitBuffer& operator=(const BitBuffer&) = default;
    ~BitBuffer() { close(); }

    /// Borrows `source`. False when already open.
    bool open(Buffer* source);
    bool read(unsigned char& bit);
    /// `count` bits, at most 32, as a number.
    bool read(unsigned int& value, unsigned int count);
    /// Takes the byte that follows a last 0xFF. False, and still open, when that is missing.
    bool close();

private:
    Buffer* _source = nullptr;
    unsigned char _byte = 0;
    unsigned char _bitsLeft = 0;
};

}  // namespace quarnel::codecs::jpeg2000
