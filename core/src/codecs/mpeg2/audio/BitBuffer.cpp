/*
 * Reads up to 16 bits at a time, the top bit of each byte first, from a copy of the data. Offsets
 * count bits.
 */
#include "quarnel/codecs/mpeg2/audio/BitBuffer.h"

#include <algorithm>
#include <limits>

namespace quarnel::codecs::mpeg2 {

BitBuffer::BitBuffer(const unsigned char* data, unsigned int size) {
    setData(data, size);
}

BitBuffer::~BitBuffer() = default;

bool BitBuffer::setData(const unsigned char* data, unsigned int size) {
    // Keeps the size in bits within an unsigned int.
    if (!data || size > std::numeric_limits<unsigned int>::max() / 8) return false;
    _data = std::vector(data, data + size);
    _readOffset = 0;
    return true;
}

bool BitBuffer::read(unsigned short& value, unsigned char count) {
    const std::uint64_t end = _readOffset + count;
    // All checks come before any change, so a refused read keeps both value and offset.
    if (count > 16 || end > getEndOffset() || (count > 0 && _data.empty())) return false;
    for (value = 0; _readOffset < end; ++_readOffset) {
        // The offset may grow past the size of the data, as in CircularBitBuffer, and wraps only
        // here.
        const unsigned char byte = _data[_readOffset / 8 % _data.size()];
        value = value << 1 | (byte >> (7 - _readOffset % 8) & 1);
    }
    return true;
}

bool BitBuffer::moveReadOffset(unsigned int bits, bool forward) {
    if (forward ? _readOffset + bits > getEndOffset() : bits > _readOffset) return false;
    _readOffset = forward ? _readOffset + bits : _readOffset - bits;
    return true;
}

}  // namespace quarnel::codecs::mpeg2
