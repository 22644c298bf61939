#pragma once

#include "quarnel/codecs/mpeg2/systems/TransportDemultiplexer.h"

namespace quarnel::codecs::mpeg2 {

/// Demultiplexes an MPEG-2 transport stream from its end: each chunk ends where the one before it
/// began.
///
/// PES packets come out by their beginnings, latest first, and so do the fragments of video.
/// An adaptation field is reported after the PES packet that it came with. At most 120,000
/// transport packets wait for their beginning or for `decode`; beyond that the latest are lost.
class QUARNEL_API TransportReverseStreamDecoder : public TransportDemultiplexer {
public:
    TransportReverseStreamDecoder();
    ~TransportReverseStreamDecoder() override;

    /// Replaces the list of PIDs that `read` discards.
    void ignorePIDs(const std::list<unsigned short>& pids);
    /// Also takes all packets out of the pool: `add` them again.
    void reset() override;

private:
    bool take(std::span<const std::uint8_t> chunk) override;
    DecodeStatusEnum next(DecodedTypeEnum& type, unsigned short& pid,
                          std::uint64_t& offset) override;

    class Reader;
    std::unique_ptr<Reader> _reader;
};

}  // namespace quarnel::codecs::mpeg2
