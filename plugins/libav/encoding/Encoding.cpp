#include "plugins/libav/encoding/Encoding.h"

#include <algorithm>
#include <climits>

extern "C" {
#include <libavutil/opt.h>
}

namespace quarnel::plugins {
namespace {

constexpr unsigned int kLargestSide = 16383;
constexpr int kEndlessGroup = 1 << 30;

bool isEncodable(const VideoFormat& format) {
    const auto fits = [](unsigned int side) { return side >= 1 && side <= kLargestSide; };
    return fits(format.size.getWidth()) && fits(format.size.getHeight()) && format.bitRate > 0 &&
           format.frameRate.num > 0 && format.frameRate.den > 0;
}

}  // namespace

Encoding::Encoding(const char* encoderName, const VideoFormat& format)
    : _encoderName(encoderName), _format(format), _preparer(format.size, format.fit) {}

bool Encoding::open(bool multipleThreads, Receiver receiver) {
    _receiver = std::move(receiver);
    _context = makeContext(avcodec_find_encoder_by_name(_encoderName));
    if (!_context || !isEncodable(_format)) return false;

    AVCodecContext& context = *_context;
    context.width = _format.size.getWidth();
    context.height = _format.size.getHeight();
    context.pix_fmt = AV_PIX_FMT_YUV420P;
    context.colorspace = AVCOL_SPC_SMPTE170M;
    context.framerate = _format.frameRate;
    context.time_base = av_inv_q(_format.frameRate);
    context.gop_size = kEndlessGroup;  // `put` asks for each key picture
    context.max_b_frames = _format.keyInterval == 1 ? 0 : _format.bPictures;
    context.bit_rate = _format.bitRate;
    context.rc_max_rate = _format.maximumBitRate;
    context.rc_buffer_size = std::min<std::int64_t>(_format.bufferBits, INT_MAX);
    context.thread_count = multipleThreads ? 0 : 1;
    if (const Size& ratio = _format.sampleAspectRatio; ratio.getWidth() && ratio.getHeight()) {
        av_reduce(&context.sample_aspect_ratio.num, &context.sample_aspect_ratio.den,
                  ratio.getWidth(), ratio.getHeight(), UINT16_MAX);
    }
    return configure(context) && plugins::open(context);
}

bool Encoding::setOption(const char* name, const std::string& value) {
    return av_opt_set(_context.get(), name, value.c_str(), AV_OPT_SEARCH_CHILDREN) == 0;
}

bool Encoding::put(const Image& image, std::optional<std::uint64_t> timestamp, ByteSpan insert) {
    AVFrame* frame = _preparer.prepare(image);
    if (!frame) return false;
    const bool isKey = _format.keyInterval > 0 && _nextNumber % _format.keyInterval == 0;
    frame->pict_type = isKey ? AV_PICTURE_TYPE_I : AV_PICTURE_TYPE_NONE;
    frame->pts = _nextNumber++;
    _inFlight[frame->pts] = {timestamp, Bytes(insert.begin(), insert.end())};
    return send(frame);
}

bool Encoding::finish() {
    return send(nullptr);
}

bool Encoding::send(const AVFrame* frame) {
    if (avcodec_send_frame(_context.get(), frame) < 0) return false;
    const Packet packet = makePacket();
    int status = 0;
    while ((status = avcodec_receive_packet(_context.get(), packet.get())) == 0) {
        const Attachments attachments = std::move(_inFlight[packet->pts]);
        _inFlight.erase(packet->pts);

        Bytes picture(packet->data, packet->data + packet->size);
        edit(picture, attachments.insert);
        if (!frame && _inFlight.empty()) append(picture, trailer());
        _receiver({std::move(picture), attachments.timestamp});
    }
    return status == AVERROR(EAGAIN) || status == AVERROR_EOF;
}

}  // namespace quarnel::plugins
