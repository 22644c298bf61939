#include "quarnel/strell/media/SlicedFileMediaSource.h"

#include "core/src/base/files/File.h"
#include "core/src/strell/media/Contract.h"
#include "core/src/strell/media/FileFailures.h"

namespace quarnel::strell {

bool SlicedFileMediaSource::open() {
    if (_filename.empty() || (!isOpen() && !_file.open(_filename, SlicedFile::READ))) {
        return failToOpen("SlicedFileMediaSource", _filename);
    }
    const unsigned long long offset = getBaseOffset();
    if (offset > LLONG_MAX || !_file.seek(static_cast<long long>(offset), SlicedFile::BEGIN)) {
        return failToPosition("SlicedFileMediaSource", _filename, *this);
    }
    _direction = FORWARD;
    return true;
}

MediaSource::StatusEnum SlicedFileMediaSource::acquire(unsigned char* buffer, unsigned int length,
                                                       unsigned int& acquired,
                                                       bool serverControlled) {
    acquired = 0;
    if (auto status = screenLocalAcquisition(serverControlled, isOpen(), buffer, length)) {
        return *status;
    }
    return _direction == FORWARD ? readForward(buffer, length, acquired)
                                 : readBackward(buffer, length, acquired);
}

MediaSource::StatusEnum SlicedFileMediaSource::readForward(unsigned char* buffer,
                                                           unsigned int length,
                                                           unsigned int& acquired) {
    const int count = _file.read(buffer, clampToInt(length));
    if (count < 0) return failToRead("SlicedFileMediaSource", _filename);
    acquired = count;
    return count == 0 ? END_OF_MEDIA : SUCCESS;
}

MediaSource::StatusEnum SlicedFileMediaSource::readBackward(unsigned char* buffer,
                                                            unsigned int length,
                                                            unsigned int& acquired) {
    const int count = clampToInt(std::min<unsigned long long>(length, _file.getOffset()));
    if (count == 0) return END_OF_MEDIA;

    const bool complete = _file.seek(-count, SlicedFile::CURRENT) &&
                          _file.read(buffer + length - count, count) == count &&
                          _file.seek(-count, SlicedFile::CURRENT);
    if (!complete) return failToRead("SlicedFileMediaSource", _filename);
    acquired = count;
    return SUCCESS;
}

bool SlicedFileMediaSource::setDirection(DirectionEnum direction, bool serverControlled,
                                         int offset) {
    if (serverControlled || !isOpen()) return false;
    if (direction != _direction) _file.seek(offset, SlicedFile::CURRENT);
    _direction = direction;
    return true;
}

}  // namespace quarnel::strell
