/*
 * Takes the bits of a packet header from a borrowed Buffer, highest bit first, fetching a byte
 * only when the last is used up.
 */
#include "quarnel/codecs/jpeg2000/BitBuffer.h"

namespace quarnel::codecs::jpeg2000 {

bool BitBuffer::open(Buffer* source) {
    if (_source || !source) return false;
    _source = source;
    _byte = _bitsLeft = 0;
    return true;
}

bool BitBuffer::read(unsigned char& bit) {
    if (!_source) return false;
    if (_bitsLeft == 0) {
        // The byte after 0xFF starts with a stuffed bit, so seven are left to read.
        const bool stuffed = _byte == 0xFF;
        if (_source->read(&_byte, 1) != 1) return false;
        _bitsLeft = stuffed ? 7 : 8;
    }
    bit = _byte >> --_bitsLeft & 1;
    return true;
}

bool BitBuffer::read(unsigned int& value, unsigned int count) {
    if (count > 32) return false;
    value = 0;
    for (unsigned char bit = 0; count > 0; --count) {
        if (!read(bit)) return false;
        value = value << 1 | bit;
    }
    return true;
}

bool BitBuffer::close() {
    // A header that ends in 0xFF has one more stuffed byte behind it, which must go before the
    // packet continues.
    if (_source && _byte == 0xFF && _source->read(&_byte, 1) != 1) return false;
    _source = nullptr;
    return true;
}

}  // namespace quarnel::codecs::jpeg2000
