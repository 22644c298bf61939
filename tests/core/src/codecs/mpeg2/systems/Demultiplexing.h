#pragma once

#include <map>
#include <optional>
#include <string>

#include "core/src/codecs/stream/BufferBytes.h"
#include "quarnel/codecs/mpeg2/systems/ProgramDemultiplexer.h"
#include "quarnel/codecs/mpeg2/systems/TransportDemultiplexer.h"

namespace quarnel::codecs::mpeg2 {

/// What a test keeps of a delivered packet.
struct Delivery {
    std::uint64_t offset;
    std::optional<std::int64_t> pts;
    std::optional<std::int64_t> dts;
    Bytes payload;

    bool operator==(const Delivery&) const = default;
};

/// By PID or by stream id, each in stream order.
using Deliveries = std::map<int, std::vector<Delivery>>;

/// Both feed `stream` in random chunks of up to `longestChunk` bytes. The transport demultiplexer
/// starts with an empty pool, and is left with one.
Deliveries demultiplex(TransportDemultiplexer& decoder, ByteSpan stream,
                       std::size_t longestChunk = 3000);
Deliveries demultiplex(ProgramDemultiplexer& decoder, ByteSpan stream,
                       std::size_t longestChunk = 3000);

template <class Decoder>
Deliveries demultiplex(ByteSpan stream, std::size_t longestChunk = 3000) {
    Decoder decoder;
    return demultiplex(decoder, stream, longestChunk);
}

Bytes joinPayloads(const std::vector<Delivery>& deliveries);

/// A buffer that starts with some contents.
struct Filled : Buffer {
    explicit Filled(ByteSpan bytes) { appendBytes(*this, bytes); }
    explicit Filled(std::string_view hex);
};

/// Takes the unread bytes.
std::string takeHex(Buffer& buffer);

}  // namespace quarnel::codecs::mpeg2
