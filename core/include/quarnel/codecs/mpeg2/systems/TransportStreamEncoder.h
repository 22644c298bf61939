#pragma once

#include <cstdint>
#include <map>
#include <span>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/codecs/mpeg2/systems/AdaptationField.h"
#include "quarnel/codecs/mpeg2/systems/PESPacket.h"
#include "quarnel/codecs/mpeg2/systems/ProgramAssociationTable.h"
#include "quarnel/codecs/mpeg2/systems/ProgramMapTable.h"

namespace quarnel::codecs::mpeg2 {

/// Cuts PES packets and tables into transport packets, which it appends to `out`. It keeps the
/// continuity counters; the order and the timing are the caller's. PIDs are taken modulo 8192.
///
/// Each `encode` is false for an item that is not valid, and for a table before `initialize`.
class QUARNEL_API TransportStreamEncoder {
public:
    bool initialize() { return _initialized = true; }
    /// Starts all continuity counters anew.
    void reset() { _counters.clear(); }

    /// Writes the header and the unread payload, and rewinds the payload.
    bool encode(PESPacket& packet, unsigned short pid, Buffer& out);
    /// With `field` in the first transport packet; the field is padded if the packet has room left.
    /// False when it leaves no room for data.
    bool encode(PESPacket& packet, AdaptationField& field, unsigned short pid, Buffer& out);
    /// A packet without payload, which `field` is padded to fill.
    bool encode(AdaptationField& field, unsigned short pid, Buffer& out);

    bool encode(const ProgramAssociationTable& table, Buffer& out);
    bool encode(const ProgramAssociationTable& table, unsigned char sectionNumber, Buffer& out);
    bool encode(const ProgramMapTable& table, unsigned short pid, Buffer& out);

    bool insertNullPackets(Buffer& out, unsigned int count);

private:
    using ByteSpan = std::span<const std::uint8_t>;

    bool encodePSI(Buffer& out, ByteSpan sections, unsigned short pid);
    bool encodeUnit(Buffer& out, ByteSpan data, unsigned short pid, AdaptationField* firstField);
    std::uint8_t takeCounter(unsigned short pid, bool hasPayload);

    bool _initialized = false;
    std::map<unsigned short, std::uint8_t> _counters;
};

}  // namespace quarnel::codecs::mpeg2
