/*
 * Keeps the bytes that were read and not yet taken in one block, filled at the end for forward
 * reading and at the front for reverse. makeRoom() comes before each read, add() after it, and
 * take() removes what was used.
 */
#include "core/src/strell/client/conduit/AcquisitionBuffer.h"

#include <cstring>
#include <new>

namespace quarnel::strell {

bool AcquisitionBuffer::resize(unsigned int readLength) {
    _begin = _end = 0;
    if (!_bytes || readLength != _readLength) {
        _readLength = readLength;
        _bytes.reset(new (std::nothrow) unsigned char[getCapacity()]);
    }
    return _bytes != nullptr;
}

void AcquisitionBuffer::restart(MediaSource::DirectionEnum direction, bool wholeBlocks) {
    _begin = _end = 0;
    _isForward = direction == MediaSource::FORWARD;
    _wholeBlocks = wholeBlocks;
}

std::span<unsigned char> AcquisitionBuffer::makeRoom() {
    const std::size_t held = _end - _begin;
    if (held >= _readLength) return {};

    // With a read length of 10 and 4 bytes held forward, these move to 0 and 6 bytes of room
    // follow. Whole blocks get all 10, so the capacity must hold nearly two reads.
    const std::size_t home = _isForward ? 0 : getCapacity() - held;
    if (home != _begin) std::memmove(_bytes.get() + home, _bytes.get() + _begin, held);
    _begin = home;
    _end = home + held;

    const std::size_t room = _wholeBlocks ? _readLength : _readLength - held;
    return {_bytes.get() + (_isForward ? _end : _begin - room), room};
}

void AcquisitionBuffer::add(std::size_t count) {
    if (_isForward) {
        _end += count;
    } else {
        _begin -= count;
    }
}

void AcquisitionBuffer::take(std::size_t count) {
    if (_isForward) {
        _begin += count;
    } else {
        _end -= count;
    }
}

}  // namespace quarnel::strell
