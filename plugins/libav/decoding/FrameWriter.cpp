/*
 * Brings a decoded frame into the pixel format that suits the image. The coding of the samples is
 * worked out first, and then decides the path: a YUV image gets 4:2:0 planes, made even and
 * recoded where needed, and any other gets BGR24 from the image's own conversion or from
 * libswscale. The scaler and the intermediate frame are kept between calls and overwritten by
 * later ones, so two threads must not share a writer.
 */
#include "plugins/libav/decoding/FrameWriter.h"

extern "C" {
#include <libavutil/imgutils.h>
#include <libavutil/pixdesc.h>
#include <libswscale/swscale.h>
}

#include <algorithm>
#include <array>

namespace quarnel::plugins {
namespace {

// A width of 1920 is 30 of these and is scaled straight into the image; 720 is no multiple and
// goes through the intermediate frame.
constexpr int kPixelsOfVector = 64;

/// The layout of the samples, without the range that some format names imply.
AVPixelFormat layoutOf(const AVFrame& frame) {
    // The J formats differ from the plain ones only in implying full range, which codingOf
    // recovers by comparing the result with the frame's own format.
    switch (frame.format) {
        case AV_PIX_FMT_YUVJ420P: return AV_PIX_FMT_YUV420P;
        case AV_PIX_FMT_YUVJ422P: return AV_PIX_FMT_YUV422P;
        case AV_PIX_FMT_YUVJ444P: return AV_PIX_FMT_YUV444P;
        default: return static_cast<AVPixelFormat>(frame.format);
    }
}

/// Of RGB frames, what libswscale makes of them.
yuv::Coding codingOf(const AVFrame& frame) {
    if (av_pix_fmt_desc_get(layoutOf(frame))->flags & AV_PIX_FMT_FLAG_RGB) return {};
    const bool isFullRange =
        frame.color_range == AVCOL_RANGE_JPEG || layoutOf(frame) != frame.format;
    return yuv::Coding::of(frame.colorspace, isFullRange, frame.width, frame.height);
}

/// A 4:2:0 frame with its last column and row repeated where their numbers are odd, as `YUV420`
/// images need it.
Frame makeEven(const AVFrame& frame) {
    // Rounds up to even numbers: 5 x 3 becomes 6 x 4.
    Frame even =
        makeFrame(AV_PIX_FMT_YUV420P, (frame.width + 1) / 2 * 2, (frame.height + 1) / 2 * 2);
    for (int plane = 0; plane < 3; ++plane) {
        // Chroma sizes round up, so a width of 5 has 3 chroma samples, just what a width of 6
        // needs. Only luma is left to be extended.
        const int step = plane == 0 ? 1 : 2;
        av_image_copy_plane(even->data[plane], even->linesize[plane], frame.data[plane],
                            frame.linesize[plane], (frame.width + step - 1) / step,
                            (frame.height + step - 1) / step);
    }
    const auto row = [&](int y) { return even->data[0] + std::ptrdiff_t{y} * even->linesize[0]; };
    if (even->width > frame.width) {
        for (int y = 0; y < frame.height; ++y) row(y)[frame.width] = row(y)[frame.width - 1];
    }
    // Comes after the columns, so that the repeated row includes the new corner sample.
    if (even->height > frame.height) {
        std::copy_n(row(frame.height - 1), even->width, row(frame.height));
    }
    return even;
}

void copyPlanes(const AVFrame& frame, Image& image) {
    for (unsigned int plane = 0; plane < image.getNumberOfPlanes(); ++plane) {
        // Plain division loses nothing: 4:2:0 frames have been made even before, and BGR24, which
        // may be odd, has a single plane.
        const int step = plane == 0 ? 1 : 2;
        av_image_copy_plane(image.getBaseAddress(plane), image.getStride(plane), frame.data[plane],
                            frame.linesize[plane], frame.width / step * image.getBytesPerPixel(),
                            frame.height / step);
    }
}

void convertPlanes(const AVFrame& frame, const yuv::Coding& coding, Image& image) {
    yuv::Planes<const std::uint8_t> from;
    yuv::Planes<std::uint8_t> to;
    for (int plane = 0; plane < 3; ++plane) {
        from.first[plane] = frame.data[plane];
        from.strides[plane] = frame.linesize[plane];
        to.first[plane] = image.getBaseAddress(plane);
        to.strides[plane] = image.getStride(plane);
    }
    yuv::StudioConverter(coding).convert(from, to, frame.width, frame.height, {1, 1});
}

}  // namespace

// Defined here because the header only declares SwsContext and does not include libswscale.
void FrameWriter::ScalerDeleter::operator()(SwsContext* scaler) const {
    sws_freeContext(scaler);
}

bool FrameWriter::write(const AVFrame& frame, Image& image) {
    const yuv::Coding coding = codingOf(frame);
    const bool isYUV420 = layoutOf(frame) == AV_PIX_FMT_YUV420P;
    if (image.isYUV()) {
        // Only sampling and depth change here, so the coding found above still describes the
        // converted frame.
        if (!isYUV420 && !convert(frame, coding, AV_PIX_FMT_YUV420P)) return false;
        const AVFrame& converted = isYUV420 ? frame : *_converted;
        const bool isEven = frame.width % 2 == 0 && frame.height % 2 == 0;
        // Owns the extended copy while samples refers to it.
        const Frame even = isEven ? nullptr : makeEven(converted);
        const AVFrame& samples = isEven ? converted : *even;
        if (!image.setParameters(Size(samples.width, samples.height), Image::YUV420,
                                 Image::TOP_LEFT)) {
            return false;
        }
        // Samples that are studio-range BT.601 already are copied unchanged; others are recoded on
        // the way.
        coding.isStudio601() ? copyPlanes(samples, image) : convertPlanes(samples, coding, image);
        return true;
    }
    const Size size(frame.width, frame.height);
    if (!image.setParameters(size, Image::BGR24, Image::TOP_LEFT)) return false;
    // The image's own conversion is used only for a frame that can pass for a YUV420 image as it
    // stands, in both coding and even size.
    if (isYUV420 && coding.isStudio601() && frame.width % 2 == 0 && frame.height % 2 == 0) {
        Image view;
        return wrapYUV420(frame, size, view) && view.convert(image, Image::BGR24);
    }
    // libswscale may write past the end of a row, unless that is a whole number of its vectors.
    if (frame.width % kPixelsOfVector == 0) {
        // libswscale looks at four entries even for a packed format; the other three stay null.
        const std::array<std::uint8_t*, 4> planes{image.getBaseAddress()};
        const std::array<int, 4> strides{static_cast<int>(image.getStride())};
        return scale(frame, coding, AV_PIX_FMT_BGR24, planes.data(), strides.data());
    }
    // The intermediate frame has padded rows, which take what is written past the end.
    if (!convert(frame, coding, AV_PIX_FMT_BGR24)) return false;
    copyPlanes(*_converted, image);
    return true;
}

bool FrameWriter::convert(const AVFrame& frame, const yuv::Coding& coding, AVPixelFormat format) {
    if (!_converted || _converted->width != frame.width || _converted->height != frame.height ||
        _converted->format != format) {
        _converted = makeFrame(format, frame.width, frame.height);
    }
    return scale(frame, coding, format, _converted->data, _converted->linesize);
}

bool FrameWriter::scale(const AVFrame& frame, const yuv::Coding& coding, AVPixelFormat format,
                        std::uint8_t* const planes[], const int strides[]) {
    const int width = frame.width;
    const int height = frame.height;
    // The old scaler is released first because libswscale either returns it or frees it. If the
    // handle still owned it, reset would free it a second time. Input and output have the same
    // size, so the filter resamples only chroma.
    _scaler.reset(sws_getCachedContext(_scaler.release(), width, height, layoutOf(frame), width,
                                       height, format, SWS_BICUBIC, nullptr, nullptr, nullptr));
    if (!_scaler) return false;
    constexpr int kUnity = 1 << 16;
    const int* matrix = sws_getCoefficients(coding.matrix);
    // YUV output stays in the range of the input, while BGR is always stretched to full range.
    const bool keepsRange = format != AV_PIX_FMT_BGR24;
    // Set on every call, since a reused scaler may have served a frame of another coding, and a
    // new one has defaults.
    sws_setColorspaceDetails(_scaler.get(), matrix, coding.isFullRange, matrix,
                             keepsRange ? coding.isFullRange : 1, 0, kUnity, kUnity);
    // Fewer rows than the full height count as a failure.
    return sws_scale(_scaler.get(), frame.data, frame.linesize, 0, height, planes, strides) ==
           height;
}

}  // namespace quarnel::plugins
