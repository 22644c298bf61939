#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <span>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/codecs/mpeg2/systems/AdaptationField.h"
#include "quarnel/codecs/mpeg2/systems/PESPacket.h"
#include "quarnel/codecs/mpeg2/systems/ProgramAssociationTable.h"
#include "quarnel/codecs/mpeg2/systems/ProgramMapTable.h"
#include "quarnel/codecs/mpeg2/systems/Status.h"

namespace quarnel::codecs::mpeg2 {

struct TransportState;

/// What `TransportStreamDecoder` and `TransportReverseStreamDecoder` have in common.
///
/// `add` some packets. Then `read` a chunk, cut anywhere, and call `decode` until it needs more
/// data; each success names an item, which the matching `get` fetches. PES packets are assembled in
/// those that were added, and each must be given back with `markUnused`.
///
/// Damaged data is skipped, and so is a PES packet of which transport packets are missing, as their
/// counters tell. Scrambling is not examined.
/// For one thread at a time.
class QUARNEL_API TransportDemultiplexer {
public:
    using DecodeStatusEnum = mpeg2::DecodeStatusEnum;
    using DecodedTypeEnum = mpeg2::DecodedTypeEnum;

    virtual ~TransportDemultiplexer();

    bool initialize() { return true; }
    /// Forgets the input, the tables and the adaptation fields, as needed after a seek. The filters
    /// and the base offset stay.
    virtual void reset() = 0;
    /// The stream offset of the first chunk's start or, in reverse, of its end.
    void setBaseOffset(std::uint64_t offset);

    /// Lends a packet to the pool, which empties it; one without a payload buffer is ignored.
    /// Beyond 512 packets, the oldest that is still being assembled leaves the pool.
    void add(PESPacket* packet);
    void add(std::list<PESPacket*>* packets);
    /// False when a packet is not in the pool.
    bool remove(PESPacket* packet);
    bool remove(std::list<PESPacket*>* packets);
    /// Empties a packet and frees it for use; false when it is not in the pool.
    bool markUnused(PESPacket* packet);

    /// Discards every other PID, also those of the tables.
    void setSinglePID(unsigned short pid);
    void clearSinglePID();
    /// Discards the elementary streams that are not known to belong to this program.
    void setProgramNumber(unsigned short programNumber);
    void clearProgramNumber();

    /// False for a null pointer, or when memory runs out.
    bool read(const unsigned char* data, unsigned int length);
    /// Takes `length` bytes out of `data`; false, taking none, when it holds fewer.
    bool read(Buffer& data, unsigned int length);

    /// `offset` is that of the transport packet in which the item began: for every fragment of a
    /// video packet, the one with its header. In reverse it is set for PES packets only.
    DecodeStatusEnum decode(DecodedTypeEnum& type, unsigned short& pid, std::uint64_t& offset);
    DecodeStatusEnum decode(DecodedTypeEnum& type, unsigned short& pid);
    /// Passes over other items and fetches the next PES packet; null unless `DECODED`.
    DecodeStatusEnum decode(PESPacket*& packet, unsigned short& pid, std::uint64_t& offset);
    DecodeStatusEnum decode(PESPacket*& packet, unsigned short& pid);

    /// The oldest complete packet of `pid` that has not been given back.
    bool get(PESPacket*& packet, unsigned short pid) const;
    bool get(ProgramAssociationTable& table) const;
    bool get(ProgramMapTable& table, unsigned short programNumber) const;
    /// The program whose map table travels on `pid`; 0 for the network PID.
    bool getProgramNumber(unsigned short& programNumber, unsigned short pid) const;
    /// The last adaptation field of `pid`.
    bool get(AdaptationField& field, unsigned short pid) const;
    bool clearAdaptationField(unsigned short pid);

protected:
    TransportDemultiplexer();

    TransportState& state() { return *_state; }

private:
    friend void ignoreVideoLengths(TransportDemultiplexer& demultiplexer);
    friend std::uint64_t countLosses(const TransportDemultiplexer& demultiplexer);

    virtual bool take(std::span<const std::uint8_t> chunk) = 0;
    virtual DecodeStatusEnum next(DecodedTypeEnum& type, unsigned short& pid,
                                  std::uint64_t& offset) = 0;

    std::unique_ptr<TransportState> _state;
};

}  // namespace quarnel::codecs::mpeg2
