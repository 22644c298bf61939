#pragma once

#include "core/src/codecs/mpeg2/systems/StreamIDs.h"
#include "core/src/codecs/stream/ByteWindow.h"
#include "quarnel/codecs/mpeg2/systems/ProgramDemultiplexer.h"

namespace quarnel::codecs::mpeg2 {

constexpr std::size_t kLongestUnit = kUnitPrefixLength + kMaxUnitLength;

/// What the two directions of reading a program stream share.
struct ProgramState {
    ByteWindow input;
    std::uint64_t baseOffset = 0;  ///< Of the input's first byte.
    Buffer payload{kLongestUnit};
    PESPacket packet{&payload};
    std::optional<ProgramStreamMap> map;

    ReadStatusEnum readMap(ByteSpan& bytes) {
        ProgramStreamMap candidate;
        const ReadStatusEnum status = candidate.read(bytes);
        if (status == ReadStatusEnum::COMPLETE) map = std::move(candidate);
        return status;
    }
};

}  // namespace quarnel::codecs::mpeg2
