#pragma once

#include "core/src/codecs/stream/BufferBytes.h"
#include "quarnel/codecs/mpeg2/systems/Status.h"

namespace quarnel::codecs::mpeg2 {

/// The frame that all program-specific information shares (ISO/IEC 13818-1 clause 2.4.4).
struct TableSection {
    enum TableID : std::uint8_t { ProgramAssociation = 0, ProgramMap = 2 };

    TableID tableID;
    std::uint16_t owner = 0;  ///< transport_stream_id or program_number
    std::uint8_t version = 0;
    bool current = true;
    std::uint8_t number = 0;
    std::uint8_t lastNumber = 0;
    ByteSpan body = {};

    /// Reads a section of `tableID`, with a sound checksum, and drops it from `input`.
    ReadStatusEnum read(ByteSpan& input);
    /// False, appending nothing, when the body is too long.
    bool write(Bytes& out) const;
};

}  // namespace quarnel::codecs::mpeg2
