#pragma once

#include "core/src/codecs/mpeg2/audio/Granule.h"

namespace quarnel::codecs::mpeg2 {

/// A granule's frequency lines, in the order of its scale factor bands.
using Spectrum = std::array<double, kLines>;

/// Decodes and requantises the lines, which lie between `bits` and the bit position `end`.
void readSpectrum(bytes::BitReader bits, std::size_t end, const Granule& granule, Spectrum& lines);

/// Turns the two channels of a joint stereo frame into left and right. `rightGranule` holds the
/// intensity positions.
void separateChannels(const AudioFrameHeader& header, const Granule& rightGranule, Spectrum& left,
                      Spectrum& right);

bool usesIntensityStereo(const AudioFrameHeader& header);

}  // namespace quarnel::codecs::mpeg2
