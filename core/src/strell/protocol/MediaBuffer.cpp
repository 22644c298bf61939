#include "quarnel/strell/protocol/MediaBuffer.h"

#include <algorithm>
#include <array>
#include <climits>

#include "core/src/strell/protocol/Log.h"
#include "core/src/strell/protocol/SliceRow.h"
#include "quarnel/base/FileUtilities.h"

namespace quarnel::strell {

namespace {

constexpr ClassLog kLog{"MediaBuffer"};

}  // namespace

struct MediaBuffer::ReaderStruct {
    unsigned long long position = 0;  ///< Absolute.
    unsigned long long adjustment = 0;
    SliceRow::OpenSlice slice;
};

MediaBuffer::MediaBuffer() = default;

MediaBuffer::~MediaBuffer() {
    stop();
}

bool MediaBuffer::start(const std::string& directory, const std::string& baseName,
                        const std::string& extension, unsigned int slicePeriod,
                        unsigned int maximumSlices, MediaSource* source) {
    if (!prepare(source)) return false;
    FileUtilities::createDirectory(directory);
    auto slices = std::make_unique<SliceRow>(
        SliceRow::Ring{.directory = directory,
                       .baseName = baseName.empty() ? "slice" : baseName,
                       .extension = extension.substr(extension.starts_with('.') ? 1 : 0),
                       .period = std::chrono::seconds(slicePeriod),
                       .maximumSlices = slicePeriod == 0 ? 0 : maximumSlices});
    const std::string firstSlice = slices->nextRingName();
    return begin(std::move(slices), firstSlice);
}

bool MediaBuffer::start(const std::string& masterFilename, const std::string& firstSlice,
                        MediaSource* source) {
    if (masterFilename.empty()) return kLog.fail("start", "Invalid master filename ().");
    if (!prepare(source)) return false;
    if (!std::ofstream(masterFilename)) {
        return kLog.fail("start", "Failed to create master file (" + masterFilename + ").");
    }
    return begin(std::make_unique<SliceRow>(masterFilename), firstSlice);
}

bool MediaBuffer::prepare(MediaSource* source) {
    if (!source) return kLog.fail("start", "Media source is NULL.");
    if (isActive()) return kLog.fail("start", "Currently running.");
    stop();
    _source = source;
    return source->open() || kLog.fail("start", "Failed to open media source.");
}

bool MediaBuffer::begin(std::unique_ptr<SliceRow> slices, const std::string& firstSlice) {
    if (!slices->addSlice(firstSlice)) {
        if (_deleteFilesOnStop) slices->removeFiles();
        return kLog.fail("start", "Failed to create first slice (" + firstSlice + ").");
    }
    {
        const std::lock_guard lock(_mutex);
        _slices = std::move(slices);
        _state = State::Recording;
    }
    _stopping = false;
    if (Thread::start()) return true;
    stop();
    return kLog.fail("start", "Failed to start thread.");
}

void MediaBuffer::stop() {
    _stopping = true;
    waitUntilInactive();
    const std::lock_guard lock(_mutex);
    _readers.clear();
    if (_slices && _deleteFilesOnStop) _slices->removeFiles();
    _slices.reset();
    _source = nullptr;
    _state = State::Idle;
}

bool MediaBuffer::newSlice(const std::string& name) {
    const std::lock_guard lock(_mutex);
    if (!_slices || _slices->isRing()) return false;
    return _slices->addSlice(name) ||
           kLog.fail("newSlice", "Failed to create new slice (" + name + ").");
}

void MediaBuffer::run() {
    const State outcome = record();
    const std::lock_guard lock(_mutex);
    _state = outcome;
    ++_wakeUps;
    _changed.notify_all();
}

MediaBuffer::State MediaBuffer::record() {
    const auto exit = [](State state, const std::string& cause) {
        kLog.fail("run", cause + "  Exiting acquisition thread.");
        return state;
    };
    std::array<unsigned char, BUFFER_LENGTH> block;
    while (!_stopping) {
        unsigned int count = 0;
        const auto status = _source->acquire(block.data(), BUFFER_LENGTH, count, false);
        if (status == MediaSource::END_OF_MEDIA) return exit(State::Ended, "End of media.");
        if (status == MediaSource::NOT_OPEN) {
            return exit(State::Ended, "The MediaSource is not open.");
        }
        if (status != MediaSource::SUCCESS || count > BUFFER_LENGTH) {
            return exit(State::Failed, "The MediaSource failed.");
        }
        const std::lock_guard lock(_mutex);
        if (count > 0 && !store(block.data(), count)) return State::Failed;
        ++_wakeUps;
        _changed.notify_all();
    }
    return State::Ended;
}

bool MediaBuffer::store(const unsigned char* data, unsigned int length) {
    if (!_slices->append(data, length)) {
        return kLog.fail("run", "Failed to write slice.  Exiting acquisition thread.");
    }
    if (!_slices->isNextSliceDue()) return true;
    if (const std::string name = _slices->nextRingName(); !_slices->addSlice(name)) {
        return kLog.fail("run", "Failed to create new slice (" + name + ").");
    }
    return !_slices->isOverfull() || dropOldestSlice() ||
           kLog.fail("run", "Failed to remove slice.  Exiting acquisition thread.");
}

bool MediaBuffer::dropOldestSlice() {
    if (!_slices->removeOldest()) return false;
    // The slice that is now the oldest goes next, so a stranded reader skips that one too.
    const SliceRow::Slice& oldest = (*_slices)[0];
    for (const auto& [number, reader] : _readers) {
        if (reader->position >= oldest.begin) continue;
        reader->adjustment += oldest.end - reader->position;
        reader->position = oldest.end;
        reader->slice.file.close();
    }
    return true;
}

unsigned long long MediaBuffer::getStartOffset() const {
    const std::lock_guard lock(_mutex);
    return _slices ? _slices->validBegin() : 0;
}

unsigned long long MediaBuffer::getEndOffset() const {
    const std::lock_guard lock(_mutex);
    return _slices ? _slices->end() : 0;
}

unsigned long long MediaBuffer::getLength() const {
    const std::lock_guard lock(_mutex);
    return _slices ? _slices->end() - _slices->validBegin() : 0;
}

MediaBuffer::ReaderStruct* MediaBuffer::findReader(unsigned int readerNumber) const {
    const auto found = _readers.find(readerNumber);
    return found == _readers.end() ? nullptr : found->second.get();
}

bool MediaBuffer::open(unsigned int& readerNumber) {
    const std::lock_guard lock(_mutex);
    if (!_slices) return false;
    auto reader = std::make_unique<ReaderStruct>();
    const SliceRow::Slice& oldest = (*_slices)[0];
    reader->slice = {std::ifstream(oldest.path, std::ios::binary), oldest.number};
    if (!reader->slice.file) return kLog.fail("open", "Failed to open first slice.");
    reader->position = _slices->validBegin();
    readerNumber = _nextReaderNumber++;
    _readers[readerNumber] = std::move(reader);
    return true;
}

bool MediaBuffer::isOpen(unsigned int readerNumber) const {
    const std::lock_guard lock(_mutex);
    return _readers.contains(readerNumber);
}

void MediaBuffer::close(unsigned int readerNumber) {
    const std::lock_guard lock(_mutex);
    _readers.erase(readerNumber);
    _changed.notify_all();
}

int MediaBuffer::read(unsigned char* data, int length, unsigned int readerNumber) {
    std::unique_lock lock(_mutex);
    ReaderStruct* reader = findReader(readerNumber);
    if (!reader || !data || length == INT_MIN) return -1;

    if (length > 0 && reader->position == _slices->end()) {
        if (_state != State::Recording) return _state == State::Failed ? -1 : 0;
        _changed.wait(lock, [&, seen = _wakeUps] {
            return _wakeUps != seen || !_readers.contains(readerNumber);
        });
        return 0;
    }

    const bool backwards = length < 0;
    const unsigned long long position = reader->position;
    const unsigned long long available = backwards
                                             ? position - std::min(position, _slices->validBegin())
                                             : _slices->end() - position;
    const auto count = std::min<unsigned long long>(available, std::abs(length));
    const unsigned long long first = backwards ? position - count : position;
    if (!_slices->read(reader->slice, first, data, count)) return -1;
    reader->position = backwards ? first : first + count;
    return static_cast<int>(count);
}

bool MediaBuffer::seek(unsigned long long offset, unsigned int readerNumber) {
    const std::lock_guard lock(_mutex);
    ReaderStruct* reader = findReader(readerNumber);
    if (!reader || offset < _slices->validBegin() || offset > _slices->end()) return false;
    reader->position = offset;
    return true;
}

bool MediaBuffer::seek(long long offset, SeekEnum from, unsigned int readerNumber) {
    const std::lock_guard lock(_mutex);
    ReaderStruct* reader = findReader(readerNumber);
    if (!reader) return false;
    const unsigned long long origin = from == BEGIN ? _slices->validBegin()
                                      : from == END ? _slices->end()
                                                    : reader->position;
    // A step to before offset 0 wraps, and so lands beyond the end.
    const unsigned long long target = origin + static_cast<unsigned long long>(offset);
    if (target > _slices->end() || (offset < 0 && target < _slices->validBegin())) return false;
    reader->position = target;
    return true;
}

long long MediaBuffer::getOffset(unsigned int readerNumber, bool absolute) const {
    const std::lock_guard lock(_mutex);
    const ReaderStruct* reader = findReader(readerNumber);
    if (!reader) return 0;
    return static_cast<long long>(reader->position - (absolute ? 0 : _slices->validBegin()));
}

unsigned long long MediaBuffer::getOffsetAdjustment(unsigned int readerNumber) const {
    const std::lock_guard lock(_mutex);
    const ReaderStruct* reader = findReader(readerNumber);
    return reader ? reader->adjustment : 0;
}

}  // namespace quarnel::strell
