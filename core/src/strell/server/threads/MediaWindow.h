#pragma once

#include <cstring>
#include <memory>
#include <span>

#include "quarnel/strell/protocol/MediaSource.h"

namespace quarnel::strell {

/// Holds the bytes that a source has given and its consumer has not yet taken. They are always in
/// media order: in reverse, new bytes arrive before them and are taken off their end.
class MediaWindow {
public:
    explicit MediaWindow(unsigned int capacity = 0)
        : _bytes(std::make_unique_for_overwrite<unsigned char[]>(capacity)), _capacity(capacity) {}

    std::span<const unsigned char> held() const { return {&_bytes[_begin], size()}; }
    unsigned int size() const { return _end - _begin; }
    bool isFull() const { return size() == _capacity; }
    bool isReverse() const { return _reverse; }

    void reset(MediaSource::DirectionEnum direction) {
        _reverse = direction == MediaSource::REVERSE;
        clear();
    }
    void clear() { _begin = _end = 0; }

    /// Reads into all of the free space, if there is any. `fresh` receives the new bytes.
    MediaSource::StatusEnum fill(MediaSource& source, std::span<const unsigned char>& fresh) {
        fresh = {};
        if (isFull()) return MediaSource::SUCCESS;
        moveHeldTo(_reverse ? _capacity - size() : 0);

        const unsigned int space = _capacity - size();
        unsigned int count = 0;
        const auto status = source.acquire(&_bytes[_reverse ? 0 : _end], space, count, false);
        if (status != MediaSource::SUCCESS) return status;
        if (count > space) return MediaSource::FAILURE;

        if (_reverse) {
            _begin -= count;
        } else {
            _end += count;
        }
        fresh = _reverse ? held().first(count) : held().last(count);
        return status;
    }

    /// `count` must not exceed the size.
    void consume(unsigned int count) {
        if (_reverse) {
            _end -= count;
        } else {
            _begin += count;
        }
    }

private:
    void moveHeldTo(unsigned int begin) {
        std::memmove(&_bytes[begin], &_bytes[_begin], size());
        _end = begin + size();
        _begin = begin;
    }

    std::unique_ptr<unsigned char[]> _bytes;
    unsigned int _capacity;
    unsigned int _begin = 0;
    unsigned int _end = 0;
    bool _reverse = false;
};

}  // namespace quarnel::strell
