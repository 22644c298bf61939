/*
 * Refills a bit buffer in place: append writes over bytes already read. Offsets grow on and wrap
 * only when they index _data.
 */
#include "quarnel/codecs/mpeg2/audio/CircularBitBuffer.h"

#include <algorithm>

namespace quarnel::codecs::mpeg2 {

CircularBitBuffer::CircularBitBuffer(const unsigned char* data, int size)
    : BitBuffer(data, std::max(size, 0)), _writeOffset(getLength()) {}

bool CircularBitBuffer::initialize(const unsigned char* data, unsigned int size) {
    clear();
    if (!setData(data, size)) return false;
    // The data fills the whole buffer, so append has no room until something is read.
    _writeOffset = getLength();
    return true;
}

bool CircularBitBuffer::append(const unsigned char* data, unsigned int size) {
    // Unread and new bits together must not exceed the capacity: with 32 bits, 12 of them unread,
    // two bytes fit and three do not.
    if (!data || _writeOffset - _readOffset + std::uint64_t{8} * size > getLength()) return false;
    for (unsigned int i = 0; i < size; ++i, _writeOffset += 8) {
        _data[_writeOffset / 8 % _data.size()] = data[i];
    }
    return true;
}

}  // namespace quarnel::codecs::mpeg2
