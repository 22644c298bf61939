/*
 * Reads single bits, fixed-length numbers and Exp-Golomb codes from a Buffer, the highest bit of
 * each byte first. Bytes leave the source one at a time as they are needed, so the source must
 * outlive the reading.
 */
#include "quarnel/codecs/h264/BitBuffer.h"

#include <algorithm>

namespace quarnel::codecs::h264 {
namespace {

// `count` must be below 32; here it is at most 8.
unsigned int lowBits(unsigned int value, unsigned int count) {
    return value & ((1u << count) - 1);
}

}  // namespace

bool BitBuffer::initialize(Buffer* source, unsigned int length) {
    if (!source || source->getLength() < length) return false;
    _source = source;
    _bytesLeft = length;
    _bitsLeft = 0;
    return true;
}

bool BitBuffer::fetchByte() {
    if (_bytesLeft == 0 || _source->read(&_byte, 1) != 1) return false;
    --_bytesLeft;
    _bitsLeft = 8;
    return true;
}

bool BitBuffer::readBits(std::uint64_t& value, unsigned int count) {
    if (!_source) return false;
    value = 0;
    // Checked up front, so that a read which is too long consumes nothing.
    if (getLength() < count) return false;
    while (count > 0) {
        if (_bitsLeft == 0 && !fetchByte()) return false;
        const unsigned int taken = std::min(count, _bitsLeft);
        _bitsLeft -= taken;
        count -= taken;
        value = value << taken | lowBits(_byte >> _bitsLeft, taken);
    }
    return true;
}

// As many bits follow the first 1 as there were zeros before it: 00101 has two, then 01, which
// gives 3 + 1 = 4.
bool BitBuffer::readUE(std::uint64_t& value) {
    std::uint64_t bits = 0;
    for (unsigned int zeros = 0; zeros < 64 && readBits(bits, 1); ++zeros) {
        if (bits == 0) continue;
        if (!readBits(bits, zeros)) return false;
        value = (std::uint64_t{1} << zeros) - 1 + bits;
        return true;
    }
    return false;
}

bool BitBuffer::readSE(std::int64_t& value) {
    std::uint64_t code = 0;
    if (!readUE(code)) return false;
    const auto half = static_cast<std::int64_t>(code / 2);
    // Codes 1, 2, 3, 4 stand for 1, -1, 2, -2.
    value = code % 2 == 1 ? half + 1 : -half;
    return true;
}

bool BitBuffer::moreRBSPData() {
    if (getLength() > 8) return true;
    if (_bitsLeft == 0 && !fetchByte()) return false;
    const unsigned int stopBitAlone = 1u << (_bitsLeft - 1);
    return lowBits(_byte, _bitsLeft) != stopBitAlone;
}

}  // namespace quarnel::codecs::h264
