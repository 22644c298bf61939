#pragma once

#include <array>
#include <memory>

#include "core/src/codecs/mpeg2/systems/transport/TransportPacket.h"

namespace quarnel::codecs::mpeg2 {

/// A value for each PID. Its memory grows with the PIDs that are asked for, of which a stream has
/// few, while a server has many demultiplexers.
template <class T>
class PIDTable {
public:
    T& operator[](std::uint16_t pid) {
        std::unique_ptr<Page>& page = _pages[pid / kPageSize];
        if (!page) page = std::make_unique<Page>();
        return (*page)[pid % kPageSize];
    }

private:
    static constexpr std::size_t kPageSize = 64;
    using Page = std::array<T, kPageSize>;

    std::array<std::unique_ptr<Page>, kPIDCount / kPageSize> _pages;
};

}  // namespace quarnel::codecs::mpeg2
