#pragma once

#include "plugins/support/Bytes.h"

namespace quarnel::plugins {

/// By sampling_frequency_index (ISO/IEC 14496-3 table 1.18).
inline constexpr unsigned int kAACSampleRates[] = {96000, 88200, 64000, 48000, 44100, 32000, 24000,
                                                   22050, 16000, 12000, 11025, 8000,  7350};

struct AACFrame {
    ByteSpan bytes;
    unsigned int coreSampleRate;
};

/// Finds the frames of an ADTS stream given in chunks of any size, and drops what lies between.
class ADTSFramer {
public:
    void append(ByteSpan chunk);
    /// Valid until the next `append`; empty when more input is needed.
    std::optional<AACFrame> next();

private:
    Bytes _bytes;
    std::size_t _position = 0;
    bool _inStep = false;  ///< A frame ended at the position.
};

}  // namespace quarnel::plugins
