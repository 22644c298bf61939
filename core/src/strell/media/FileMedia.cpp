/*
 * Reads media from a plain or a sliced file, forwards or backwards, and writes them to a plain
 * file. open() goes to the base offset and sets the direction to forward; acquire() lets
 * screenLocalAcquisition() answer the calls that need no reading and then follows the direction. A
 * backward read fills the end of the buffer and leaves the position before the bytes it has read,
 * so that the next one continues from there. The plain source counts its position itself, while
 * the sliced one asks its file.
 */
#include "core/src/base/files/File.h"
#include "core/src/strell/media/Contract.h"
#include "quarnel/base/FileUtilities.h"
#include "quarnel/base/Logger.h"
#include "quarnel/strell/media/FileMediaDestination.h"
#include "quarnel/strell/media/FileMediaSource.h"
#include "quarnel/strell/media/SlicedFileMediaSource.h"

namespace quarnel::strell {

namespace {

bool failToOpen(const char* className, const std::string& filename) {
    Logger::log(className, "open",
                filename.empty() ? "Empty filename." : "Could not open " + filename + ".");
    return false;
}

bool failToPosition(const char* className, const std::string& filename, MediaSource& source) {
    Logger::log(className, "open",
                "Failed to open " + filename + " at offset " +
                    std::to_string(source.getBaseOffset()) + ".");
    source.close();
    return false;
}

MediaSource::StatusEnum failToRead(const char* className, const std::string& filename) {
    Logger::log(className, "acquire", "Failed to read " + filename + ".");
    return MediaSource::FAILURE;
}

}  // namespace

bool FileMediaSource::open() {
    // Opening an open source again only takes it back to the base offset and to reading forwards.
    if (!isOpen()) {
        _file.reset(files::open(_filename, "r").release());
        if (!isOpen()) return failToOpen("FileMediaSource", _filename);
        _position = 0;
        if (!FileUtilities::getFileLength(_length, _filename)) {
            // An unknown length does not prevent reading, so the source stays open with length
            // zero.
            _length = 0;
            Logger::log("FileMediaSource", "open", "Failed to get file length.");
        }
    }
    if (!moveTo(getBaseOffset())) return failToPosition("FileMediaSource", _filename, *this);
    _direction = FORWARD;
    return true;
}

bool FileMediaSource::moveTo(unsigned long long position) {
    // Done before the early return, since readForward() would otherwise go on reporting the end of
    // the media after a move to the same position.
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
    // The flag comes from an earlier read that hit the end. With 8 bytes and a length of 4, the
    // third call succeeds with 0 bytes, and only the fourth reports the end.
    if (std::feof(_file.get())) return END_OF_MEDIA;
    acquired = static_cast<unsigned int>(std::fread(buffer, 1, length, _file.get()));
    _position += acquired;
    // Bytes that arrived before an error are still handed over as a success.
    if (acquired == 0 && std::ferror(_file.get())) return failToRead("FileMediaSource", _filename);
    return SUCCESS;
}

MediaSource::StatusEnum FileMediaSource::readBackward(unsigned char* buffer, unsigned int length,
                                                      unsigned int& acquired) {
    if (_position == 0) return END_OF_MEDIA;
    // At position 3 with a length of 4, three bytes are read into buffer[1] to buffer[3], and the
    // position becomes 0.
    const auto count = static_cast<unsigned int>(std::min<unsigned long long>(length, _position));
    const unsigned long long first = _position - count;

    if (!moveTo(first)) return failToRead("FileMediaSource", _filename);
    const std::size_t read = std::fread(buffer + length - count, 1, count, _file.get());
    // Counts even a short read, because moveTo() compares with this position to decide whether it
    // has to seek.
    _position += read;
    if (read != count || !moveTo(first)) return failToRead("FileMediaSource", _filename);
    acquired = count;
    return SUCCESS;
}

bool FileMediaSource::setDirection(DirectionEnum direction, bool serverControlled, int offset) {
    if (serverControlled || !isOpen()) return false;
    if (direction == _direction) return true;
    // Signed, so that a step before the beginning shows: position 5 with offset -8 gives -3 and is
    // refused. The offset has no effect when the direction stays the same.
    const long long target = static_cast<long long>(_position) + offset;
    if (target < 0 || !moveTo(target)) return false;
    _direction = direction;
    return true;
}

bool SlicedFileMediaSource::open() {
    if (_filename.empty() || (!isOpen() && !_file.open(_filename, SlicedFile::READ))) {
        return failToOpen("SlicedFileMediaSource", _filename);
    }
    const unsigned long long offset = getBaseOffset();
    // seek() takes a signed offset, and a larger value would turn negative in the cast.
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
    // At most INT_MAX bytes at a time, so a caller with a longer buffer may get less than it asked
    // for.
    const int count = _file.read(buffer, clampToInt(length));
    if (count < 0) return failToRead("SlicedFileMediaSource", _filename);
    acquired = count;
    // Unlike the plain file, a read without bytes reports the end at once.
    return count == 0 ? END_OF_MEDIA : SUCCESS;
}

MediaSource::StatusEnum SlicedFileMediaSource::readBackward(unsigned char* buffer,
                                                            unsigned int length,
                                                            unsigned int& acquired) {
    const int count = clampToInt(std::min<unsigned long long>(length, _file.getOffset()));
    if (count == 0) return END_OF_MEDIA;

    // Goes back, reads and goes back again. From offset 10 with a count of 4, it reads bytes 6 to
    // 9 and ends at offset 6.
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

bool FileMediaDestination::open() {
    // Leaves an open file alone, as opening it again with "w" would empty it.
    if (isOpen()) return true;
    _file.reset(files::open(_filename, _append ? "a" : "w").release());
    if (!isOpen()) return failToOpen("FileMediaDestination", _filename);
    // Without a buffer, a full disk shows in write() itself and not in a later flush. This has to
    // come before the first write.
    std::setvbuf(_file.get(), nullptr, _IONBF, 0);
    return true;
}

bool FileMediaDestination::flush() {
    return isOpen() && std::fflush(_file.get()) == 0;
}

MediaDestination::StatusEnum FileMediaDestination::write(const unsigned char* data,
                                                         unsigned int length, unsigned int& written,
                                                         bool /*reverse*/) {
    written = 0;
    if (auto status = screenWrite(isOpen(), data, length)) return *status;
    written = static_cast<unsigned int>(std::fwrite(data, 1, length, _file.get()));
    // A short write is a success too, so the caller must look at `written` and pass the rest
    // again.
    if (written != 0) return SUCCESS;
    Logger::log("FileMediaDestination", "write", "Failed to write " + _filename + ".");
    return FAILURE;
}

}  // namespace quarnel::strell
