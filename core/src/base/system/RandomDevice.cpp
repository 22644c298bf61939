#include "quarnel/base/RandomDevice.h"

#include <sys/random.h>

#include <cerrno>

namespace quarnel {
namespace {

// Applications select the default provider by this name. Here the kernel's generator answers to it.
constexpr const char* kDefaultProvider = "Microsoft Base Cryptographic Provider v1.0";

template <class Integer>
bool generateInteger(RandomDevice& device, Integer& value) {
    return device.generate(reinterpret_cast<unsigned char*>(&value), sizeof value);
}

}  // namespace

bool RandomDevice::initialize(const std::string& deviceName) {
    return _initialized = deviceName.empty() || deviceName == kDefaultProvider;
}

bool RandomDevice::isInitialized() const {
    return _initialized;
}

void RandomDevice::reset() {
    _initialized = false;
}

std::string RandomDevice::getDeviceName() const {
    return _initialized ? kDefaultProvider : "";
}

bool RandomDevice::generate(unsigned char* buffer, unsigned int length) {
    if (!_initialized) return false;
    for (unsigned int filled = 0; filled < length;) {
        const ssize_t count = ::getrandom(buffer + filled, length - filled, 0);
        if (count < 0 && errno != EINTR) return false;
        if (count > 0) filled += count;
    }
    return true;
}

bool RandomDevice::generate(unsigned char& value) {
    return generateInteger(*this, value);
}

bool RandomDevice::generate(unsigned short& value) {
    return generateInteger(*this, value);
}

bool RandomDevice::generate(unsigned int& value) {
    return generateInteger(*this, value);
}

bool RandomDevice::generate(unsigned long long& value) {
    return generateInteger(*this, value);
}

}  // namespace quarnel
