/*
 * Turns the times that packets state into ones that keep counting, and finds packets by offset or
 * by time. `open` yields times as they stand in the stream, and the timeline maps them according
 * to where they lie, so a time without its offset is ambiguous. `_end` cuts off a closing
 * recording of another codec, and the readers of times, the file size and the searches all respect
 * it. `readOn` extends the timeline when the file has grown.
 */
#include "core/src/vision/VideoTimes.h"

#include <algorithm>

namespace quarnel::vision {
namespace {

using enum codecs::DirectionEnum;

constexpr auto kContainer = codecs::mpeg2::SystemUtilities::TRANSPORT_STREAM;
constexpr std::uint64_t kPacketLength = 188;

/// A packet without a time may go on with a picture, whose bytes tell nothing.
std::optional<codecs::VideoCodec> codecOf(const codecs::mpeg2::PESPacket& packet) {
    if (!packet.hasPresentationTimestamp()) return std::nullopt;
    return codecs::findCodec(*packet.getPayload());
}

}  // namespace

std::optional<VideoTimes> VideoTimes::of(std::shared_ptr<codecs::ByteSource> input,
                                         unsigned short pid, codecs::VideoCodec codec) {
    VideoTimes times;
    times._input = std::move(input);
    times._pid = pid;
    times._codec = codec;
    // Runs while `_end` still means the whole file, and needs the PID and codec set above. What
    // follows depends on its result, since `open` and `fileSize` stop there.
    times._end = times.findOtherCodec();
    const auto first = times.open(0, FORWARD)();
    if (!first) return std::nullopt;
    times._first = first->shown;
    times._timeline = codecs::Timeline(first->shown);
    times.readOn();
    // Comes after the timeline has been read, as it compares times that are already mapped.
    times.measureReordering();
    return times;
}

void VideoTimes::readOn() {
    _timeline.extend([this](auto from, auto direction) { return open(from, direction); },
                     fileSize());
}

/// In slow video, pictures without times of decoding go back by more than a second.
void VideoTimes::measureReordering() {
    const codecs::Timeline::Reader read = open(0, FORWARD);
    std::uint64_t latest = 0;
    for (int i = 0; i < codecs::kReorderedPackets; ++i) {
        const auto packet = read();
        if (!packet) break;
        const std::uint64_t time = timeAt(packet->decoded, packet->offset);
        latest = std::max(latest, time);
        // A packet whose decoding time is 54000 ticks behind the latest before it makes the reach
        // at least 108000. The default is the lower limit.
        _reorderingReach = std::max(_reorderingReach, 2 * (latest - time));
    }
}

/// The end of the file, or else where the recording of another codec begins in which it ends.
std::uint64_t VideoTimes::findOtherCodec() const {
    constexpr std::uint64_t kLongestGroup = 8 << 20;
    // The first packet whose codec can be recognised decides. Where none is found within the
    // stretch, the place counts as not being of another codec.
    const auto isOther = [this](std::uint64_t from, codecs::DirectionEnum direction) {
        codecs::PacketReader reader = packets(from, direction);
        while (const codecs::mpeg2::PESPacket* packet = reader.next(kLongestGroup)) {
            if (const auto codec = codecOf(*packet)) return codec != _codec;
        }
        return false;
    };
    if (!isOther(codecs::kEndOfFile, REVERSE)) return codecs::kEndOfFile;

    std::uint64_t low = 0;
    // Halves the range between a place of this codec and one of the other until they are at most a
    // packet apart. This relies on the other recording running on to the end of the file.
    for (std::uint64_t high = _input->size(); high - low > kPacketLength;) {
        const std::uint64_t middle = low + (high - low) / 2;
        (isOther(middle, FORWARD) ? high : low) = middle;
    }
    // The halving does not keep to packet boundaries, so reading on from the lower place gives the
    // exact offset.
    codecs::PacketReader reader = packets(low, FORWARD);
    while (const codecs::mpeg2::PESPacket* packet = reader.next()) {
        const auto codec = codecOf(*packet);
        if (codec && codec != _codec) return reader.offset();
    }
    return codecs::kEndOfFile;
}

std::uint64_t VideoTimes::follow(const codecs::PacketReader& reader,
                                 codecs::Timeline::Watch& watch) {
    const codecs::Timeline::Packet times = reader.times();
    if (const auto jump = watch.follow(times)) {
        // The join has to be noted before the time is mapped below, or the packet would be counted
        // by the recording before it.
        _timeline.noteJoin([this](auto from, auto direction) { return open(from, direction); },
                           *jump);
    }
    return timeAt(times.shown, times.offset);
}

/// Pictures that lead the first may be from before 0.
std::uint64_t VideoTimes::timeAt(std::uint64_t pts, std::uint64_t offset) const {
    const std::int64_t ticks = _timeline.ticksAt(pts, offset);
    // Limits the result to 0: with a first time of 1000, -3000 ticks become -1000, and the sum
    // does not wrap.
    return _first + std::max(ticks, -static_cast<std::int64_t>(_first));
}

std::uint64_t VideoTimes::countOn(std::uint64_t pts) const {
    // 0 and times from the first on are returned as they are; only those below it may belong to a
    // stretch after a wrap or a join.
    if (pts == 0 || pts >= _first) return pts;
    const auto ticks = _timeline.ticksOf(pts);
    return ticks > 0 ? _first + *ticks : pts;  // or that of a picture that leads the first
}

codecs::PacketReader VideoTimes::packets(std::uint64_t from,
                                         codecs::DirectionEnum direction) const {
    // The limit makes a reverse search from the end of the file begin before the other codec's
    // recording.
    return {_input, {kContainer, _pid}, std::min(from, _end), direction};
}

codecs::StartCodeScanner VideoTimes::startCodes(std::uint64_t from) const {
    constexpr std::size_t kLongest = 4096;  // of the parameter sets
    return {_input, codecs::Container{kContainer, _pid}, {.from = from, .lookahead = kLongest}};
}

bool VideoTimes::isReplaced() const {
    constexpr std::uint64_t kNearby = 4 << 20;
    const auto last = find(codecs::kEndOfFile, REVERSE);
    if (!last) return false;
    // Without a PID the reader accepts any video, and so tells which one comes next after this
    // one's last timed packet.
    codecs::PacketReader after(_input, {kContainer, {}}, last->offset + kPacketLength, FORWARD);
    if (!after.next(kNearby) || after.pid() == _pid) return false;
    // If the other PID also has packets shortly before that place, the two ran side by side, and
    // it is no replacement.
    codecs::PacketReader before(_input, {kContainer, after.pid()}, last->offset, REVERSE);
    return !before.next(kNearby);
}

auto VideoTimes::find(std::uint64_t from, codecs::DirectionEnum direction) const
    -> std::optional<Packet> {
    auto packet = open(from, direction)();
    if (packet) {
        packet->decoded = timeAt(packet->decoded, packet->offset);
        packet->shown = timeAt(packet->shown, packet->offset);
    }
    return packet;
}

codecs::Timeline::Reader VideoTimes::open(std::uint64_t from,
                                          codecs::DirectionEnum direction) const {
    const auto reader = std::make_shared<codecs::PacketReader>(packets(from, direction));
    // The reader is shared, so copies of this function go on from the same position instead of
    // each starting again.
    return [reader, end = _end] {
        const auto packet = reader->nextTimes();
        return packet && packet->offset < end ? packet : std::nullopt;
    };
}

// The times of decoding rise throughout.
auto VideoTimes::locate(std::uint64_t time, ByteRange range) -> std::optional<Packet> {
    readOn();
    std::optional<Packet> low = find(range.start, FORWARD);
    std::uint64_t high = std::min(range.end, fileSize());
    while (low && low->offset + kPacketLength < high) {
        // Half the gap in whole packets: 1880 bytes are 10 packets, so the middle lies 5 packets
        // on. At least one packet is added, or a small gap would not shrink.
        const std::uint64_t steps = (high - low->offset) / kPacketLength / 2;
        const std::uint64_t middle =
            low->offset + std::max<std::uint64_t>(steps, 1) * kPacketLength;
        const auto found = find(middle, FORWARD);
        if (found && found->offset < high && found->decoded <= time) {
            low = found;
        } else {
            high = middle;
        }
    }
    return low;
}

}  // namespace quarnel::vision
