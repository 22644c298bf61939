#pragma once

#include <cstddef>

namespace quarnel::vision {

/// While it lives, `new` refuses its thread any block of `bytes` or more.
class ScarceMemory {
public:
    explicit ScarceMemory(std::size_t bytes);
    ScarceMemory(const ScarceMemory&) = delete;
    ScarceMemory& operator=(const ScarceMemory&) = delete;
    ~ScarceMemory();
};

}  // namespace quarnel::vision
