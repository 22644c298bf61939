#pragma once

#include "quarnel/codecs/mpeg2/video/VideoDecoder.h"

namespace quarnel::codecs {

/// Tells any decoder that its input is over, so that `decode` gives the last pictures.
inline bool endVideo(VideoDecoder& decoder) {
    // The MPEG-2 decoder gives them up for a sequence end code alone.
    constexpr unsigned char kSequenceEnd[] = {0x00, 0x00, 0x01, 0xB7};
    const bool needsEndCode = dynamic_cast<mpeg2::VideoDecoder*>(&decoder) &&
                              decoder.getDirection() == DirectionEnum::FORWARD;
    return needsEndCode ? decoder.read(kSequenceEnd, sizeof kSequenceEnd) : decoder.flush();
}

namespace mpeg2 {

/// Has any decoder give the last pictures, as `endVideo` does, where the stream may go on later.
inline bool pauseVideo(codecs::VideoDecoder& decoder) {
    auto* ours = dynamic_cast<VideoDecoder*>(&decoder);
    return ours ? ours->pause() : decoder.flush();
}

}  // namespace mpeg2
}  // namespace quarnel::codecs
