#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <optional>

#include "TransportFile.h"

constexpr std::int64_t kTicksPerSecond = 90000;
constexpr std::int64_t kTimestampModulus = std::int64_t{1} << 33;

/// Turns timestamps, which wrap after 26 hours and start anew where recordings were joined, into
/// times that rise through the whole file. Two timelines that follow the same video agree.
class Timeline {
public:
    /// A timestamp further than this from the video around it is damaged, or of another clock.
    static constexpr std::int64_t kReach = 60 * kTicksPerSecond;

    /// To be called with each video packet, in file order. Returns when its picture is shown.
    std::optional<std::int64_t> follow(const Packet& video) {
        if (!video.pts()) return std::nullopt;
        const std::uint64_t stamp =
            video.pes->hasDecodingTimestamp() ? video.pes->getDecodingTimestamp() : *video.pts();
        if (_stamp) {
            const std::int64_t step = ticksTo(stamp);
            _now += step < -std::max(kLargestStepBack, _step) ? kGapAtJoin : step;
            _step = std::abs(step);
        }
        _stamp = stamp;
        // In slow video, that may be minutes after the picture is decoded.
        const std::int64_t delay = ticksTo(*video.pts());
        if (std::abs(delay) > std::max(kReach, kMostReordered * _step)) return std::nullopt;
        return _now + delay;
    }

    /// The time of the video packet that was followed last.
    std::int64_t now() const { return _now; }

    /// How far a timestamp is from that packet's; `kReach` at most.
    std::int64_t distanceTo(std::uint64_t pts) const {
        return _stamp ? std::min(std::abs(ticksTo(pts)), kReach) : kReach;
    }

    /// The time of a timestamp that was found near that packet.
    std::optional<std::int64_t> timeOf(std::optional<std::uint64_t> pts) const {
        if (!pts || distanceTo(*pts) == kReach) return std::nullopt;
        return _now + ticksTo(*pts);
    }

private:
    /// B pictures step back where a stream has no decoding timestamps: by this, or in slow video by
    /// no more than the step before.
    static constexpr std::int64_t kLargestStepBack = kTicksPerSecond / 2;
    /// How many pictures one may wait for (ITU-T H.264, A.3.1).
    static constexpr std::int64_t kMostReordered = 16;
    /// Keeps the times of two recordings apart.
    static constexpr std::int64_t kGapAtJoin = 2 * kReach;

    /// The shorter way round the 33-bit clock.
    std::int64_t ticksTo(std::uint64_t stamp) const {
        const std::int64_t ahead = (stamp - *_stamp) % kTimestampModulus;
        return ahead < kTimestampModulus / 2 ? ahead : ahead - kTimestampModulus;
    }

    std::optional<std::uint64_t> _stamp;
    std::int64_t _now = 0;
    std::int64_t _step = kReach;  ///< Between the last two packets.
};

/// Where a frame or a metadata set stands in the stream.
struct Place {
    std::uint64_t offset = 0;
    std::optional<std::uint64_t> pts = {};
    std::optional<std::int64_t> time = {};  ///< On the `Timeline`.
};
