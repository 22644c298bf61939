#pragma once

#include <memory>
#include <vector>

#include "quarnel/display/DeviceManager.h"

namespace quarnel::plugins {

/// The surfaces that a decoder has handed out, and those that came back and can be used again.
class SurfacePool {
public:
    using SharedSurface = std::shared_ptr<display::Surface>;

    /// As many as a decoder may need to keep for reference.
    static constexpr std::size_t kMostHandedOut = 16;

    /// Takes surfaces from the device of `manager`, which is borrowed; none when it is null.
    void setManager(display::DeviceManager* manager);

    bool isReady() const { return _manager && _handedOut.size() < kMostHandedOut; }
    /// One in `YV12`, which is the caller's to drop or hand out. Null on failure.
    SharedSurface make(const Size& size);
    void handOut(SharedSurface surface) { _handedOut.push_back(std::move(surface)); }
    /// Ignores a surface that is not handed out.
    void takeBack(const SharedSurface& surface);
    /// Leaves the surfaces that are handed out to their users.
    void clear();

private:
    display::DeviceManager* _manager = nullptr;
    std::vector<SharedSurface> _handedOut;
    std::vector<SharedSurface> _spare;
};

}  // namespace quarnel::plugins
