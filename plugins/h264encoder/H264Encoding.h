#pragma once

#include "plugins/libav/encoding/Encoding.h"
#include "quarnel/codecs/h264/SEIMessage.h"

namespace quarnel::plugins {

/// H.264 through libx264.
class H264Encoding : public Encoding {
public:
    static constexpr unsigned int kHighestPerformanceLevel = 15;

    struct Options {
        unsigned int profile;  ///< 0 for baseline, 1 for main, 2 for high.
        unsigned int level;
        unsigned int performanceLevel;
        bool constantBitRate;
        bool fixedFrameRate;
        bool lowDelay;
    };

    H264Encoding(const VideoFormat& format, const Options& options)
        : Encoding("libx264", format), _options(options) {}

    /// An SEI NAL unit with its start code, to be given to `put`.
    static Bytes makeUnit(const codecs::h264::SEIMessage& message);

private:
    bool configure(AVCodecContext& context) override;
    void edit(Bytes& picture, ByteSpan insert) override;

    Options _options;
};

}  // namespace quarnel::plugins
