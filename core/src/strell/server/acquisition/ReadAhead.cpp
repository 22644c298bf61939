#include "core/src/strell/server/acquisition/ReadAhead.h"

#include <algorithm>

namespace quarnel::strell {

namespace {

/// Some 50 seconds at 20 Mbit/s.
constexpr std::size_t kMostMemory = 128 << 20;
constexpr std::size_t kDatagramOverhead = 64;
constexpr unsigned int kLongestDatagram = 65536;
constexpr std::chrono::milliseconds kPatience{50};

}  // namespace

ReadAhead::ReadAhead(MediaSource& source, unsigned int readLength)
    : MediaSource(0, true, false),
      _source(source),
      _block(std::min(readLength, kLongestDatagram)) {}

bool ReadAhead::open() {
    close();
    _stopping = false;
    _verdict = SUCCESS;
    return start();
}

void ReadAhead::close() {
    _stopping = true;
    waitUntilInactive();
}

bool ReadAhead::isEmpty() {
    const std::lock_guard lock(_mutex);
    return _datagrams.empty();
}

void ReadAhead::run() {
    const auto length = static_cast<unsigned int>(_block.size());
    while (!_stopping) {
        unsigned int count = 0;
        const StatusEnum status = _source.acquire(_block.data(), length, count, false);
        std::unique_lock lock(_mutex);
        _verdict = count > length ? FAILURE : status;
        if (_verdict != SUCCESS) return;
        if (count == 0) continue;

        _datagrams.emplace_back(_block.begin(), _block.begin() + count);
        _memory += count + kDatagramOverhead;
        _changed.notify_all();
        while (_memory >= kMostMemory && !_stopping) _changed.wait_for(lock, kPatience);
    }
}

MediaSource::StatusEnum ReadAhead::acquire(unsigned char* buffer, unsigned int length,
                                           unsigned int& acquired, bool) {
    acquired = 0;
    std::unique_lock lock(_mutex);
    if (!_changed.wait_for(lock, kPatience, [this] { return !_datagrams.empty(); })) {
        return _verdict;
    }
    if (_datagrams.front().size() > length) return FAILURE;

    acquired = static_cast<unsigned int>(_datagrams.front().size());
    std::ranges::copy(_datagrams.front(), buffer);
    _datagrams.pop_front();
    _memory -= acquired + kDatagramOverhead;
    return SUCCESS;
}

}  // namespace quarnel::strell
