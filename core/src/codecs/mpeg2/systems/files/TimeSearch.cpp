/*
 * Looks for the packet shown nearest to a target time while probing only a few offsets. The search
 * gallops from a start in doubling steps towards the target, then bisects the last step, and falls
 * back on sampling the whole file. The walks return nothing: each probe updates the nearest packet
 * and uses up a budget, both of which carry over from one call to the next.
 */
#include "core/src/codecs/mpeg2/systems/files/TimeSearch.h"

#include <algorithm>

#include "core/src/codecs/stream/MediaTimes.h"

namespace quarnel::codecs {
namespace {

constexpr std::uint64_t kFirstStep = 1 << 20;
/// The packets of so few bytes are soon read one by one.
constexpr std::uint64_t kPrecision = 4096;
constexpr std::uint64_t kNear = 2 * kReorderingReach;
constexpr std::uint64_t kParts = 256;

}  // namespace

std::optional<TimeSearch::Packet> TimeSearch::find(std::uint64_t start) {
    std::optional<Packet> here = probe(start);
    // Past the last packet there is nothing to read, so it backs up: from 5 MB it tries 4, 2 and
    // 0.
    for (std::uint64_t step = kFirstStep; !here && start > 0; step *= 2) {
        start -= std::min(step, start);
        here = probe(start);
    }
    if (!here) return std::nullopt;
    if (here->shown <= _target) {
        climb(*here);
    } else {
        descend(*here);
    }
    if (!isFound()) searchParts();
    // Without a near packet, a spent budget gives null, as a better one may remain unseen.
    return isFound() || _probesLeft > 0 ? _nearest : std::nullopt;
}

void TimeSearch::searchParts() {
    std::optional<Packet> low = probe(0);
    for (std::uint64_t part = 1; low && part <= kParts && !isFound(); ++part) {
        const std::uint64_t end = _fileLength / kParts * part;
        const auto high = probe(end);
        const bool isRising = high && high->shown >= low->shown;
        // Skipped if the times still rise short of the target at the end of the part.
        if (low->shown <= _target && !(isRising && high->shown < _target)) climb(*low, end);
        // After a fall in the times, the later recording may have begun within this part, before
        // the target.
        if (high && !isRising && high->shown >= _target) descend(*high, low->offset);
        low = high;
    }
}

std::uint64_t TimeSearch::distanceOf(const Packet& packet) const {
    return std::max(packet.shown, _target) - std::min(packet.shown, _target);
}

bool TimeSearch::isFound() const {
    return _nearest && distanceOf(*_nearest) <= kNear;
}

std::optional<TimeSearch::Packet> TimeSearch::probe(std::uint64_t offset) {
    if (_probesLeft == 0) return std::nullopt;
    --_probesLeft;
    const auto packet = _probe(offset);
    // Of equally near packets, the first one seen stays.
    if (packet && (!_nearest || distanceOf(*packet) < distanceOf(*_nearest))) _nearest = packet;
    return packet;
}

bool TimeSearch::isClimbing(const Packet& low, const std::optional<Packet>& next) const {
    // The slack lets a reordered picture be shown slightly earlier than `low` without ending the
    // climb.
    return next && next->shown <= _target && next->shown + kNear >= low.shown;
}

bool TimeSearch::isDescending(const Packet& high, const std::optional<Packet>& next) const {
    return next && next->shown >= _target && next->shown <= high.shown + kNear;
}

void TimeSearch::climb(Packet low) {
    for (std::uint64_t step = kFirstStep;; step *= 2) {
        const std::uint64_t end = low.offset + step;
        const auto next = probe(end);
        // A null probe also ends up here, at the end of the file or of the budget.
        if (!isClimbing(low, next)) return climb(low, end);
        low = *next;
    }
}

void TimeSearch::climb(Packet low, std::uint64_t end) {
    // The packet found may lie beyond `end`; adding on this side keeps the unsigned values from
    // wrapping.
    while (end > low.offset + kPrecision) {
        const std::uint64_t middle = low.offset + (end - low.offset) / 2;
        const auto next = probe(middle);
        if (isClimbing(low, next)) {
            low = *next;
        } else {
            end = middle;
        }
    }
}

void TimeSearch::descend(Packet high) {
    for (std::uint64_t step = kFirstStep; high.offset > 0; step *= 2) {
        const std::uint64_t begin = high.offset - std::min(step, high.offset);
        const auto next = probe(begin);
        if (!isDescending(high, next)) return descend(high, begin);
        if (begin == 0) return;
        high = *next;
    }
}

void TimeSearch::descend(Packet high, std::uint64_t begin) {
    for (std::uint64_t end = high.offset; end > begin + kPrecision;) {
        const std::uint64_t middle = begin + (end - begin) / 2;
        const auto next = probe(middle);
        if (isDescending(high, next)) {
            // Not the packet's offset, which may lie past `middle`, so that the range halves each
            // time.
            end = middle;
            high = *next;
        } else {
            begin = middle;
        }
    }
}

}  // namespace quarnel::codecs
