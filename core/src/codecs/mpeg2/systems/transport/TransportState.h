#pragma once

#include <map>
#include <optional>

#include "core/src/codecs/mpeg2/systems/transport/PacketPool.h"
#include "core/src/codecs/mpeg2/systems/transport/ProgramDirectory.h"
#include "quarnel/codecs/mpeg2/systems/AdaptationField.h"
#include "quarnel/codecs/mpeg2/systems/TransportDemultiplexer.h"

namespace quarnel::codecs::mpeg2 {

/// What a transport demultiplexer knows, whichever way it reads.
struct TransportState {
    /// The stream offset at the edge of the input that has been cut into packets.
    std::uint64_t baseOffset = 0;
    std::optional<std::uint16_t> singlePID;
    bool hasVideoLengths = true;
    PacketPool pool;
    ProgramDirectory directory;
    std::map<std::uint16_t, AdaptationField> adaptationFields;
    /// How often packets of elementary streams were missing, or marked as damaged.
    std::uint64_t losses = 0;

    bool passesSinglePID(std::uint16_t pid) const { return !singlePID || pid == *singlePID; }

    /// Keeps the packet's adaptation field; false when it has no sound one.
    bool readAdaptationField(TransportPacket packet) {
        if (!packet.hasAdaptationField()) return false;
        AdaptationField field;
        if (field.read(packet.afterHeader()) != ReadStatusEnum::COMPLETE) return false;
        adaptationFields[packet.pid()] = std::move(field);
        return true;
    }

    /// Some encoders give the length of video modulo 65536, so what lies behind it belongs to the
    /// packet as well.
    ReadStatusEnum readPayload(PESPacket& assembly, ByteSpan payload) const {
        ByteSpan rest = payload;
        ReadStatusEnum status = assembly.read(rest, hasVideoLengths);
        if (status == ReadStatusEnum::MALFORMED) {  // as when such a length ends within the header
            assembly.reset();
            status = assembly.read(rest = payload, /*hasVideoLengths*/ false);
        }
        if (status != ReadStatusEnum::COMPLETE || rest.empty()) return status;
        const bool isWhole = !assembly.isVideo() || appendBytes(*assembly.getPayload(), rest);
        return isWhole ? status : ReadStatusEnum::MALFORMED;
    }

    void forgetStream() {
        directory.forgetTables();
        adaptationFields.clear();
    }
};

/// For decoding: takes video as if it stated no length. Some encoders give that modulo 65536, and
/// what a loss leaves of a packet is of use.
void ignoreVideoLengths(TransportDemultiplexer& demultiplexer);
/// Those of all streams that pass the filters.
std::uint64_t countLosses(const TransportDemultiplexer& demultiplexer);

}  // namespace quarnel::codecs::mpeg2
