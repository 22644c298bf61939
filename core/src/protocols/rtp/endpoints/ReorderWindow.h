#pragma once

#include <chrono>
#include <deque>
#include <optional>

#include "core/src/protocols/rtp/Bytes.h"

namespace quarnel::protocols::rtp {

/// Puts datagrams back into the order of their sequence numbers, which count modulo 65536.
class ReorderWindow {
public:
    using Clock = std::chrono::steady_clock;

    /// Drops a datagram that is late or already held.
    void insert(std::uint16_t number, ByteSpan datagram);
    /// The datagram that is due next, if it has arrived.
    std::optional<Bytes> release();

    std::size_t size() const { return _held.size(); }

    // For a window that holds some.

    /// When the first one held was inserted.
    Clock::time_point getFirstArrival() const { return _held.front().arrival; }
    /// Stops waiting for what is missing before it.
    void skipGap() { _expected = _held.front().number; }

private:
    struct Held {
        std::uint16_t number;
        Bytes datagram;
        Clock::time_point arrival = Clock::now();
    };

    std::uint16_t lead(std::uint16_t number) const { return number - *_expected; }

    std::optional<std::uint16_t> _expected;
    std::deque<Held> _held;  ///< By ascending lead.
};

}  // namespace quarnel::protocols::rtp
