#pragma once

#include <optional>
#include <vector>

#include "core/src/codecs/h264/SliceReader.h"
#include "core/src/codecs/stream/BufferBytes.h"
#include "core/src/codecs/stream/CodecGuard.h"

namespace quarnel::codecs {

/// What the header of an MPEG-2 or H.264 picture tells of it.
struct PictureHeader {
    bool isReference = true;
    std::optional<int> place = {};  ///< temporal_reference in MPEG-2, frame_num in H.264.
    bool beginsGroup = false;       ///< In which those numbers start again.
    bool beganEarlier = false;      ///< In the packet before, which holds only part of the header.
};

/// Reads the headers of pictures from packets that may be cut anywhere.
class PictureHeaders {
public:
    explicit PictureHeaders(VideoCodec codec) : _codec(codec) {}

    /// Those that the next packet completes, in order.
    std::vector<PictureHeader> read(const Buffer& payload);
    /// What comes next does not follow what was read.
    void skip() { _rest.clear(); }

    /// In H.264.
    std::uint32_t largestFrameNum() const { return _slices.largestFrameNum(); }

private:
    enum class Reading { DONE, PICTURE, UNFINISHED };

    Reading read(ByteSpan unit, PictureHeader& header);
    Reading readMPEG2(ByteSpan unit, PictureHeader& header);
    Reading readH264(ByteSpan unit, PictureHeader& header);

    VideoCodec _codec;
    h264::SliceReader _slices;
    bool _beginsGroup = false;
    Bytes _rest;  ///< With which the last packet ended, if the next may complete it.
};

}  // namespace quarnel::codecs
