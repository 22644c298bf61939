#include <algorithm>
#include <new>

#include "libs/checks/Guarded.h"
#include "quarnel/base/Buffer.h"

namespace quarnel {

namespace {

/// Dropped blocks beyond this go back to the allocator, so that one burst is not held for ever.
constexpr std::size_t kSpareBytes = 16 * 1024 * 1024;

}  // namespace

bool Buffer::Blocks::append() {
    return checks::guarded([&] {
        if (_size == _ring.size()) growRing();
        Block& block = _ring[slot(_size)];
        if (_spare.empty()) {
            block.reset(new (std::nothrow) unsigned char[_blockLength]);
            if (!block) return false;
        } else {
            block = std::move(_spare.back());
            _spare.pop_back();
        }
        ++_size;
        return true;
    });
}

void Buffer::Blocks::dropFirst(unsigned int count) {
    for (unsigned int i = 0; i < count; ++i) retire(std::move(_ring[slot(i)]));
    _first += count;
    _size -= count;
}

void Buffer::Blocks::dropLast() {
    retire(std::move(_ring[slot(--_size)]));
}

void Buffer::Blocks::growRing() {
    std::vector<Block> ring(std::max<std::size_t>(1, 2 * _ring.size()));
    _spare.reserve(ring.size() - 1);  // One block always stays in use; `retire` never allocates.
    for (unsigned int i = 0; i < _size; ++i) ring[i] = std::move(_ring[slot(i)]);
    _ring = std::move(ring);
    _first = 0;
}

void Buffer::Blocks::retire(Block block) {
    if (_spare.size() * _blockLength < kSpareBytes && _spare.size() < _spare.capacity()) {
        _spare.push_back(std::move(block));
    }
}

}  // namespace quarnel
