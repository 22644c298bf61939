#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "core/src/codecs/mpeg2/systems/files/MovingVideo.h"
#include "core/src/codecs/pictures/PictureWatch.h"
#include "core/src/vision/FrameTimes.h"
#include "core/src/vision/VideoTimes.h"
#include "quarnel/codecs/VideoFileIndexer.h"
#include "quarnel/vision/MPEG2TSVideoSource.h"

namespace quarnel::vision {

/// Decoding on for up to this long is preferred to searching the file.
constexpr std::uint64_t kDecodingReach = 5 * kTicksPerSecond;

/// Access points, by the time from which their pictures are right.
using AccessPointCache = std::map<std::uint64_t, VideoTimes::Packet>;

/// What can be learnt about the video of a transport stream file without decoding it.
class StreamSurvey {
public:
    using StatusEnum = VideoSource::StatusEnum;

    /// Reads the tables and picks the video, which has to be MPEG-2 or H.264.
    StatusEnum findVideo(const std::string& fileName, bool sliced);
    /// Reads that video's headers.
    bool examineVideo();

    codecs::ListedVideo video() const { return _video; }
    const VideoTimes& times() const { return *_times; }
    VideoTimes& times() { return *_times; }
    /// 0 when the stream does not tell.
    unsigned int ticksPerFrame() const { return _ticksPerFrame; }
    /// Of the frame that is shown so many after one that has a time, or before it if the number is
    /// negative, near a packet in the file; nothing when it can't be told.
    std::optional<std::uint64_t> timeOf(std::uint64_t time, std::ptrdiff_t frames,
                                        std::uint64_t offset);
    /// When the last frame is shown, which need not have a time of its own.
    std::uint64_t lastTime() const { return _lastTime; }

    /// An offset from which decoding reaches the frame at `target` among those in `range`, or else
    /// the one that is shown soonest after it; nothing when there is none. What the search finds
    /// is added to `cache`.
    std::optional<std::uint64_t> findEntry(std::uint64_t target, ByteRange range,
                                           AccessPointCache& cache);
    /// The same with a packet near that frame.
    std::uint64_t findEntry(std::uint64_t target, VideoTimes::Packet near, AccessPointCache& cache);

    /// When the first frame is shown if decoding begins at the offset; the time of the last one if
    /// none is left.
    std::uint64_t firstTimeFrom(std::uint64_t offset);
    /// When the last frame is shown of those that begin before the offset.
    std::uint64_t lastTimeBefore(std::uint64_t end) const;
    /// The next access point from which decoding comes right, with the time from which it is.
    std::optional<codecs::PictureWatch::Recovery> findWhole(std::uint64_t offset);

private:
    /// A time in a file of that size.
    struct Place {
        std::uint64_t time = 0;
        std::uint64_t fileSize = 0;

        bool operator==(const Place&) const = default;
    };

    std::optional<std::uint64_t> timeAfter(std::uint64_t time, std::size_t frames,
                                           std::uint64_t offset);
    FrameTimes walk(ByteRange range) const;
    std::uint64_t goBack(std::uint64_t offset, int accessPoints) const;
    std::uint64_t endTime();
    std::optional<VideoTimes::Packet> rightFrom(std::uint64_t accessPoint) const;

    std::string _fileName;
    bool _sliced = false;
    std::optional<VideoTimes> _times;
    std::unique_ptr<codecs::VideoFileIndexer> _indexer;
    codecs::ListedVideo _video{};
    unsigned int _ticksPerFrame = 0;
    double _statedPeriod = 0;  ///< The same, not truncated; also that of a rate that is not fixed.
    std::uint64_t _lastTime = 0;
    Place _end;                             ///< What `endTime` has found.
    std::optional<FrameTimes> _frameTimes;  ///< Once they are needed.
    std::uint64_t _frameTimesSize = 0;      ///< Of the file, when they were begun.
    std::uint64_t _firstSize = 0;           ///< When it was examined.
    std::optional<Place> _unknown;          ///< After which no time was found.
};

}  // namespace quarnel::vision
