/*
 * Recycles the surfaces that a decoder fills, moving them between a list of those in use and a
 * list of spare ones.
 */
#include "plugins/h264decoder/SurfacePool.h"

#include <algorithm>

namespace quarnel::plugins {

void SurfacePool::setManager(display::DeviceManager* manager) {
    clear();
    _manager = manager;
}

SurfacePool::SharedSurface SurfacePool::make(const Size& size) {
    // Spare surfaces of another size are dropped on the way to one that fits.
    while (!_spare.empty()) {
        SharedSurface surface = std::move(_spare.back());
        _spare.pop_back();
        if (surface->getSize() == size) return surface;
    }
    // Needs a manager, which `isReady` tests for.
    const std::lock_guard lock(*_manager);
    const auto device = _manager->getDevice();
    return device ? device->createSurface(size, display::SurfaceFormatEnum::YV12) : nullptr;
}

void SurfacePool::takeBack(const SharedSurface& surface) {
    const auto found = std::ranges::find(_handedOut, surface);
    if (found == _handedOut.end()) return;
    _spare.push_back(std::move(*found));
    _handedOut.erase(found);
}

void SurfacePool::clear() {
    _handedOut.clear();
    _spare.clear();
}

}  // namespace quarnel::plugins
