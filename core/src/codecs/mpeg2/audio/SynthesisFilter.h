#pragma once

#include "core/src/codecs/mpeg2/audio/FilterKernels.h"

namespace quarnel::codecs::mpeg2 {

/// The polyphase synthesis filter bank of one channel (ISO/IEC 11172-3, figure 3-A.2).
class SynthesisFilter {
public:
    /// Full scale is 1. The 32 samples go to every `stride`th place of `sound`.
    void synthesize(const SubbandSamples& subbands, std::int16_t* sound, std::size_t stride);

private:
    static constexpr unsigned int kTaps = 16;

    SubbandSamples _history[kTaps][2] = {};  ///< The standard's V, as a ring.
    unsigned int _newest = 0;
};

}  // namespace quarnel::codecs::mpeg2
