#pragma once

#include "quarnel/codecs/mpeg2/systems/TransportDemultiplexer.h"

namespace quarnel::codecs::mpeg2 {

/// Demultiplexes an MPEG-2 transport stream (ISO/IEC 13818-1 clause 2.4).
///
/// An adaptation field is reported before the payload of its transport packet, and a table each
/// time it is repeated. Unbounded video comes as one `PESPacket` for each transport packet, and so
/// does what follows the stated end of other video, whose length some encoders give modulo 65536.
class QUARNEL_API TransportStreamDecoder : public TransportDemultiplexer {
public:
    TransportStreamDecoder();
    ~TransportStreamDecoder() override;

    /// The packets stay in the pool, all of them free.
    void reset() override;

private:
    bool take(std::span<const std::uint8_t> chunk) override;
    DecodeStatusEnum next(DecodedTypeEnum& type, unsigned short& pid,
                          std::uint64_t& offset) override;

    class Reader;
    std::unique_ptr<Reader> _reader;
};

}  // namespace quarnel::codecs::mpeg2
