#include "quarnel/strell/media/FileMediaSource.h"

#include "core/src/base/files/File.h"
#include "core/src/strell/media/Contract.h"
#include "core/src/strell/media/FileFailures.h"
#include "quarnel/base/FileUtilities.h"
#include "quarnel/base/Logger.h"

namespace quarnel::strell {

bool FileMediaSource::open() {
    if (!isOpen()) {
        _file.reset(files::open(_filename, "r").release());
        if (!isOpen()) return failToOpen("FileMediaSource", _filename);
        _position = 0;
        if (!FileUtilities::getFileLength(_length, _filename)) {
            _length = 0;
            Logger::log("FileMediaSource", "open", "Failed to get file length.");
        }
    }
    if (!moveTo(getBaseOffset())) return failToPosition("FileMediaSource", _filename, *this);
    _direction = FORWARD;
    return true;
}

bool FileMediaSource::moveTo(unsigned long long position) {
    std::clearerr(_file.get());
    // A pipe cannot seek, not even to where it is.
    if (position == _position) return true;
    if (::fseeko(_file.get(), static_cast<off_t>(position), SEEK_SET) != 0) return false;
    _position = position;
    return true;
}

MediaSource::StatusEnum FileMediaSource::acquire(unsigned char* buffer, unsigned int length,
                                                 unsigned int& acquired, bool serverControlled) {
    acquired = 0;
    if (auto status = screenLocalAcquisition(serverControlled, isOpen(), buffer, length)) {
        return *status;
    }
    return _direction == FORWARD ? readForward(buffer, length, acquired)
                                 : readBackward(buffer, length, acquired);
}

MediaSource::StatusEnum FileMediaSource::readForward(unsigned char* buffer, unsigned int length,
                                                     unsigned int& acquired) {
    if (std::feof(_file.get())) return END_OF_MEDIA;
    acquired = static_cast<unsigned int>(std::fread(buffer, 1, length, _file.get()));
    _position += acquired;
    if (acquired == 0 && std::ferror(_file.get())) return failToRead("FileMediaSource", _filename);
    return SUCCESS;
}

MediaSource::StatusEnum FileMediaSource::readBackward(unsigned char* buffer, unsigned int length,
                                                      unsigned int& acquired) {
    if (_position == 0) return END_OF_MEDIA;
    const auto count = static_cast<unsigned int>(std::min<unsigned long long>(length, _position));
    const unsigned long long first = _position - count;

    if (!moveTo(first)) return failToRead("FileMediaSource", _filename);
    const std::size_t read = std::fread(buffer + length - count, 1, count, _file.get());
    _position += read;
    if (read != count || !moveTo(first)) return failToRead("FileMediaSource", _filename);
    acquired = count;
    return SUCCESS;
}

bool FileMediaSource::setDirection(DirectionEnum direction, bool serverControlled, int offset) {
    if (serverControlled || !isOpen()) return false;
    if (direction == _direction) return true;
    const long long target = static_cast<long long>(_position) + offset;
    if (target < 0 || !moveTo(target)) return false;
    _direction = direction;
    return true;
}

}  // namespace quarnel::strell
