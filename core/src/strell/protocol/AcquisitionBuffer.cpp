#include "core/src/strell/protocol/AcquisitionBuffer.h"

#include <cstring>
#include <new>

namespace quarnel::strell {

bool AcquisitionBuffer::resize(unsigned int readLength) {
    clear();
    if (!_bytes || readLength != _readLength) {
        _readLength = readLength;
        _bytes.reset(new (std::nothrow) unsigned char[getCapacity()]);
    }
    return _bytes != nullptr;
}

void AcquisitionBuffer::restart(MediaSource::DirectionEnum direction, bool wholeBlocks) {
    clear();
    _isForward = direction == MediaSource::FORWARD;
    _wholeBlocks = wholeBlocks;
}

std::span<unsigned char> AcquisitionBuffer::makeRoom() {
    if (isFull()) return {};

    const std::size_t held = _end - _begin;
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

MediaSource::StatusEnum AcquisitionBuffer::fill(MediaSource& source,
                                                std::span<const unsigned char>& fresh) {
    fresh = {};
    const std::span<unsigned char> room = makeRoom();
    if (room.empty()) return MediaSource::SUCCESS;

    unsigned int count = 0;
    const auto status =
        source.acquire(room.data(), static_cast<unsigned int>(room.size()), count, false);
    if (status != MediaSource::SUCCESS) return status;
    if (count > room.size()) return MediaSource::FAILURE;
    add(count);
    fresh = _isForward ? room.first(count) : room.last(count);
    return status;
}

void AcquisitionBuffer::take(std::size_t count) {
    if (_isForward) {
        _begin += count;
    } else {
        _end -= count;
    }
}

}  // namespace quarnel::strell
