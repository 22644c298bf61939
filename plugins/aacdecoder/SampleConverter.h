#pragma once

#include "plugins/libav/Libav.h"
#include "quarnel/base/Audio.h"

struct SwrContext;

namespace quarnel::plugins {

/// Turns decoded frames, whose format may change on the way, into interleaved 16-bit samples.
class SampleConverter {
public:
    /// Replaces the format and the samples of `audio`, unless it fails.
    bool convert(const AVFrame& frame, int channels, int sampleRate, Audio& audio);

private:
    struct ResamplerDeleter {
        void operator()(SwrContext* resampler) const;
    };

    std::unique_ptr<SwrContext, ResamplerDeleter> _resampler;
};

}  // namespace quarnel::plugins
