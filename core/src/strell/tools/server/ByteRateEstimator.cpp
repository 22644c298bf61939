#include "core/src/strell/tools/server/ByteRateEstimator.h"

#include <algorithm>
#include <climits>

#include "quarnel/base/Buffer.h"
#include "quarnel/base/Clock.h"

namespace quarnel::strell::tools {

namespace {

constexpr std::uint64_t kPTSPerSecond = 90000;
/// Reordered pictures step back by less time and past fewer others; a wrap or a splice, by more.
constexpr std::uint64_t kLongestReordering = 10 * kPTSPerSecond;
constexpr std::ptrdiff_t kMostReordered = 16;
constexpr std::size_t kSamplesToStart = 5;
constexpr std::size_t kSamplesToUpdate = 17;
constexpr std::ptrdiff_t kSamplesKept = 32;
constexpr double kCatchUpFactor = 4;

unsigned int toRate(double bytesPerSecond) {
    return static_cast<unsigned int>(std::clamp<double>(bytesPerSecond, 0, INT_MAX));
}

}  // namespace

void ByteRateEstimator::addPacket(const codecs::mpeg2::PESPacket& packet, bool timed) {
    if (timed && packet.hasPresentationTimestamp()) beginPicture(packet.getPresentationTimestamp());
    const unsigned int length = packet.getPayload()->getLength();
    _run.bytesSincePTS += length;
    _run.payloadBytes += length;
}

void ByteRateEstimator::beginPicture(std::uint64_t pts) {
    // The samples from before the jump would otherwise stay the latest, and the delivery seem late.
    const auto later = std::ranges::count_if(_run.samples, [&](auto& s) { return s.pts > pts; });
    if (pts != 0 && (pts + kLongestReordering < _run.lastPTS || later > kMostReordered)) restart();

    if (_run.lastPTS == 0 || (pts != 0 && pts != _run.lastPTS)) {
        if (_run.lastPTS != 0) _run.samples.push_back({_run.lastPTS, _run.bytesSincePTS});
        _run.lastPTS = pts;
        _run.bytesSincePTS = 0;
    }
    if (!_run.reference) _run.reference = {pts, Clock::getTicks()};
}

void ByteRateEstimator::addBlock(unsigned int length) {
    _run.totalBytes += length;
    if (_run.samples.size() >= (_rate ? kSamplesToUpdate : kSamplesToStart)) estimate();
    if (_rate && _run.reference && !_run.samples.empty() && _speed == SPEED_1X) catchUp();
}

void ByteRateEstimator::setSpeed(PlaybackSpeedEnum speed) {
    if (speed != _speed) _run.reference.reset();
    _speed = speed;
}

void ByteRateEstimator::estimate() {
    auto& samples = _run.samples;
    std::ranges::stable_sort(samples, {}, &Sample::pts);

    double sum = 0;
    unsigned int pairs = 0;
    for (std::size_t later = 1; later < samples.size(); ++later) {
        const std::uint64_t interval = samples[later].pts - samples[later - 1].pts;
        if (interval == 0) continue;
        sum += static_cast<double>(samples[later].bytes) * kPTSPerSecond / interval;
        ++pairs;
    }
    const double total = std::max<std::uint64_t>(_run.totalBytes, 1);
    const double overhead = (total - _run.payloadBytes) / total;
    _rate = toRate((overhead + 1) * sum / (pairs + 1) + 0.5);

    samples.erase(samples.begin(), samples.end() - std::min(std::ssize(samples), kSamplesKept));
}

void ByteRateEstimator::catchUp() {
    const Reference latest{_run.samples.back().pts, Clock::getTicks()};
    Reference& reference = *_run.reference;
    if (latest.pts <= reference.pts) {
        reference = latest;
        return;
    }
    const auto elapsed = (latest.ticks - reference.ticks) * 1000ull / Clock::getTicksPerSecond();
    const auto played = (latest.pts - reference.pts) * 1000 / kPTSPerSecond;
    if (elapsed > played) _rate = toRate(*_rate * kCatchUpFactor);
}

}  // namespace quarnel::strell::tools
