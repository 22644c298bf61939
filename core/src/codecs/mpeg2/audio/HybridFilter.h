#pragma once

#include "core/src/codecs/mpeg2/audio/Spectrum.h"
#include "core/src/codecs/mpeg2/audio/SynthesisFilter.h"

namespace quarnel::codecs::mpeg2 {

/// Takes the frequency lines of one layer III channel to subband samples (ISO/IEC 11172-3,
/// 2.4.3.4.8 and 2.4.3.4.10).
class HybridFilter {
public:
    static constexpr unsigned int kSlots = kLines / kSubbands;
    using Slots = std::array<SubbandSamples, kSlots>;

    /// Uses `lines` as its workspace.
    void transform(const Granule& granule, Spectrum& lines, Slots& slots);

private:
    Slots _overlap = {};
};

}  // namespace quarnel::codecs::mpeg2
