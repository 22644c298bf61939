#pragma once

#include <quarnel/codecs/mpeg2/video/VideoDecoder.h>
#include <quarnel/image/Image.h>
#include <quarnel/thirdparty/mainconcept/h264/VideoDecoder.h>
#include <quarnel/vision/MPEG2TSVideoSource.h>

#include <cstdint>
#include <optional>
#include <string>

/// An `MPEG2TSVideoSource` with both decoders, which throws where that returns a status.
class FrameReader {
public:
    explicit FrameReader(const std::string& path);

    /// Moves on to the next frame in display order; false at the end.
    bool next();
    /// Goes back to before the first frame.
    void rewind();
    void skipToEnd();

    const quarnel::Image& image() const { return _image; }
    /// In 90 kHz ticks, which rise through the whole file.
    std::int64_t time() const { return _time; }
    int percentRead() const;
    /// At the end, says if the file goes on with a video that was not read. Empty otherwise.
    std::string describeRest() const;

    quarnel::vision::MPEG2TSVideoSource& source() { return _source; }
    /// Knows the frame period and the aspect ratio, once there is a frame.
    const quarnel::codecs::VideoDecoder& decoder() const {  // the source starts only one
        if (_h264.isInitialized()) return _h264;
        return _mpeg2;
    }

private:
    std::string _path;
    quarnel::codecs::mpeg2::VideoDecoder _mpeg2;
    quarnel::thirdparty::mainconcept::h264::VideoDecoder _h264;
    quarnel::vision::MPEG2TSVideoSource _source;
    quarnel::vision::VideoSource::StatusEnum _status;
    quarnel::Image _image{quarnel::Image::YUV420, quarnel::Image::TOP_LEFT};
    std::int64_t _time = -1;
    std::optional<std::int64_t> _firstTime;
};
