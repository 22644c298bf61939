#include "core/src/codecs/mpeg2/systems/files/Timeline.h"

#include <algorithm>
#include <cstdlib>

namespace quarnel::codecs {
namespace {

/// A recording of fewer bytes may be overlooked.
constexpr std::uint64_t kFirstStep = 4096;
constexpr std::uint64_t kParts = 64;
/// Half a second, by which pictures are reordered in streams that lack the times of decoding.
constexpr std::int64_t kReorderingReach = 45000;
/// A minute. A longer gap is one between recordings.
constexpr std::int64_t kLongestPause = 60 * 90000;

bool isJump(std::int64_t ticks) {
    return ticks < -kReorderingReach || ticks > kLongestPause;
}

}  // namespace

std::int64_t distanceBetween(std::uint64_t from, std::uint64_t to) {
    const auto ticks = static_cast<std::int64_t>(to - from);
    constexpr auto kRange = static_cast<std::int64_t>(kClockRange);
    if (std::max(from, to) >= kClockRange || std::abs(ticks) <= kRange / 2) return ticks;
    return ticks < 0 ? ticks + kRange : ticks - kRange;
}

// The steps grow with the distance from the last join, as short recordings come in rows.
void Timeline::extend(const Probe& probe, std::uint64_t fileLength) {
    const bool isSameFile =
        !_marks.empty() && probe(_marks.back().packet.offset) == _marks.back().packet;
    if (!isSameFile) {
        _marks.clear();
        const auto first = probe(0);
        if (!first) return;
        _marks.push_back({*first, distanceBetween(_origin, first->time)});
    }
    const std::uint64_t longestStep = std::max(fileLength / kParts, kFirstStep);
    for (std::uint64_t step = kFirstStep; step >= kFirstStep;) {
        const Packet last = _marks.back().packet;
        const auto next = probe(last.offset + step);
        if (!next) {
            step /= 2;
        } else if (const auto jump = findJump(probe, last, *next)) {
            add(jump->before);
            addJoined(probe, jump->after);
            step = kFirstStep;
        } else {
            add(*next);
            step = std::min(step + step / 2, longestStep);
        }
    }
}

void Timeline::add(const Packet& packet) {
    const Mark& last = _marks.back();
    _marks.push_back({packet, last.ticks + distanceBetween(last.packet.time, packet.time)});
}

void Timeline::addJoined(const Probe& probe, const Packet& first) {
    const auto second = probe(first.offset + 1);
    const std::int64_t period = second ? distanceBetween(first.time, second->time) : 0;
    _marks.push_back({first, _marks.back().ticks + std::max<std::int64_t>(period, 0)});
}

// A jump lies in the half through which the times move further. Where they rise in both alike,
// there is none, or a short one that is not worth reading more.
auto Timeline::findJump(const Probe& probe, Packet before, Packet after) -> std::optional<Jump> {
    const std::int64_t ticks = distanceBetween(before.time, after.time);
    if (!isJump(ticks)) return std::nullopt;
    for (std::uint64_t end = after.offset; end > before.offset + 1;) {
        const std::uint64_t middle = before.offset + (end - before.offset) / 2;
        const auto found = probe(middle);
        if (!found || found->offset >= end) {
            end = middle;
            continue;
        }
        const std::int64_t first = std::abs(distanceBetween(before.time, found->time));
        const std::int64_t second = std::abs(distanceBetween(found->time, after.time));
        const bool isSteady = ticks > 0 && first < 2 * second && second < 2 * first;
        if (isSteady) return std::nullopt;
        if (first > second) {
            after = *found;
            end = middle;
        } else {
            before = *found;
        }
    }
    if (!isJump(distanceBetween(before.time, after.time))) return std::nullopt;
    return Jump{before, after};
}

std::int64_t Timeline::ticksAt(std::uint64_t time, std::uint64_t offset) const {
    const auto isBeyond = [&](const Mark& mark) { return mark.packet.offset > offset; };
    const auto next = std::ranges::find_if(_marks, isBeyond);
    if (next == _marks.begin()) return distanceBetween(_origin, time);
    const Mark& mark = *std::prev(next);
    return mark.ticks + distanceBetween(mark.packet.time, time);
}

std::optional<std::int64_t> Timeline::ticksOf(std::uint64_t time) const {
    for (std::size_t i = 1; i < _marks.size(); ++i) {
        const Mark& mark = _marks[i - 1];
        const std::int64_t ticks = mark.ticks + distanceBetween(mark.packet.time, time);
        if (ticks >= mark.ticks && ticks <= _marks[i].ticks) return ticks;
    }
    return std::nullopt;
}

std::uint64_t Timeline::offsetBefore(std::int64_t ticks) const {
    const auto isBeyond = [&](const Mark& mark) { return mark.ticks > ticks; };
    const auto next = std::ranges::find_if(_marks, isBeyond);
    return next == _marks.begin() ? 0 : std::prev(next)->packet.offset;
}

}  // namespace quarnel::codecs
