#pragma once

#include "libs/yuv/StudioConverter.h"
#include "plugins/libav/Libav.h"
#include "quarnel/image/Image.h"

struct SwsContext;

namespace quarnel::plugins {

/// Brings decoded frames of any sampling, depth and coding of colours into images.
class FrameWriter {
public:
    /// Gives `YUV420` to an image in a YUV colour space, and `BGR24` to any other. The last column
    /// and row of a frame of odd size come twice in `YUV420`.
    bool write(const AVFrame& frame, Image& image);

private:
    struct ScalerDeleter {
        void operator()(SwsContext* scaler) const;
    };

    /// Into `_converted`. YUV keeps its coding.
    bool convert(const AVFrame& frame, const yuv::Coding& coding, AVPixelFormat format);
    bool scale(const AVFrame& frame, const yuv::Coding& coding, AVPixelFormat format,
               std::uint8_t* const planes[], const int strides[]);

    std::unique_ptr<SwsContext, ScalerDeleter> _scaler;
    Frame _converted;
};

}  // namespace quarnel::plugins
