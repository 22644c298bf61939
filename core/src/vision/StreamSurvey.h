#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "core/src/vision/FramePump.h"
#include "quarnel/codecs/VideoFileIndexer.h"
#include "quarnel/codecs/mpeg2/systems/SystemUtilities.h"

namespace quarnel::vision {

constexpr unsigned int kTicksPerSecond = 90000;
/// Decoding on for up to this long is preferred to searching the file.
constexpr std::uint64_t kDecodingReach = 5 * kTicksPerSecond;

/// The byte offsets of access points, by the timestamp of their first picture.
using AccessPointCache = std::map<std::uint64_t, std::uint64_t>;

/// What can be learnt about the video of a transport stream file without decoding it.
class StreamSurvey {
public:
    using StatusEnum = VideoSource::StatusEnum;

    /// Reads the tables and picks the video, which has to be MPEG-2 or H.264.
    StatusEnum findVideo(const std::string& fileName, bool sliced);
    /// Reads that video's headers.
    bool examineVideo();

    VideoStream video() const { return _video; }
    /// Relates that video's timestamps, seconds and offsets.
    const codecs::mpeg2::SystemUtilities& times() const { return _times; }
    /// Both are 0 when the stream does not tell.
    double duration() const { return _duration; }
    unsigned int ticksPerFrame() const { return _ticksPerFrame; }

    /// An offset from which decoding reaches the frame at `target`. What a search finds is added to
    /// `cache`. Nothing when an access point has no time.
    std::optional<std::uint64_t> findEntry(std::uint64_t target, AccessPointCache& cache);

private:
    codecs::mpeg2::SystemUtilities _times;
    std::unique_ptr<codecs::VideoFileIndexer> _indexer;
    VideoStream _video;
    double _duration = 0;
    unsigned int _ticksPerFrame = 0;
};

}  // namespace quarnel::vision
