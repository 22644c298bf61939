#include "plugins/libav/decoding/FrameWriter.h"

extern "C" {
#include <libavutil/imgutils.h>
#include <libswscale/swscale.h>
}

namespace quarnel::plugins {
namespace {

/// The layout of the samples, without the range that some format names imply.
AVPixelFormat layoutOf(const AVFrame& frame) {
    switch (frame.format) {
        case AV_PIX_FMT_YUVJ420P: return AV_PIX_FMT_YUV420P;
        case AV_PIX_FMT_YUVJ422P: return AV_PIX_FMT_YUV422P;
        case AV_PIX_FMT_YUVJ444P: return AV_PIX_FMT_YUV444P;
        default: return static_cast<AVPixelFormat>(frame.format);
    }
}

/// Whether the frame is what an `Image` means by `YUV420`.
bool isStudioYUV420(const AVFrame& frame) {
    const bool bt601 = frame.colorspace == AVCOL_SPC_UNSPECIFIED ||
                       frame.colorspace == AVCOL_SPC_BT470BG ||
                       frame.colorspace == AVCOL_SPC_SMPTE170M;
    return frame.format == AV_PIX_FMT_YUV420P && frame.color_range != AVCOL_RANGE_JPEG && bt601 &&
           frame.width % 2 == 0 && frame.height % 2 == 0;
}

void copyPlanes(const AVFrame& frame, Image& image) {
    for (unsigned int plane = 0; plane < image.getNumberOfPlanes(); ++plane) {
        const int step = plane == 0 ? 1 : 2;
        av_image_copy_plane(image.getBaseAddress(plane), image.getStride(plane), frame.data[plane],
                            frame.linesize[plane], frame.width / step * image.getBytesPerPixel(),
                            frame.height / step);
    }
}

}  // namespace

void FrameWriter::ScalerDeleter::operator()(SwsContext* scaler) const {
    sws_freeContext(scaler);
}

bool FrameWriter::write(const AVFrame& frame, Image& image) {
    const bool yuv = image.isYUV();
    const Size size(frame.width, frame.height);
    if (!image.setParameters(size, yuv ? Image::YUV420 : Image::BGR24, Image::TOP_LEFT)) {
        return false;
    }
    if (!yuv && isStudioYUV420(frame)) {
        Image view;
        return wrapYUV420(frame, size, view) && view.convert(image, Image::BGR24);
    }

    const AVPixelFormat wanted = yuv ? AV_PIX_FMT_YUV420P : AV_PIX_FMT_BGR24;
    const bool suits = layoutOf(frame) == wanted;
    if (!suits && !convert(frame, wanted)) return false;
    copyPlanes(suits ? frame : *_converted, image);
    return true;
}

bool FrameWriter::convert(const AVFrame& frame, AVPixelFormat format) {
    const int width = frame.width;
    const int height = frame.height;
    _scaler.reset(sws_getCachedContext(_scaler.release(), width, height, layoutOf(frame), width,
                                       height, format, SWS_BICUBIC, nullptr, nullptr, nullptr));
    if (!_scaler) return false;
    if (format == AV_PIX_FMT_BGR24) {
        constexpr int kUnity = 1 << 16;
        const int* matrix = sws_getCoefficients(frame.colorspace);
        sws_setColorspaceDetails(_scaler.get(), matrix, frame.color_range == AVCOL_RANGE_JPEG,
                                 matrix, 1, 0, kUnity, kUnity);
    }
    if (!_converted || _converted->width != width || _converted->height != height ||
        _converted->format != format) {
        _converted = makeFrame(format, width, height);
    }
    return sws_scale(_scaler.get(), frame.data, frame.linesize, 0, height, _converted->data,
                     _converted->linesize) == height;
}

}  // namespace quarnel::plugins
