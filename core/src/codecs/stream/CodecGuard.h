#pragma once

#include <optional>

#include "core/src/codecs/stream/BufferBytes.h"

namespace quarnel::codecs {

enum class VideoCodec { MPEG2, MPEG4, H264, HEVC };

/// The codec of a video packet that begins with the header of a sequence or, as is the rule for
/// H.264 and HEVC in transport streams, with an access unit delimiter. Others do not tell.
std::optional<VideoCodec> findCodec(const Buffer& payload);

/// Notices where a recording of another codec was joined on, whose pictures a decoder would take
/// for damaged ones of its own.
class CodecGuard {
public:
    /// Without a codec, the first that shows itself is the right one.
    explicit CodecGuard(std::optional<VideoCodec> codec = {}) : _codec(codec) {}

    /// To be asked about each packet of the video, in order. One that goes on with a picture, as
    /// those without a time may, tells nothing: its first bytes can look like any header.
    bool admits(const Buffer& payload, bool beginsPicture);

private:
    std::optional<VideoCodec> _codec;
    bool _admits = true;
};

}  // namespace quarnel::codecs
