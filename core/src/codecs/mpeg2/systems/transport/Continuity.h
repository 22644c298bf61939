#pragma once

#include <optional>
#include <utility>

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
        const ByteSpan payload = packet.payload();
        const auto last = std::exchange(_counter, packet.counter());
        const bool stands = last == _counter;
        const bool isRepeated = stands && std::ranges::equal(payload, _payload);
        _payload.assign(payload.begin(), payload.end());
        if (isRepeated) return Step::Repeated;
        // Some multiplexers never count, or only once for each unit. Their counter stands from the
        // start, or twice in a row.
        _mayStand |= stands && !_hasMoved;
        _hasMoved = last && !stands;
        const bool isNext = !last || (stands ? _mayStand : _counter == ((*last + 1) & 0x0F));
        return isNext ? Step::Next : Step::AfterLoss;
    }

private:
    std::optional<std::uint8_t> _counter;
    bool _hasMoved = false;  ///< With the latest packet.
    bool _mayStand = false;
    Bytes _payload;
};

}  // namespace quarnel::codecs::mpeg2
