/*
 * Runs a whole stream through a demultiplexer in chunks of random size and keeps what tests
 * compare of each packet. `feed` holds the loop for both kinds of stream and, after each chunk,
 * calls a drain that files the packets by PID or stream id. Reverse decoders get the chunks from
 * the end of the stream backwards, and their lists are turned round at last, so both directions
 * give equal results.
 */
#include "tests/core/src/codecs/mpeg2/systems/Demultiplexing.h"

#include <gtest/gtest.h>
#include <algorithm>
#include <deque>

#include "quarnel/codecs/mpeg2/systems/ProgramReverseStreamDecoder.h"
#include "quarnel/codecs/mpeg2/systems/TransportReverseStreamDecoder.h"
#include "tests/support/Mutator.h"

namespace quarnel::codecs::mpeg2 {
namespace {

// Copies the payload, since the packet may go back to the pool right after. An absent timestamp
// stays empty, which differs from 0.
Delivery record(const PESPacket& packet, std::uint64_t offset) {
    Delivery delivery{offset, {}, {}, storedBytes(*packet.getPayload())};
    if (packet.hasPresentationTimestamp()) delivery.pts = packet.getPresentationTimestamp();
    if (packet.hasDecodingTimestamp()) delivery.dts = packet.getDecodingTimestamp();
    return delivery;
}

template <class Decoder, class Drain>
Deliveries feed(Decoder& decoder, bool reverse, ByteSpan stream, std::size_t longestChunk,
                Drain drain) {
    Deliveries deliveries;
    // Must come before the loop shrinks `stream`. Going backwards, the decoder starts from the
    // end, and so reports the same offsets as going forwards.
    decoder.setBaseOffset(reverse ? stream.size() : 0);
    for (test::Mutator random(stream.size()); !stream.empty();) {
        const std::size_t size = std::min(1 + random.below(longestChunk), stream.size());
        // Bytes within a chunk keep their order: of 10 bytes in chunks of 4 and 6, reverse reads 6
        // to 9, then 0 to 5.
        Filled chunk(reverse ? stream.last(size) : stream.first(size));
        stream = reverse ? stream.first(stream.size() - size) : stream.subspan(size);
        EXPECT_TRUE(decoder.read(chunk, size));
        drain(deliveries);
    }
    if (reverse) {
        for (auto& [id, packets] : deliveries) std::ranges::reverse(packets);
    }
    return deliveries;
}

}  // namespace

Deliveries demultiplex(TransportDemultiplexer& decoder, ByteSpan stream, std::size_t longestChunk) {
    // A deque leaves its elements in place as it grows, so the pointers given to the decoder stay
    // valid.
    std::deque<Buffer> payloads;
    std::deque<PESPacket> pool;
    const auto drain = [&](Deliveries& deliveries) {
        PESPacket* packet = nullptr;
        unsigned short pid = 0;
        std::uint64_t offset = 0;
        while (decoder.decode(packet, pid, offset) != DecodeStatusEnum::NEED_MORE_DATA) {
            if (packet) {
                deliveries[pid].push_back(record(*packet, offset));
                EXPECT_TRUE(decoder.markUnused(packet));
            } else {
                // No packet came with the status, so the decoder wants another for its pool.
                decoder.add(&pool.emplace_back(&payloads.emplace_back()));
            }
        }
    };
    const bool reverse = dynamic_cast<TransportReverseStreamDecoder*>(&decoder);
    Deliveries deliveries = feed(decoder, reverse, stream, longestChunk, drain);
    // The caller keeps the decoder, which must not hold pointers to packets that end with this
    // function.
    for (PESPacket& packet : pool) decoder.remove(&packet);
    return deliveries;
}

Deliveries demultiplex(ProgramDemultiplexer& decoder, ByteSpan stream, std::size_t longestChunk) {
    const bool reverse = dynamic_cast<ProgramReverseStreamDecoder*>(&decoder);
    return feed(decoder, reverse, stream, longestChunk, [&](Deliveries& deliveries) {
        PESPacket* packet = nullptr;
        for (std::uint64_t offset = 0;
             decoder.decode(packet, offset) == DecodeStatusEnum::DECODED;) {
            deliveries[packet->getStreamID()].push_back(record(*packet, offset));
        }
    });
}

Bytes joinPayloads(const std::vector<Delivery>& deliveries) {
    Bytes joined;
    for (const Delivery& each : deliveries) {
        joined.insert(joined.end(), each.payload.begin(), each.payload.end());
    }
    return joined;
}

Filled::Filled(std::string_view hex) : Filled(test::fromHex(hex)) {}

std::string takeHex(Buffer& buffer) {
    return test::toHex(takeUnreadBytes(buffer));
}

}  // namespace quarnel::codecs::mpeg2
