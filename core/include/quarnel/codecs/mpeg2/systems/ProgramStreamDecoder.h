#pragma once

#include <optional>

#include "quarnel/codecs/mpeg2/systems/ProgramDemultiplexer.h"

namespace quarnel::codecs::mpeg2 {

/// Cuts an MPEG-2 program stream or an MPEG-1 system stream into its PES packets.
class QUARNEL_API ProgramStreamDecoder : public ProgramDemultiplexer {
public:
    void reset() override;

private:
    bool take(std::span<const std::uint8_t> chunk) override;
    bool next(std::uint64_t& offset) override;
    bool seekPacket();
    void advance(std::size_t count);

    /// Where the packet that is being read began.
    std::optional<std::uint64_t> _packetOffset;
};

}  // namespace quarnel::codecs::mpeg2
