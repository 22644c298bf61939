#pragma once

#include "plugins/aacdecoder/ADTSFramer.h"
#include "plugins/aacdecoder/SampleConverter.h"

namespace quarnel::plugins {

/// Decodes one AAC stream through libavcodec.
class AACStream {
public:
    /// Describes a stream without headers.
    struct RawFormat {
        bool mainProfile;
        unsigned int sampleRate;
        unsigned int channels;
    };

    struct Options {
        int mostChannels;  ///< 0 for no limit.
        bool highEfficiency;
        std::optional<RawFormat> raw;
    };

    explicit AACStream(const Options& options);

    void append(ByteSpan chunk);
    /// False when more input is needed.
    bool next(Audio& audio);

private:
    bool sendNextPacket();
    bool deliver(const AVFrame& frame, Audio& audio);

    Options _options;
    CodecContext _decoder;  ///< Null when the raw format is impossible.
    ADTSFramer _framer;
    Bytes _rawBlocks;
    unsigned int _coreSampleRate = 0;
    SampleConverter _converter;
};

}  // namespace quarnel::plugins
