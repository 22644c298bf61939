#pragma once

#include <array>

namespace quarnel::codecs::mpeg2 {

constexpr unsigned int kSubbands = 32;

/// One time slot: a value for each subband, or the 32 samples of sound made from them.
using SubbandSamples = std::array<double, kSubbands>;

/// The polyphase synthesis filter bank of one channel (ISO/IEC 11172-3, figure 3-A.2).
class SynthesisFilter {
public:
    /// Full scale is 1.
    SubbandSamples synthesize(const SubbandSamples& subbands);

private:
    static constexpr unsigned int kTaps = 16;

    std::array<double, 2 * kSubbands> _history[kTaps] = {};  ///< The standard's V, as a ring.
    unsigned int _newest = 0;
};

}  // namespace quarnel::codecs::mpeg2
