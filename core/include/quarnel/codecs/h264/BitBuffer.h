#pragma once

#include <cstdint>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"

namespace quarnel::codecs::h264 {

/// Reads bits, most significant first, and Exp-Golomb codes out of a `Buffer`. Bytes are taken
/// from the buffer only as they are needed, and emulation prevention bytes are not removed.
class QUARNEL_API BitBuffer {
public:
    /// Borrows `source`, of which no more than `length` bytes will be read. False when it is null
    /// or holds fewer.
    bool initialize(Buffer* source, unsigned int length);

    /// False, with nothing consumed, when fewer bits are left. Of more than 64 bits, the last 64
    /// are kept.
    bool readBits(std::uint64_t& value, unsigned int count);
    /// ue(v) of H.264 clause 9.1. False when the code is cut short or does not fit 64 bits.
    bool readUE(std::uint64_t& value);
    /// se(v) of clause 9.1.1.
    bool readSE(std::int64_t& value);

    /// The number of bits left.
    std::uint64_t getLength() const { return std::uint64_t{_bytesLeft} * 8 + _bitsLeft; }
    /// Whether more is left than the stop bit and the zeros that fill its byte.
    bool moreRBSPData();

private:
    bool fetchByte();

    Buffer* _source = nullptr;
    unsigned int _bytesLeft = 0;
    unsigned int _bitsLeft = 0;  ///< Of `_byte`.
    unsigned char _byte = 0;
};

}  // namespace quarnel::codecs::h264
