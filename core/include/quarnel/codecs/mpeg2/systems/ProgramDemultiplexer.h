#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/codecs/mpeg2/systems/PESPacket.h"
#include "quarnel/codecs/mpeg2/systems/ProgramStreamMap.h"
#include "quarnel/codecs/mpeg2/systems/Status.h"

namespace quarnel::codecs::mpeg2 {

struct ProgramState;

/// What `ProgramStreamDecoder` and `ProgramReverseStreamDecoder` have in common.
///
/// `read` a chunk, cut anywhere, and call `decode` until it needs more data.
/// Pack headers, system headers and damaged data are skipped. For one thread at a time.
class QUARNEL_API ProgramDemultiplexer {
public:
    using DecodeStatusEnum = mpeg2::DecodeStatusEnum;
    static constexpr unsigned char END_CODE_ID = 0xB9;

    virtual ~ProgramDemultiplexer();

    bool initialize() { return true; }
    /// Forgets the input and the map, as needed after a seek. The base offset stays.
    virtual void reset();
    /// The stream offset of the first chunk's start or, in reverse, of its end.
    void setBaseOffset(std::uint64_t offset);

    /// False for a null pointer, or when memory runs out.
    bool read(const unsigned char* data, unsigned int length);
    /// Takes `length` bytes out of `data`; false, taking none, when it holds fewer.
    bool read(Buffer& data, unsigned int length);

    /// Lends the next packet until the next `decode` or `reset`; null unless `DECODED`. `offset` is
    /// that of its start code.
    DecodeStatusEnum decode(PESPacket*& packet, std::uint64_t& offset);
    DecodeStatusEnum decode(PESPacket*& packet);

    /// The sound map that was read last; false when there has been none.
    bool get(ProgramStreamMap& map) const;

protected:
    ProgramDemultiplexer();

    ProgramState& state() { return *_state; }

private:
    virtual bool wantsInput() const { return true; }
    virtual bool take(std::span<const std::uint8_t> chunk) = 0;
    /// Fills the state's packet; false when more input is needed.
    virtual bool next(std::uint64_t& offset) = 0;

    std::unique_ptr<ProgramState> _state;
};

}  // namespace quarnel::codecs::mpeg2
