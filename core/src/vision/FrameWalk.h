#pragma once

#include <cstdint>
#include <optional>

#include "core/src/codecs/h264/SliceReader.h"
#include "core/src/codecs/mpeg2/systems/files/StartCodeScanner.h"
#include "core/src/vision/VideoTimes.h"

namespace quarnel::vision {

/// The frames of a video in the order in which they are decoded, also those without a time.
class FrameWalk {
public:
    struct Frame {
        std::uint64_t offset;                  ///< Of the packet in which it begins.
        std::optional<std::uint64_t> decoded;  ///< When it is, if the packet says so.
    };

    /// H.264 has to begin with a sequence parameter set. The times are borrowed.
    FrameWalk(const VideoTimes& times, std::shared_ptr<codecs::ByteSource> video,
              unsigned short pid, std::uint64_t from);

    std::optional<Frame> next();

private:
    bool beginsFrame(codecs::ByteSpan unit);
    bool beginsFrame(int picture);

    const VideoTimes& _times;
    codecs::StartCodeScanner _scanner;
    codecs::h264::SliceReader _slices;
    std::optional<int> _firstField;  ///< The number of a picture that lacks its second one.
    std::optional<VideoTimes::Packet> _nextTime;
    std::optional<std::uint64_t> _lastOffset;
};

}  // namespace quarnel::vision
