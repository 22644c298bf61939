#pragma once

#include <memory>
#include <mutex>
#include <utility>

#include "quarnel/display/Device.h"

namespace quarnel::display {

/// Shares one device among displays and decoders, whichever library they come from. Hold it locked,
/// for instance by a `std::lock_guard`, while using the device; it is not recursive.
class DeviceManager {
public:
    DeviceManager() = default;
    DeviceManager(const DeviceManager&) = delete;
    DeviceManager& operator=(const DeviceManager&) = delete;

    void lock() { _use.lock(); }
    void unlock() { _use.unlock(); }

    /// The device of the moment; null when there is none. A user who remembers another one must
    /// make its surfaces and decoders again. Needs no lock.
    std::shared_ptr<Device> getDevice() const {
        const std::lock_guard lock(_exchange);
        return _device;
    }

    /// Replaces a device that is lost or outdated. Waits for those who use it.
    void resetDevice(std::shared_ptr<Device> device) {
        const std::lock_guard use(_use);
        const std::lock_guard exchange(_exchange);
        _device.swap(device);
    }

private:
    std::mutex _use;
    mutable std::mutex _exchange;
    std::shared_ptr<Device> _device;
};

}  // namespace quarnel::display
