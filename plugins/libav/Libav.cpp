/*
 * Puts each libavcodec object into an owning handle as soon as it is made, so that a later step
 * that throws frees it.
 */
#include "plugins/libav/Libav.h"

#include <algorithm>

namespace quarnel::plugins {
namespace {

template <class T>
std::unique_ptr<T, LibavDeleter> own(T* object) {
    if (!object) throw std::bad_alloc();
    return std::unique_ptr<T, LibavDeleter>(object);
}

}  // namespace

CodecContext makeContext(const AVCodec* codec) {
    // libavcodec would accept null and make a context without a codec.
    if (!codec) return nullptr;
    // The offset is added to a message's level: an error at 16 becomes 72, above the default limit
    // of 32.
    CodecContext context = own(avcodec_alloc_context3(codec));
    // The global log level belongs to the host, which may use libavcodec itself.
    context->log_level_offset = AV_LOG_TRACE;
    return context;
}

bool open(AVCodecContext& context) {
    return avcodec_open2(&context, nullptr, nullptr) == 0;
}

Frame makeFrame() {
    return own(av_frame_alloc());
}

Frame makeFrame(AVPixelFormat format, int width, int height) {
    Frame frame = makeFrame();
    frame->format = format;
    frame->width = width;
    frame->height = height;
    // Format and size must be set by now, as the planes are laid out from them.
    if (av_frame_get_buffer(frame.get(), 0) < 0) throw std::bad_alloc();
    return frame;
}

bool wrapYUV420(const AVFrame& frame, const Size& size, Image& view) {
    unsigned int strides[3];
    std::copy_n(frame.linesize, 3, strides);
    return view.assignReference(frame.data, size, Image::YUV420, strides, Image::TOP_LEFT, 3);
}

Packet makePacket() {
    return own(av_packet_alloc());
}

Packet makePacket(ByteSpan bytes) {
    Packet packet = makePacket();
    // This also zeroes the padding behind the payload.
    if (av_new_packet(packet.get(), static_cast<int>(bytes.size())) < 0) throw std::bad_alloc();
    std::ranges::copy(bytes, packet->data);
    return packet;
}

}  // namespace quarnel::plugins
