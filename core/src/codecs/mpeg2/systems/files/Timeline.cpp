#include "core/src/codecs/mpeg2/systems/files/Timeline.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace quarnel::codecs {
namespace {

/// So many bytes are read through in less than a second.
constexpr std::uint64_t kReadThrough = 64 << 20;
/// In longer files, a recording of fewer bytes may be overlooked.
constexpr std::uint64_t kFirstStep = 4096;
constexpr std::uint64_t kParts = 256;
/// Half a second, by which pictures are reordered in streams that lack the times of decoding.
constexpr std::int64_t kFurthestBack = kTicksPerSecond / 2;
/// Ten seconds. Unless the video is slow, no picture waits longer between its decoding and showing.
constexpr std::int64_t kLongestDelay = 10 * kTicksPerSecond;
/// An hour, far less than the clock's range.
constexpr std::int64_t kMarkSpacing = 3600 * kTicksPerSecond;

/// Whether what is decoded so many ticks after a picture belongs to another recording. Those
/// decoded up to that picture are shown for `latest` more ticks.
bool isJump(std::int64_t ticks, std::int64_t longestPause, std::int64_t latest = 0) {
    return ticks < -kFurthestBack || ticks - latest > longestPause;
}

}  // namespace

auto Timeline::Watch::follow(const Packet& packet) -> std::optional<Jump> {
    const auto last = std::exchange(_last, packet);
    const auto begin = [&] {
        _latest = packet.shown;
        _settled = packet.isSequenceStart ? std::nullopt : std::optional(packet.shown);
    };
    if (!last) {
        begin();
        return std::nullopt;
    }
    const std::int64_t step = distanceBetween(last->decoded, packet.decoded, _range);
    const std::int64_t latest = distanceBetween(last->decoded, _latest, _range);
    // A damaged time of presentation tells nothing.
    const bool isSound =
        std::abs(distanceBetween(packet.decoded, packet.shown, _range)) <= kLongestDelay;
    // Some encoders repeat the header before every picture.
    const bool isOverlap = isSound && packet.isSequenceStart && !last->isSequenceStart &&
                           packet.offset != last->offset &&
                           distanceBetween(packet.shown, _latest, _range) >= 0;
    // Slow video without times of decoding goes back further than most.
    const bool followsSettled =
        _settled ? distanceBetween(*_settled, packet.shown, _range) > 0 : !packet.isSequenceStart;
    const bool isReordered = packet.decoded == packet.shown && followsSettled &&
                             distanceBetween(packet.shown, _latest, _range) > 0;
    const bool isJoin = isOverlap || (isJump(step, _longestPause, latest) && !isReordered);
    if (isJoin) {
        begin();
    } else if (isSound && distanceBetween(_latest, packet.shown, _range) > 0) {
        _settled = std::exchange(_latest, packet.shown);
    }
    return isJoin ? std::optional(Jump{*last, packet}) : std::nullopt;
}

void Timeline::extend(const Open& open, std::uint64_t fileLength) {
    begin(open);
    if (_marks.empty()) return;
    if (fileLength - std::min(fileLength, end()) > kReadThrough) takeSamples(open, fileLength);
    readOn(open);
}

// What follows moves up when a recording loses its oldest slice.
void Timeline::begin(const Open& open) {
    if (!_marks.empty() && open(end(), FORWARD)() == _marks.back().packet) {
        // Only what has followed since tells a join from a damaged time.
        if (endsInJoin()) _marks.pop_back();
        return;
    }
    const auto first = open(0, FORWARD)();
    const auto ticks = first ? ticksOf(first->decoded) : std::nullopt;
    _marks.clear();
    if (first) _marks.push_back({*first, ticks.value_or(distance(_origin, first->decoded))});
}

bool Timeline::endsInJoin() const {
    if (_marks.size() < 2) return false;
    const Mark& before = _marks[_marks.size() - 2];
    const Mark& last = _marks.back();
    return last.ticks - before.ticks != distance(before.packet.decoded, last.packet.decoded);
}

