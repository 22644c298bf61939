#pragma once

#include "plugins/libav/encoding/MPEGEncoding.h"

namespace quarnel::plugins {

/// MPEG-2 and MPEG-1 video through libavcodec.
class MPEG2Encoding : public MPEGEncoding {
public:
    struct Options {
        bool mpeg1;
        int profileIndication;
        int levelIndication;
        bool pal;
        unsigned int aspectRatioCode;
        std::int64_t minimumBitRate;
        double effort;
    };

    MPEG2Encoding(const VideoFormat& format, const Options& options);

    /// user_data() with its start code, to be given to `put`. Empty when `data` holds a start code.
    static Bytes makeUnit(ByteSpan data);

private:
    bool configure(AVCodecContext& context) override;
    void edit(Bytes& picture, ByteSpan insert) override;
    ByteSpan trailer() const override;

    Options _options;
};

}  // namespace quarnel::plugins
