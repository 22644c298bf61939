#include "core/src/vision/VideoTimes.h"

#include <algorithm>

namespace quarnel::vision {
namespace {

using enum codecs::DirectionEnum;

constexpr std::uint64_t kClockPeriod = std::uint64_t{1} << 33;
constexpr std::uint64_t kPacketLength = 188;

/// A packet without a time may go on with a picture, whose bytes tell nothing.
std::optional<codecs::VideoCodec> codecOf(const codecs::mpeg2::PESPacket& packet) {
    if (!packet.hasPresentationTimestamp()) return std::nullopt;
    return codecs::findCodec(*packet.getPayload());
}

/// Whether the times fall between some of a few packets throughout the file.
bool fallSomewhere(const VideoTimes& times) {
    constexpr std::uint64_t kProbes = 32;
    const std::uint64_t step = times.fileSize() / kPacketLength / kProbes * kPacketLength;
    std::uint64_t latest = 0;
    for (std::uint64_t i = 0; i < kProbes; ++i) {
        const auto packet = times.find(i * step, FORWARD);
        if (!packet) break;
        if (packet->time + kReorderingReach < latest) return true;
        latest = std::max(latest, packet->time);
    }
    return times.last() + kReorderingReach < latest;
}

}  // namespace

std::optional<VideoTimes> VideoTimes::of(std::shared_ptr<codecs::ByteSource> input,
                                         unsigned short pid, codecs::VideoCodec codec) {
    VideoTimes times;
    times._input = std::move(input);
    times._pid = pid;
    times._codec = codec;
    times._end = times.findOtherCodec();
    times._first = kClockPeriod / 2;  // which leaves every time as it is
    const auto first = times.find(0, FORWARD);
    if (!first) return std::nullopt;
    times._first = first->time;
    times._last = times.find(codecs::kEndOfFile, REVERSE).value_or(*first).time;
    if (fallSomewhere(times)) times.noteJoin();
    return times;
}

void VideoTimes::noteJoin() {
    for (const Run& run : runs()) _last = std::max(_last, run.latest);
}

/// The end of the file, or else where the recording of another codec begins in which it ends.
std::uint64_t VideoTimes::findOtherCodec() const {
    constexpr std::uint64_t kLongestGroup = 8 << 20;
    const auto isOther = [this](std::uint64_t from, codecs::DirectionEnum direction) {
        codecs::PacketReader reader = packets(from, direction);
        while (const codecs::mpeg2::PESPacket* packet = reader.next(kLongestGroup)) {
            if (const auto codec = codecOf(*packet)) return codec != _codec;
        }
        return false;
    };
    if (!isOther(codecs::kEndOfFile, REVERSE)) return codecs::kEndOfFile;

    std::uint64_t low = 0;
    for (std::uint64_t high = _input->size(); high - low > kPacketLength;) {
        const std::uint64_t middle = low + (high - low) / 2;
        (isOther(middle, FORWARD) ? high : low) = middle;
    }
    codecs::PacketReader reader = packets(low, FORWARD);
    while (const codecs::mpeg2::PESPacket* packet = reader.next()) {
        const auto codec = codecOf(*packet);
        if (codec && codec != _codec) return reader.offset();
    }
    return codecs::kEndOfFile;
}

std::uint64_t VideoTimes::unwrap(std::uint64_t pts) const {
    if (pts < _first && _first - pts > kClockPeriod / 2) return pts + kClockPeriod;
    // A picture that leads the first, with the wrap between them.
    const bool isBeforeZero = pts < kClockPeriod && kClockPeriod - pts + _first < kReorderingReach;
    return isBeforeZero ? 0 : pts;
}

codecs::PacketReader VideoTimes::packets(std::uint64_t from,
                                         codecs::DirectionEnum direction) const {
    return {_input,
            {codecs::mpeg2::SystemUtilities::TRANSPORT_STREAM, _pid},
            std::min(from, _end),
            direction};
}

bool VideoTimes::isReplaced() const {
    const auto last = find(codecs::kEndOfFile, REVERSE);
    return last && codecs::isReplaced(_input, _pid, last->offset);
}

auto VideoTimes::find(std::uint64_t from, codecs::DirectionEnum direction) const
    -> std::optional<Packet> {
    codecs::PacketReader reader = packets(from, direction);
    return next(reader);
}

auto VideoTimes::next(codecs::PacketReader& reader) const -> std::optional<Packet> {
    while (const codecs::mpeg2::PESPacket* packet = reader.next()) {
        if (reader.offset() >= _end) break;
        if (!packet->hasPresentationTimestamp()) continue;
        return Packet{unwrap(packet->getPresentationTimestamp()), reader.offset()};
    }
    return std::nullopt;
}

auto VideoTimes::locate(std::uint64_t time, ByteRange range) -> std::optional<Packet> {
    // What follows moves up when a recording loses its oldest slice.
    if (!_runs.empty() && find(0, FORWARD) != _oldest) _runs.clear();
    if (_runs.empty()) {
        const auto found = bisect(time, range);
        const auto after = found ? find(found->offset + kPacketLength, FORWARD) : std::nullopt;
        const bool isWithinRun = after && found->time <= time && time < after->time &&
                                 after->time - found->time <= kReorderingReach;
        if (isWithinRun) return found;
    }

    const Run* best = nullptr;
    for (const Run& run : runs()) {
        if (run.latest < time || run.bytes.end <= range.start || run.bytes.start >= range.end) {
            continue;
        }
        if (!best || std::max(run.earliest, time) < std::max(best->earliest, time)) best = &run;
    }
    if (!best) return std::nullopt;
    return bisect(time,
                  {std::max(best->bytes.start, range.start), std::min(best->bytes.end, range.end)});
}

/// A packet that is not after `time` while the next one is; failing that, the first.
auto VideoTimes::bisect(std::uint64_t time, ByteRange range) const -> std::optional<Packet> {
    std::optional<Packet> low = find(range.start, FORWARD);
    std::uint64_t high = std::min(range.end, fileSize());
    while (low && low->offset + kPacketLength < high) {
        const std::uint64_t steps = (high - low->offset) / kPacketLength / 2;
        const std::uint64_t middle =
            low->offset + std::max<std::uint64_t>(steps, 1) * kPacketLength;
        const auto found = find(middle, FORWARD);
        if (found && found->offset < high && found->time <= time) {
            low = found;
        } else {
            high = middle;
        }
    }
    return low;
}

/// Reads what has been added since the last time.
auto VideoTimes::runs() -> const std::vector<Run>& {
    if (_runs.empty()) _oldest = find(0, FORWARD);
    codecs::PacketReader reader = packets(_runs.empty() ? 0 : _newest + kPacketLength, FORWARD);
    while (const auto packet = next(reader)) {
        const auto [time, offset] = *packet;
        const bool goesOn = !_runs.empty() && time + kReorderingReach >= _runs.back().latest &&
                            time <= _runs.back().latest + kReorderingReach;
        if (!goesOn) {
            if (!_runs.empty()) _runs.back().bytes.end = offset;
            _runs.push_back({{offset}, time, time});
        }
        _runs.back().earliest = std::min(_runs.back().earliest, time);
        _runs.back().latest = std::max(_runs.back().latest, time);
        _newest = offset;
    }
    return _runs;
}

}  // namespace quarnel::vision
