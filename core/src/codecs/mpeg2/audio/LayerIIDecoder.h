#pragma once

#include "core/src/codecs/mpeg2/audio/AudioFrameDecoder.h"

namespace quarnel::codecs::mpeg2 {

/// Layer II (ISO/IEC 11172-3, 2.4.3.3). Bits that a frame lacks read as zeros.
class LayerIIDecoder final : public AudioFrameDecoder {
    bool decodeSubbands(const AudioFrameHeader& header,
                        std::span<const std::uint8_t> frame) override;
};

}  // namespace quarnel::codecs::mpeg2
