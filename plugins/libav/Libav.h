#pragma once

#include <memory>

extern "C" {
#include <libavcodec/avcodec.h>
}

#include "plugins/support/Bytes.h"
#include "quarnel/image/Image.h"

// Owning handles for the objects of libavcodec. Their makers throw `std::bad_alloc`.
namespace quarnel::plugins {

struct LibavDeleter {
    void operator()(AVCodecContext* context) const { avcodec_free_context(&context); }
    void operator()(AVFrame* frame) const { av_frame_free(&frame); }
    void operator()(AVPacket* packet) const { av_packet_free(&packet); }
};

using CodecContext = std::unique_ptr<AVCodecContext, LibavDeleter>;
using Frame = std::unique_ptr<AVFrame, LibavDeleter>;
using Packet = std::unique_ptr<AVPacket, LibavDeleter>;

/// A context that is not open yet and logs nothing; null for a null `codec`.
CodecContext makeContext(const AVCodec* codec);
bool open(AVCodecContext& context);

Frame makeFrame();
/// A picture with planes of its own, padded as the vector code of libswscale needs.
Frame makeFrame(AVPixelFormat format, int width, int height);
/// Makes `view` refer to the planes of a 4:2:0 frame.
bool wrapYUV420(const AVFrame& frame, const Size& size, Image& view);

Packet makePacket();
/// A copy of `bytes` with the padding that decoders need.
Packet makePacket(ByteSpan bytes);

}  // namespace quarnel::plugins
