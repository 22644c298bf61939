#include "quarnel/strell/media/MediaBufferMediaSource.h"

#include <cstring>

#include "core/src/strell/media/Contract.h"
#include "core/src/strell/protocol/Log.h"
#include "quarnel/base/Logger.h"
#include "quarnel/strell/protocol/MediaBuffer.h"

namespace quarnel::strell {

unsigned long long MediaBufferMediaSource::getBaseOffset() const {
    return _baseOffset + (_opened ? _buffer->getOffsetAdjustment(_reader) : 0);
}

unsigned long long MediaBufferMediaSource::getFirstByteOffset() const {
    return _buffer ? _buffer->getStartOffset() : 0;
}

unsigned long long MediaBufferMediaSource::getLastByteOffset() const {
    return _buffer ? _buffer->getEndOffset() : 0;
}

long long MediaBufferMediaSource::getMediaBufferOffset(bool absolute) const {
    return _opened ? _buffer->getOffset(_reader, absolute) : 0;
}

bool MediaBufferMediaSource::isOpen() const {
    return _opened && _buffer->isOpen(_reader);
}

bool MediaBufferMediaSource::open() {
    constexpr OperationLog kLog{"MediaBufferMediaSource", "open"};
    if (!_buffer) return kLog.fail("MediaBuffer is NULL.");
    if (!_opened && !_buffer->open(_reader)) return kLog.fail("Failed to open MediaBuffer.");
    _opened = true;

    const unsigned long long offset = getBaseOffset();
    if (offset != 0 && !moveTo(offset)) {
        close();
        return kLog.fail("Failed to seek to offset " + std::to_string(offset) + ".");
    }
    // `getBaseOffset` adds the adjustment, which the position already includes.
    _baseOffset = std::max(getMediaBufferOffset(true), 0LL) - _buffer->getOffsetAdjustment(_reader);
    _direction = FORWARD;
    return true;
}

bool MediaBufferMediaSource::moveTo(unsigned long long offset) {
    if (_absoluteOffset) return _buffer->seek(offset, _reader);
    return offset <= LLONG_MAX &&
           _buffer->seek(static_cast<long long>(offset), MediaBuffer::BEGIN, _reader);
}

void MediaBufferMediaSource::close() {
    if (_opened) _buffer->close(_reader);
    _opened = false;
}

MediaSource::StatusEnum MediaBufferMediaSource::acquire(unsigned char* buffer, unsigned int length,
                                                        unsigned int& acquired,
                                                        bool serverControlled) {
    acquired = 0;
    if (!serverControlled && !_buffer) return FAILURE;
    if (auto status = screenLocalAcquisition(serverControlled, _opened, buffer, length)) {
        return *status;
    }

    // Asked before the read: the recorder may add its last bytes and end just after it.
    const bool moreToCome = _direction == FORWARD && _buffer->isActive();
    const int wanted = clampToInt(length);
    const int count = _buffer->read(buffer, _direction == FORWARD ? wanted : -wanted, _reader);
    if (count < 0) {
        Logger::log("MediaBufferMediaSource", "acquire", "Failed to read MediaBuffer.");
        return FAILURE;
    }
    if (count == 0) return moreToCome ? SUCCESS : END_OF_MEDIA;

    acquired = count;
    if (_direction == REVERSE) std::memmove(buffer + length - acquired, buffer, acquired);
    return SUCCESS;
}

bool MediaBufferMediaSource::setDirection(DirectionEnum direction, bool serverControlled,
                                          int offset) {
    if (serverControlled || !_opened) return false;
    if (direction != _direction) _buffer->seek(offset, MediaBuffer::CURRENT, _reader);
    _direction = direction;
    return true;
}

}  // namespace quarnel::strell
