#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <optional>

#include "core/src/codecs/mpeg2/systems/files/StartCodeScanner.h"
#include "core/src/codecs/mpeg2/systems/files/Timeline.h"
#include "core/src/codecs/stream/CodecGuard.h"

namespace quarnel::vision {

using codecs::kReorderingReach;
using codecs::kTicksPerSecond;

/// The bytes from `start` up to `end`.
struct ByteRange {
    std::uint64_t start = 0;
    std::uint64_t end = codecs::kEndOfFile;
};

/// The times of one video stream of a transport stream, and where they lie. They are the stream's
/// own, but go on counting where its 33-bit clock wraps, and where recordings were joined. One of
/// another codec that was joined on at the end is left out.
class VideoTimes {
public:
    using Packet = codecs::Timeline::Packet;

    /// Nothing when no packet has a time.
    static std::optional<VideoTimes> of(std::shared_ptr<codecs::ByteSource> input,
                                        unsigned short pid, codecs::VideoCodec codec);

    codecs::VideoCodec codec() const { return _codec; }

    /// Of the first packet.
    std::uint64_t first() const { return _first; }
    /// Of a packet with a time that `reader` gave last, after those that `watch` has seen.
    std::uint64_t follow(const codecs::PacketReader& reader, codecs::Timeline::Watch& watch);
    /// For a time as it stands in the stream at that offset.
    std::uint64_t timeAt(std::uint64_t pts, std::uint64_t offset) const;
    /// For one below the first: that of the first such place.
    std::uint64_t countOn(std::uint64_t pts) const;

    /// Reordering does not move a picture further than this from its neighbours in the file.
    std::uint64_t reorderingReach() const { return _reorderingReach; }

    std::uint64_t fileSize() const { return std::min(_input->size(), _end); }
    codecs::PacketReader packets(std::uint64_t from, codecs::DirectionEnum direction) const;
    codecs::StartCodeScanner startCodes(std::uint64_t from) const;
    /// The next packet with a time.
    std::optional<Packet> find(std::uint64_t from, codecs::DirectionEnum direction) const;

    /// Whether the file goes on with a video on another PID, which did not run beside this one.
    bool isReplaced() const;

    /// Of the pictures with a time that begin before that offset, when the last is shown.
    std::uint64_t lastBefore(std::uint64_t end) const {
        return _first + _timeline.lastTicks(open(end, codecs::DirectionEnum::REVERSE));
    }

    /// A packet near the picture that is shown at `time`, or else nearest to it; nothing when there
    /// is none. Knows what has been added to the file.
    std::optional<Packet> locate(std::uint64_t time, ByteRange range);

private:
    VideoTimes() = default;
    std::uint64_t findOtherCodec() const;
    codecs::Timeline::Reader open(std::uint64_t from, codecs::DirectionEnum direction) const;
    void readOn();
    void measureReordering();

    std::shared_ptr<codecs::ByteSource> _input;
    unsigned short _pid = 0;
    codecs::VideoCodec _codec = {};
    std::uint64_t _end = codecs::kEndOfFile;  ///< Or where another codec begins.
    std::uint64_t _first = 0;
    std::uint64_t _reorderingReach = kReorderingReach;
    codecs::Timeline _timeline{0};
};

}  // namespace quarnel::vision
