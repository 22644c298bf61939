/*
 * Works out how fast each block must go out from the media times found in it and the bytes between
 * them. Times come in through addTime or addPacket and must precede the addBlock of the block that
 * holds them. addBlock then compares the media time already allotted with the time reached, and
 * spreads the block over the difference.
 */
#include "core/src/strell/tools/server/ByteRateEstimator.h"

#include <algorithm>
#include <climits>
#include <utility>

namespace quarnel::strell::tools {

namespace {

using Seconds = std::chrono::duration<double>;

constexpr Seconds kRecent{2};
constexpr double kCatchUpFactor = 4;

// The lower limit of 1 keeps 0 free to mean an unknown rate.
unsigned int toRate(double bytes, Seconds time) {
    return static_cast<unsigned int>(std::clamp<double>(bytes / time.count(), 1, INT_MAX));
}

}  // namespace

void ByteRateEstimator::addTime(const codecs::mpeg2::StreamClock::Time& time) {
    if (time.start) {
        _run.clock = codecs::MediaClock(std::chrono::round<codecs::MediaClock::Ticks>(_run.latest));
        addTime({*time.start});
    }
    // In reverse the times fall, and negating them lets the clock run forward all the same.
    const std::uint64_t ticks = _isReverse ? -time.ticks : time.ticks;
    _run.isTimed = true;
    _run.latest = _run.clock.advance(static_cast<std::uint32_t>(ticks));
}

void ByteRateEstimator::addPacket(const codecs::mpeg2::PESPacket& packet) {
    if (!packet.hasPresentationTimestamp() || (_hasVideo && !packet.isVideo())) return;
    // The times so far were not those of pictures.
    if (packet.isVideo() && !std::exchange(_hasVideo, true)) restart();
    addTime({packet.getPresentationTimestamp()});
}

void ByteRateEstimator::addBlock(unsigned int length, Clock::time_point now) {
    if (!_run.isTimed) return;
    if (!_run.reference) _run.reference = {now, Seconds::zero()};

    _run.bytesSince += length;
    if (_run.latest > _run.reached) reachLatest();
    if (byteRate() == 0) return;
    // After a quiet scene, the recent rate says little about the picture that is now under way, but
    // that has to go out before the next one is due.
    const double underWay = std::max<double>(_run.bytesSince, length);
    const double rate = std::max<double>(byteRate(), underWay / _run.period.count());

    // With 1.0 s allotted, 1.5 s reached and a rate of 1000000, a block of 500000 bytes gets 0.5
    // s. If delivery is late and begins at 1.45 s, the 0.05 s left are raised to 0.125 s, which is
    // four times the rate.
    const auto [moment, position] = *_run.reference;
    const Seconds begin = std::max(_run.allotted, position + Seconds(now - moment) * (1 << _speed));
    const Seconds end = _run.reached + Seconds(_run.bytesSince / rate);
    const Seconds shortest(length / (rate * kCatchUpFactor));
    const Seconds duration = std::max(end - begin, shortest);
    _run.allotted = begin + duration;
    _blockRate = toRate(length, duration);
}

void ByteRateEstimator::reachLatest() {
    const Seconds step = _run.latest - _run.reached;
    measure(_run.bytesSince, step);
    _run.period = std::min(_run.step, step);
    _run.step = step;
    _run.reached = _run.latest;
    _run.bytesSince = 0;
}

void ByteRateEstimator::measure(double bytes, Seconds time) {
    // Halving both sums keeps their ratio but lets older media count for less.
    if (_recentTime > kRecent) {
        _recentBytes /= 2;
        _recentTime /= 2;
    }
    _recentBytes += bytes;
    _recentTime += time;
}

unsigned int ByteRateEstimator::byteRate() const {
    return _recentTime > Seconds::zero() ? toRate(_recentBytes, _recentTime) : 0;
}

void ByteRateEstimator::setSpeed(PlaybackSpeedEnum speed, Clock::time_point now) {
    if (speed != _speed && _run.reference) _run.reference = {now, _run.allotted};
    _speed = speed;
}

}  // namespace quarnel::strell::tools
