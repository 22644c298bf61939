/*
 * Passes coded pictures on in the order they were pushed, under one mutex. Whole pictures and raw
 * bytes can be taken in turn, because _taken records how far takeBytes has got into the front
 * picture.
 */
#include "plugins/libav/encoding/OutputQueue.h"

#include <algorithm>

namespace quarnel::plugins {

void OutputQueue::push(EncodedPicture picture) {
    const std::scoped_lock lock(_mutex);
    _pictures.push_back(std::move(picture));
}

bool OutputQueue::takePicture(Buffer& out, std::optional<std::uint64_t>& timestamp) {
    const std::scoped_lock lock(_mutex);
    // A failed write leaves the picture queued for a later call.
    if (_pictures.empty() || !writeBytes(out, restOfOldest())) return false;
    timestamp = _pictures.front().timestamp;
    dropOldest();
    return true;
}

std::size_t OutputQueue::takeBytes(std::span<std::uint8_t> room) {
    const std::scoped_lock lock(_mutex);
    std::size_t filled = 0;
    while (filled < room.size() && !_pictures.empty()) {
        const ByteSpan rest = restOfOldest();
        const std::size_t count = std::min(rest.size(), room.size() - filled);
        std::copy_n(rest.begin(), count, room.begin() + filled);
        filled += count;
        _taken += count;
        // An empty picture is dropped here too, so it cannot stall the loop.
        if (count == rest.size()) dropOldest();
    }
    return filled;
}

void OutputQueue::clear() {
    const std::scoped_lock lock(_mutex);
    _pictures.clear();
    _taken = 0;
}

// The caller must hold the mutex and know that the queue is not empty.
void OutputQueue::dropOldest() {
    _pictures.pop_front();
    _taken = 0;
}

}  // namespace quarnel::plugins
