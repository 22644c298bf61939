#pragma once

#include "core/src/codecs/stream/CodecGuard.h"
#include "quarnel/codecs/mpeg2/video/VideoDecoder.h"

// How to treat a video decoder, whichever it is.
namespace quarnel::codecs {

/// Only tells whether that is MPEG-2; `H264` stands for all others.
inline VideoCodec codecOf(const VideoDecoder& decoder) {
    return dynamic_cast<const mpeg2::VideoDecoder*>(&decoder) ? VideoCodec::MPEG2
                                                              : VideoCodec::H264;
}

/// Makes a decoder forget the stream, but not the number of frames to skip.
inline void restartVideo(VideoDecoder& decoder) {
    const unsigned int framesToSkip = decoder.getFramesToSkip();
    decoder.reset();
    decoder.setFramesToSkip(framesToSkip);
}

/// Tells any decoder that its input is over, so that `decode` gives the last pictures.
inline bool endVideo(VideoDecoder& decoder) {
    // The MPEG-2 decoder gives them up for a sequence end code alone.
    constexpr unsigned char kSequenceEnd[] = {0x00, 0x00, 0x01, 0xB7};
    const bool needsEndCode =
        codecOf(decoder) == VideoCodec::MPEG2 && decoder.getDirection() == DirectionEnum::FORWARD;
    return needsEndCode ? decoder.read(kSequenceEnd, sizeof kSequenceEnd) : decoder.flush();
}

namespace mpeg2 {

/// Has any decoder give the last pictures, as `endVideo` does, where the stream may go on later. A
/// friend of the MPEG-2 decoder.
inline bool pauseVideo(codecs::VideoDecoder& decoder) {
    auto* ours = dynamic_cast<VideoDecoder*>(&decoder);
    return ours ? ours->pause() : decoder.flush();
}

}  // namespace mpeg2
}  // namespace quarnel::codecs
