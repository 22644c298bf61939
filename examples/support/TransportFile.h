#pragma once

#include <quarnel/base/Buffer.h>
#include <quarnel/codecs/mpeg2/systems/PESPacket.h>
#include <quarnel/codecs/mpeg2/systems/TransportStreamDecoder.h>

#include <cstdint>
#include <cstdio>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <vector>

/// A PES packet, or a fragment of a long video one, and where it was found.
struct Packet {
    const quarnel::codecs::mpeg2::PESPacket* pes = nullptr;
    unsigned short pid = 0;
    std::uint64_t offset = 0;  ///< The same for all fragments.

    quarnel::Buffer& payload() const { return *pes->getPayload(); }
    std::optional<std::uint64_t> pts() const {
        if (!pes->hasPresentationTimestamp()) return std::nullopt;
        return pes->getPresentationTimestamp();
    }
};

/// One pass over the packets of a transport stream file. Throws when the file cannot be read.
class TransportFile {
public:
    explicit TransportFile(const std::string& path);

    /// The packet lasts until the next call; nothing at the end.
    std::optional<Packet> next();

    /// Holds the tables that have gone by.
    const quarnel::codecs::mpeg2::TransportStreamDecoder& tables() const { return _demultiplexer; }

private:
    bool readChunk();

    std::string _path;
    std::unique_ptr<std::FILE, int (*)(std::FILE*)> _file;
    std::vector<unsigned char> _chunk;
    std::deque<quarnel::Buffer> _payloads;
    std::deque<quarnel::codecs::mpeg2::PESPacket> _pool;
    quarnel::codecs::mpeg2::PESPacket* _lent = nullptr;
    quarnel::codecs::mpeg2::TransportStreamDecoder _demultiplexer;
};
