#pragma once

#include <algorithm>
#include <array>
#include <cstring>

#include "core/src/codecs/mpeg2/systems/transport/TransportPacket.h"

namespace quarnel::codecs::mpeg2 {

/// Tells by their counters how the packets of one PID follow each other (ISO/IEC 13818-1 clause
/// 2.4.3.3).
class Continuity {
public:
    enum class Step {
        Next,
        Repeated,   ///< Sent twice, as a multiplexer may do with any packet.
        AfterLoss,  ///< Others are missing before it.
    };

    Step follow(TransportPacket packet) {
        if (!packet.hasPayload()) return Step::Next;  // It does not count.
        const TransportPacket last(_last);
        const bool isFirst = !last.hasPayload();
        const bool stands = !isFirst && packet.counter() == last.counter();
        if (stands && std::ranges::equal(packet.payload(), last.payload())) return Step::Repeated;
        const bool isNext = isFirst || packet.counter() == ((last.counter() + 1) & 0x0F);
        std::memcpy(_last.data(), packet.bytes().data(), _last.size());
        // Some multiplexers never count, or only once for each unit. Their counter stands from the
        // start, or twice in a row.
        _mayStand |= stands && !_hasMoved;
        _hasMoved = !isFirst && !stands;
        return isNext || (stands && _mayStand) ? Step::Next : Step::AfterLoss;
    }

private:
    std::array<std::uint8_t, TransportPacket::kSize> _last{};  ///< With a payload.
    bool _hasMoved = false;                                    ///< With the latest packet.
    bool _mayStand = false;
};

}  // namespace quarnel::codecs::mpeg2
