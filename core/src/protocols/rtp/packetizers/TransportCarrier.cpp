/*
 * Finds times and starting points in a transport stream for its carriers. findStart() runs
 * findAccessPoint() forward for each enabled video and, where that fails, backward, then settles
 * on the earliest place needed.
 */
#include "core/src/protocols/rtp/packetizers/TransportCarrier.h"

#include <algorithm>

#include "core/src/codecs/mpeg2/systems/files/StartCodeScanner.h"
#include "core/src/protocols/rtp/H264Units.h"
#include "quarnel/protocols/rtp/MPEG2VideoPacketizer.h"

namespace quarnel::protocols::rtp {
namespace {

using codecs::DirectionEnum;

/// More than a group of pictures takes. A video that has no access point here is not searched on.
constexpr std::uint64_t kSearchReach = 64 << 20;

}  // namespace

std::optional<std::uint32_t> TransportCarrier::findTime(const File& file,
                                                        std::uint64_t offset) const {
    std::uint64_t pts, found;
    if (!file.getPTS(pts, found, offset, DirectionEnum::FORWARD)) return std::nullopt;
    // A PTS has 33 bits and an RTP timestamp 32, so the top bit is dropped; both count at 90 kHz
    // and the result wraps as RTP expects.
    return static_cast<std::uint32_t>(pts);
}

std::uint64_t TransportCarrier::findStart(const File& file, std::uint64_t offset) {
    std::uint64_t start = offset;
    for (Video& video : _videos) {
        // at() throws for an unknown name, so a video's stream must have been entered in `streams`
        // first.
        if (!streams.at(video.stream)) continue;
        const auto source = video.path.follow(
            codecs::ByteSource::open(file.getFilename(), file.isSlicedFile()), video.pid);
        if (findAccessPoint(source, video, offset, DirectionEnum::FORWARD)) continue;
        const auto last = findAccessPoint(source, video, offset, DirectionEnum::REVERSE);
        // The earliest need wins: from offset 1000, with last access points at 700 and 400 for two
        // videos that have none ahead, the start is 400. A video without any in reach leaves it
        // alone.
        start = std::min(start, last.value_or(offset));
    }
    return start;
}

std::optional<std::uint64_t> TransportCarrier::findAccessPoint(
    std::shared_ptr<codecs::ByteSource> source, const Video& video, std::uint64_t from,
    DirectionEnum direction) {
    codecs::StartCodeScanner scanner(std::move(source),
                                     codecs::Container{File::TRANSPORT_STREAM, video.pid},
                                     {.from = from, .direction = direction});
    // Bounds each direction separately. Running out of reach looks the same as finding nothing, so
    // findStart() then turns back.
    scanner.stopAfter(kSearchReach);
    while (const auto unit = scanner.next()) {
        const bool isAccessPoint =
            video.type == kH264Video ? nal::typeOf(unit->bytes) == nal::NALU::SEQUENCE_PARAMETER_SET
                                     : unit->code() == MPEG2VideoPacketizer::SEQUENCE_HEADER_CODE;
        if (isAccessPoint) return unit->offset;
    }
    return std::nullopt;
}

}  // namespace quarnel::protocols::rtp
