#include "core/src/protocols/rtsp/Pacer.h"

#include <algorithm>

namespace quarnel::protocols::rtsp {
namespace {

constexpr std::chrono::minutes kLongestStepAcrossWrap{1};

/// Reordered pictures cross the wrap at 2^32 in both directions. A long step is a discontinuity,
/// and is taken as it stands.
Pacer::Ticks step(std::uint32_t from, std::uint32_t to) {
    const Pacer::Ticks nearest(static_cast<std::int32_t>(to - from));
    if (std::chrono::abs(nearest) <= kLongestStepAcrossWrap) return nearest;
    return Pacer::Ticks(to) - Pacer::Ticks(from);
}

}  // namespace

Pacer::Ticks Pacer::advance(std::uint32_t timestamp) {
    if (_hasStarted) _position = std::max(_position + step(_last, timestamp), Ticks::zero());
    _hasStarted |= timestamp != 0;
    _last = timestamp;
    return _position;
}

}  // namespace quarnel::protocols::rtsp