void Timeline::readOn(const Open& open) {
    Packet last = _marks.back().packet;
    Watch watch(_range, _longestPause);
    watch.follow(last);
    const Reader read = open(last.offset, FORWARD);
    while (const auto next = read()) {
        if (next->offset <= last.offset) continue;
        if (const auto jump = watch.follow(*next)) {
            if (!isStray(open, *jump)) {
                add(last);
                addJoined(open, *jump);
            }
        } else if (distance(_marks.back().packet.decoded, next->decoded) > kMarkSpacing) {
            add(*next);
        }
        last = *next;
    }
    add(last);
}

// The steps grow with the distance from the last join, as short recordings come in rows.
void Timeline::takeSamples(const Open& open, std::uint64_t fileLength) {
    const std::uint64_t longestStep = std::max(fileLength / kParts, kFirstStep);
    for (std::uint64_t step = kFirstStep; step >= kFirstStep;) {
        const Packet last = _marks.back().packet;
        const auto next = open(last.offset + step, FORWARD)();
        if (!next) {
            step /= 2;
        } else if (const auto jump = findJump(open, last, *next)) {
            add(jump->before);
            addJoined(open, *jump);
            step = kFirstStep;
        } else {
            add(*next);
            step = std::min(step + step / 2, longestStep);
        }
    }
}

void Timeline::add(const Packet& packet) {
    const Mark& last = _marks.back();
    if (packet.offset <= last.packet.offset) return;
    _marks.push_back({packet, last.ticks + distance(last.packet.decoded, packet.decoded)});
}

void Timeline::addJoined(const Open& open, const Jump& jump) {
    _marks.push_back({jump.after, _marks.back().ticks + ticksAcross(open, jump)});
}

/// When the pictures from there on are shown, after the decoding of the nearest; in order, and up
/// to the next jump or pause.
std::vector<std::int64_t> Timeline::timesNear(const Open& open, const Packet& nearest,
                                              std::uint64_t from, DirectionEnum direction) const {
    std::vector<std::int64_t> times{distance(nearest.decoded, nearest.shown)};
    const Reader read = open(from, direction);
    Packet last = nearest;
    while (times.size() < kReorderedPackets) {
        const auto next = read();
        if (!next) break;
        const std::int64_t step = distance(last.decoded, next->decoded);
        if (isJump(direction == FORWARD ? step : -step, kLongestPause)) break;
        times.push_back(distance(nearest.decoded, next->shown));
        last = *next;
    }
    std::ranges::sort(times);
    times.erase(std::ranges::unique(times).begin(), times.end());
    return times;
}

/// From the decoding of one neighbour to that of the other, by which the pictures go on without a
/// gap.
std::int64_t Timeline::ticksAcross(const Open& open, const Jump& jump) const {
    const auto before = timesNear(open, jump.before, jump.after.offset, REVERSE);
    const auto after = timesNear(open, jump.after, jump.after.offset, FORWARD);
    const std::vector<std::int64_t>& longer = before.size() > 1 ? before : after;
    if (longer.size() > 1) {
        return before.back() + longer.back() - longer[longer.size() - 2] - after.front();
    }
    // Of two lone pictures, only the times tell.
    const auto second = open(jump.after.offset + 1, FORWARD)();
    const std::int64_t period = second ? distance(jump.after.decoded, second->decoded)
                                       : distance(jump.before.decoded, jump.after.decoded);
    return before.back() + std::max<std::int64_t>(period, 0) - after.front();
}

