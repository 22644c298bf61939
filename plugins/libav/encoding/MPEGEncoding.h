#pragma once

#include "plugins/libav/encoding/Encoding.h"

namespace quarnel::plugins {

/// What the MPEG-1, MPEG-2 and MPEG-4 encoders of libavcodec share.
class MPEGEncoding : public Encoding {
protected:
    /// `effort` runs from 0, the fastest, to 1.
    MPEGEncoding(const char* encoderName, const VideoFormat& format, std::int64_t minimumBitRate,
                 double effort);

    bool configure(AVCodecContext& context) override;

    /// How many bytes must follow the next picture to keep up the minimum bit rate. libavcodec can
    /// stuff by itself, but fails where the stuffing is much longer than the picture.
    std::size_t stuffingAfter(std::size_t pictureBytes);

private:
    std::int64_t _minimumBitRate;
    double _effort;
    double _bitsAhead = 0;  ///< Written beyond what the minimum rate has asked for so far.
};

}  // namespace quarnel::plugins
