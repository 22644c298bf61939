#pragma once

#include <quarnel/codecs/VideoDecoder.h>
#include <quarnel/image/Image.h>

#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "Program.h"
#include "Timeline.h"
#include "TransportFile.h"

/// Decodes the video of a program, and tells where in the stream each frame came from.
class FrameReader {
public:
    FrameReader(const std::string& path, const Program& program);

    /// Moves on to the next frame in display order; false at the end.
    bool next();

    const quarnel::Image& image() const { return _image; }
    const Place& place() const { return _place; }
    /// At the end, says if the file goes on with a video that was not read, as where recordings
    /// were joined that differ in codec or PID. Empty otherwise.
    std::string describeRest() const;
    /// Whether sound, metadata or the like has gone by.
    bool hasMoreThanVideo() const { return _hasMoreThanVideo; }
    /// Knows the frame period and the aspect ratio, once there is a frame.
    const quarnel::codecs::VideoDecoder& decoder() const { return *_decoder; }

private:
    bool feed();
    void announce(const Packet& packet);
    void drain();
    Place placeOfImage();

    Program _program;
    TransportFile _file;
    Timeline _timeline;
    std::unique_ptr<quarnel::codecs::VideoDecoder> _decoder;
    bool _started = false;
    bool _drained = false;
    bool _goesOnElsewhere = false;
    bool _hasMoreThanVideo = false;
    std::map<unsigned short, std::uint64_t> _otherVideos;  ///< Their first offsets, by PID.

    std::map<std::uint64_t, Place> _recentPackets;  ///< By offset.
    quarnel::Image _image{quarnel::Image::YUV420, quarnel::Image::TOP_LEFT};
    Place _place;
};
