#pragma once

#include <atomic>
#include <string>

#include "quarnel/Export.h"

namespace quarnel {

/// Cryptographically strong random bytes from the kernel. Safe to share between threads.
class QUARNEL_API RandomDevice {
public:
    /// Binds to a provider. There is one, the default, which an empty name also selects; any other
    /// name fails and leaves the device not initialised.
    bool initialize(const std::string& deviceName);
    bool isInitialized() const;
    void reset();
    /// Empty when not initialised.
    std::string getDeviceName() const;

    /// All forms fail, leaving the output alone, when the device is not initialised.
    bool generate(unsigned char* buffer, unsigned int length);
    bool generate(unsigned char& value);
    bool generate(unsigned short& value);
    bool generate(unsigned int& value);
    bool generate(unsigned long long& value);

private:
    std::atomic<bool> _initialized = false;
};

}  // namespace quarnel
