/*
 * Keeps a window of bytes in one allocation with spare room around it; append and prepend fill
 * that room and turn to makeRoom only when it is too short.
 */
#include "core/src/codecs/stream/ByteWindow.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace quarnel::codecs {

bool ByteWindow::append(ByteSpan chunk) {
    const std::size_t room = _capacity - _begin - _size;
    if (room < chunk.size() && !makeRoom(chunk.size(), End::Back)) return false;
    std::ranges::copy(chunk, _storage.get() + _begin + _size);
    _size += chunk.size();
    return true;
}

bool ByteWindow::prepend(ByteSpan chunk) {
    if (_begin < chunk.size() && !makeRoom(chunk.size(), End::Front)) return false;
    _begin -= chunk.size();
    _size += chunk.size();
    std::ranges::copy(chunk, _storage.get() + _begin);
    return true;
}

// Leaving as much spare room as there are bytes to move pays for the next move.
bool ByteWindow::makeRoom(std::size_t count, End end) {
    // With 100 bytes held and 20 to come, 220 are wanted, so 100 stay free after the append. Once
    // the storage is swapped this span points into the old one, which `previous` keeps alive until
    // the bytes are moved.
    const ByteSpan held = bytes();
    std::unique_ptr<std::uint8_t[]> previous;
    if (const std::size_t wanted = 2 * _size + count; _capacity < wanted) {
        previous.reset(new (std::nothrow) std::uint8_t[wanted]);
        if (!previous) return false;
        _storage.swap(previous);
        _capacity = wanted;
    }
    _begin = end == End::Back ? 0 : _capacity - _size;
    if (!held.empty()) std::memmove(_storage.get() + _begin, held.data(), held.size());
    return true;
}

}  // namespace quarnel::codecs
