#pragma once

#include <cstddef>
#include <memory>
#include <span>

#include "quarnel/strell/protocol/MediaSource.h"

namespace quarnel::strell {

/// The bytes between a source and its consumer, always in media order. Forwards they are added
/// at the back and taken from the front; in reverse it is the other way round.
class AcquisitionBuffer {
public:
    /// Empties the buffer, for reads of `readLength` bytes. False when memory is short.
    bool resize(unsigned int readLength);
    /// Empties the buffer. With `wholeBlocks` each read gets its full length beside the bytes that
    /// are held, as a source needs that cannot split its datagrams or blocks.
    void restart(MediaSource::DirectionEnum direction, bool wholeBlocks);
    void clear() { _begin = _end = 0; }
    bool isReverse() const { return !_isForward; }

    /// Where the next read goes; empty while a read's length is held.
    std::span<unsigned char> makeRoom();
    void add(std::size_t count);
    /// Reads from a local source into that room, if there is any. `fresh` receives the new bytes.
    MediaSource::StatusEnum fill(MediaSource& source, std::span<const unsigned char>& fresh);

    std::span<const unsigned char> getHeld() const {
        return {_bytes.get() + _begin, _end - _begin};
    }
    unsigned int size() const { return static_cast<unsigned int>(_end - _begin); }
    bool isFull() const { return _end - _begin >= _readLength; }
    /// `count` must not exceed the size.
    void take(std::size_t count);

private:
    std::size_t getCapacity() const { return 2 * _readLength; }

    std::unique_ptr<unsigned char[]> _bytes;
    std::size_t _readLength = 0;
    std::size_t _begin = 0;
    std::size_t _end = 0;
    bool _isForward = true;
    bool _wholeBlocks = false;
};

}  // namespace quarnel::strell
