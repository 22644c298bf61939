#include "core/src/vision/FrameTimes.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace quarnel::vision {
namespace {

/// Frames that are asked about lie no further back.
constexpr std::size_t kMostKept = 4096;
/// Nor do so many lack a time in a row.
constexpr std::size_t kMostUntimed = 1 << 20;

}  // namespace

std::optional<std::uint64_t> FrameTimes::after(std::uint64_t time, std::size_t frames) {
    while ((_times.empty() || _times.back() < time) && readOn()) continue;
    const auto place = [&] { return std::ranges::lower_bound(_times, time); };
    if (place() == _times.end() || *place() != time) return std::nullopt;
    const auto isKnown = [&] { return frames < static_cast<std::size_t>(_times.end() - place()); };
    while (!isKnown() && readOn()) continue;
    return isKnown() ? std::optional(place()[frames]) : std::nullopt;
}

std::optional<std::uint64_t> FrameTimes::last() {
    while (readOn()) continue;
    return _fields.size() != 1 ? std::nullopt : std::optional(_times.back());
}

/// Goes on to the next frame that has a time.
bool FrameTimes::readOn() {
    while (_fields.size() < kMostUntimed) {
        auto frame = _walk.next();
        _hasEnded = !frame || !frame->isSettled;
        if (!frame) break;
        // Others may yet come between it and the last.
        if (_isGrowing && !frame->isSettled) frame->time.reset();
        if (frame->time) dropDamaged(*frame->time);
        const bool isLater = frame->time && (_times.empty() || *frame->time > _times.back());
        if (isLater) {
            if (!_times.empty()) {
                _lastButOne = _times.back();
                const auto fields =
                    std::accumulate(_fields.begin(), _fields.end(), std::int64_t{0});
                spread(static_cast<double>(*frame->time - _times.back()) /
                       static_cast<double>(fields));
            }
            _times.push_back(*frame->time);
            _fields = {frame->fields};
            return true;
        }
        if (!_times.empty()) _fields.push_back(frame->fields);
    }
    // Rounded times blur what is measured between them.
    constexpr double kBlur = 0.05;
    const bool isAsStated = std::abs(_ticksPerField - _statedTicks) < kBlur * _statedTicks;
    const double ticks = isAsStated || _ticksPerField == 0 ? _statedTicks : _ticksPerField;
    const bool isEnd = _fields.size() < 2 || ticks == 0;
    if (!isEnd) spread(ticks);
    return !isEnd;
}

/// If the last time lies long after the next, and that follows the one before, the last is damaged.
/// Its frame then counts as one without a time.
void FrameTimes::dropDamaged(std::uint64_t next) {
    const bool isDamaged =
        !_times.empty() && next > _lastButOne && next + kReorderingReach < _times.back();
    if (!isDamaged) return;
    constexpr std::int64_t kFields = 2;
    const auto since = std::ranges::upper_bound(_times, _lastButOne);
    _fields.insert(_fields.begin(), _times.end() - since, kFields);
    _times.erase(since, _times.end());
}

/// Gives the frames since the last one with a time theirs.
void FrameTimes::spread(double ticksPerField) {
    const std::uint64_t start = _times.back();
    std::int64_t fields = 0;
    while (_fields.size() > 1) {
        fields += _fields.front();
        _fields.pop_front();
        _times.push_back(start + std::llround(static_cast<double>(fields) * ticksPerField));
    }
    _ticksPerField = ticksPerField;
    while (_times.size() > kMostKept) _times.pop_front();
}

}  // namespace quarnel::vision
