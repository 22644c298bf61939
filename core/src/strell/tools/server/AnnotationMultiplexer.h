#pragma once

#include <optional>
#include <vector>

#include "core/src/codecs/stream/BufferBytes.h"
#include "quarnel/codecs/mpeg2/systems/ProgramMapTable.h"
#include "quarnel/codecs/mpeg2/systems/TransportStreamDecoder.h"
#include "quarnel/codecs/mpeg2/systems/TransportStreamEncoder.h"
#include "quarnel/strell/database/AnnotationDeliverer.h"

namespace quarnel::strell::tools {

/// The first position from `from` on at which two transport packets follow each other.
std::optional<std::size_t> synchronize(codecs::ByteSpan block, std::size_t from);

/// Puts annotation media into a transport stream, as private PES packets on PIDs of their own, and
/// announces those in the map of the first program.
class AnnotationMultiplexer {
public:
    /// Where a delivery stands.
    struct Position {
        unsigned long long offset;
        MediaSource::DirectionEnum direction;
        std::uint64_t pts;
        unsigned int byteRate;
    };

    /// Each deliverer, which is borrowed and may be null, has the PID of its index.
    AnnotationMultiplexer(std::vector<AnnotationDeliverer*> deliverers,
                          std::vector<unsigned short> pids)
        : _deliverers(std::move(deliverers)), _pids(std::move(pids)) {}

    bool hasDeliverers() const { return !_deliverers.empty(); }
    /// The text for the log, where it fails.
    std::optional<std::string> initialize();
    void setArchive(const ArchiveInformation& archive);
    /// Starts over after a change of direction.
    void turn();

    /// Appends the block, with the annotations that are due. Returns how much of it is used up;
    /// what is left is a part of a packet, at its end or, in reverse, at its start.
    std::size_t multiplex(codecs::ByteSpan block, const Position& position, Buffer& out);
    /// How many of the bytes appended last were annotations.
    unsigned int getInsertedLength() const { return _insertedLength; }

private:
    struct Announcement {
        unsigned short pid;
        codecs::mpeg2::ProgramMapTable table;
    };

    /// What has happened since the archive began or turned.
    struct Progress {
        unsigned long long lastOffset;
        unsigned long long bytesSinceStatus = 0;
        unsigned int statusLength = 0;  ///< Of the last one.
    };

    std::size_t copyPackets(codecs::ByteSpan bytes, Buffer& out);
    bool completesMap(codecs::ByteSpan packet);
    void updatePMT();
    void insertAnnotations(std::size_t blockLength, const Position& position, Buffer& out);
    void fetch(AnnotationDeliverer& deliverer, const Position& position, bool withStatus);
    void encodeAnnotation(unsigned short pid, const Position& position, Buffer& out);

    const std::vector<AnnotationDeliverer*> _deliverers;
    const std::vector<unsigned short> _pids;
    codecs::mpeg2::TransportStreamDecoder _tables;
    codecs::mpeg2::TransportStreamEncoder _encoder;
    std::optional<Announcement> _announcement;
    std::optional<Progress> _progress;
    unsigned int _insertedLength = 0;
    Buffer _media;
    std::vector<unsigned int> _blockLengths;  ///< Of those in `_media`.
    Buffer _payload{65536};
};

}  // namespace quarnel::strell::tools