/// Whether only one packet makes the jump, while those on either side of it go on.
bool Timeline::isStray(const Open& open, const Jump& jump) const {
    if (!isJump(distance(jump.before.decoded, jump.after.decoded), _longestPause)) return false;
    const auto goesOn = [&](const Packet& from, const std::optional<Packet>& to) {
        const std::int64_t step = to ? distance(from.decoded, to->decoded) : 0;
        return step > 0 && !isJump(step, _longestPause);
    };
    // A reader that begins within the packet may miss the next at the end of the file.
    const Reader read = open(jump.after.offset, FORWARD);
    read();
    if (goesOn(jump.before, read())) return true;
    const auto earlier = open(jump.before.offset, REVERSE)();
    if (!earlier || !goesOn(*earlier, jump.after)) return false;
    // When the file ended with that packet, it was taken for a recording. Then the way back from it
    // is a join, too.
    const std::uint64_t time = jump.before.decoded;
    return ticksAt(time, earlier->offset) == ticksAt(time, jump.before.offset);
}

// A jump lies in the half through which the times move further. Where they rise in both alike,
// there is none, or a short one that is not worth reading more.
auto Timeline::findJump(const Open& open, Packet before, Packet after) const
    -> std::optional<Jump> {
    const std::int64_t ticks = distance(before.decoded, after.decoded);
    if (!isJump(ticks, _longestPause)) return std::nullopt;
    for (std::uint64_t end = after.offset; end > before.offset + 1;) {
        const std::uint64_t middle = before.offset + (end - before.offset) / 2;
        const auto found = open(middle, FORWARD)();
        if (!found || found->offset >= end) {
            end = middle;
            continue;
        }
        const std::int64_t first = std::abs(distance(before.decoded, found->decoded));
        const std::int64_t second = std::abs(distance(found->decoded, after.decoded));
        const bool isSteady = ticks > 0 && first < 2 * second && second < 2 * first;
        if (isSteady) return std::nullopt;
        if (first > second) {
            after = *found;
            end = middle;
        } else {
            before = *found;
        }
    }
    const std::int64_t step = distance(before.decoded, after.decoded);
    const std::int64_t latest = timesNear(open, before, after.offset, REVERSE).back();
    return isJump(step, _longestPause, latest) ? std::optional(Jump{before, after}) : std::nullopt;
}

void Timeline::noteJoin(const Open& open, const Jump& jump) {
    const auto& [before, after] = jump;
    const auto later = std::ranges::find_if(
        _marks, [&](const Mark& mark) { return mark.packet.offset >= after.offset; });
    if (later == _marks.begin()) return;
    const Mark& last = *std::prev(later);
    if (later != _marks.end() && later->packet == after && last.packet == before) return;
    if (isStray(open, jump)) return;

    const std::int64_t ticks = last.ticks + distance(last.packet.decoded, before.decoded);
    const std::int64_t joined = ticks + ticksAcross(open, jump);
    const std::int64_t shift = joined - last.ticks - distance(last.packet.decoded, after.decoded);
    for (auto mark = later; mark != _marks.end(); ++mark) mark->ticks += shift;
    _marks.insert(later, {Mark{before, ticks}, Mark{after, joined}});
}

std::int64_t Timeline::ticksAt(std::uint64_t time, std::uint64_t offset) const {
    const auto next = std::ranges::upper_bound(_marks, offset, {},
                                               [](const Mark& mark) { return mark.packet.offset; });
    if (next == _marks.begin()) return distance(_origin, time);
    const Mark& mark = *std::prev(next);
    return mark.ticks + distance(mark.packet.decoded, time);
}

std::int64_t Timeline::lastTicks(const Reader& read) const {
    std::int64_t last = 0;
    for (int i = 0; i < kReorderedPackets; ++i) {
        const auto packet = read();
        if (!packet) break;
        last = std::max(last, ticksAt(packet->shown, packet->offset));
    }
    return last;
}

std::int64_t Timeline::shiftAt(std::uint64_t time, std::uint64_t offset) const {
    return ticksAt(time, offset) - static_cast<std::int64_t>(time - _origin);
}

std::optional<std::int64_t> Timeline::ticksOf(std::uint64_t time) const {
    for (std::size_t i = 1; i < _marks.size(); ++i) {
        const Mark& mark = _marks[i - 1];
        const std::int64_t ticks = mark.ticks + distance(mark.packet.decoded, time);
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
