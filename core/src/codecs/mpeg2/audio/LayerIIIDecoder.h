#pragma once

#include "core/src/codecs/mpeg2/audio/AudioFrameDecoder.h"
#include "core/src/codecs/mpeg2/audio/HybridFilter.h"

namespace quarnel::codecs::mpeg2 {

/// Layer III (ISO/IEC 11172-3, 2.4.3.4). A frame's main data may begin in earlier frames, so the
/// first frames of a stream that is joined midway fail.
class LayerIIIDecoder final : public AudioFrameDecoder {
    struct SideInformation;

    bool decodeSubbands(const AudioFrameHeader& header,
                        std::span<const std::uint8_t> frame) override;
    void decodeGranule(const AudioFrameHeader& header, SideInformation& side, unsigned int index,
                       bytes::BitReader& bits);

    std::vector<std::uint8_t> _reservoir;  ///< Main data that no frame has used yet.
    HybridFilter _hybridFilters[kMaxChannels];
};

}  // namespace quarnel::codecs::mpeg2
