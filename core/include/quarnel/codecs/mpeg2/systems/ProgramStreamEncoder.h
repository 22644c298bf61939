#pragma once

#include <cstdint>
#include <list>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/codecs/mpeg2/systems/PESPacket.h"
#include "quarnel/codecs/mpeg2/systems/ProgramStreamMap.h"

namespace quarnel::codecs::mpeg2 {

/// Appends the pieces of an MPEG-2 program stream (ISO/IEC 13818-1 clause 2.5.3) to `out`. Their
/// order, the clock and the rates are the caller's. Rates are in units of 50 bytes a second.
class QUARNEL_API ProgramStreamEncoder {
public:
    struct SystemHeaderStreamStruct {
        unsigned char streamID = 0;  ///< An entry below 0x80 is left out.
        bool bufferBoundScale = false;
        unsigned short bufferSizeBound = 0;  ///< 13 bits.
    };

    virtual ~ProgramStreamEncoder();

    bool initialize() { return _initialized = true; }
    /// The encoder keeps nothing between calls.
    void reset() {}

    /// `systemClockReference` is the 90 kHz base times 512, plus the 27 MHz extension.
    bool encodePackHeader(Buffer& out, std::uint64_t systemClockReference,
                          unsigned int programMuxRate, unsigned char stuffingLength);
    /// The audio bound is limited to 32 and the video bound to 16.
    bool encodeSystemHeader(Buffer& out, const std::list<SystemHeaderStreamStruct>& streams,
                            unsigned int rateBound, unsigned char audioBound, bool fixedFlag,
                            bool cspsFlag, bool systemAudioLockFlag, bool systemVideoLockFlag,
                            unsigned char videoBound);

    /// Writes the whole payload and rewinds it; false when the packet is not valid. An unbounded
    /// packet is given its length, and is split if it is too long for one.
    bool encode(PESPacket& packet, Buffer& out);
    /// Stops at the first failure.
    bool encode(std::list<PESPacket>& packets, Buffer& out);
    /// False before `initialize`, and when the map is longer than 1,024 bytes, which no reader
    /// takes.
    bool encode(const ProgramStreamMap& map, Buffer& out);
    bool endStream(Buffer& out);

private:
    bool _initialized = false;
};

}  // namespace quarnel::codecs::mpeg2
