#include "Footprints.h"

#include <algorithm>
#include <optional>

#include "FrameReader.h"
#include "MetadataTrack.h"
#include "Require.h"

using quarnel::gis::CameraMetadata;
using quarnel::gis::GeoCoordinate;

namespace {

/// What a frame was told, and when that was measured.
struct Sighting {
    Corners corners;
    std::uint64_t microseconds = 0;

    bool repeats(const Sighting& other) const {
        const auto isSame = [](const GeoCoordinate& a, const GeoCoordinate& b) {
            return a.getLatitude() == b.getLatitude() && a.getLongitude() == b.getLongitude();
        };
        return microseconds == other.microseconds &&
               std::ranges::equal(corners, other.corners, isSame);
    }
};

std::map<std::uint64_t, Sighting> pairWithFrames(const std::string& path, const Program& program,
                                                 const quarnel::Size& frameSize) {
    std::map<std::uint64_t, Sighting> sightings;
    TransportFile file(path);
    MetadataTrack metadata(path, program);
    Timeline timeline;
    std::optional<std::uint64_t> clockAtZero;
    while (const auto packet = file.next()) {
        if (packet->pid != program.videoPID) continue;
        const Place place{packet->offset, packet->pts(), timeline.follow(*packet)};
        if (!place.time) continue;
        if (!clockAtZero) clockAtZero = *place.pts - *place.time;

        const CameraMetadata* camera = metadata.find(place);
        if (const auto corners = camera ? footprintOf(*camera, frameSize) : std::nullopt) {
            Sighting& sighting = sightings[*clockAtZero + *place.time] = {*corners};
            camera->getTimestamp(sighting.microseconds);
        }
    }
    warn("mosaic_video", metadata.describeOthers());
    return sightings;
}

}  // namespace

Footprints readFootprints(const std::string& path, const Program& program) {
    FrameReader frames(path, program);
    if (!frames.next()) return {};

    Footprints footprints;
    std::optional<Sighting> previous;
    for (const auto& [time, sighting] : pairWithFrames(path, program, frames.image().getSize())) {
        if (!previous || !sighting.repeats(*previous)) footprints[time] = sighting.corners;
        previous = sighting;
    }
    return footprints;
}
