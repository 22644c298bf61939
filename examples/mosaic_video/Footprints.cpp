#include "Footprints.h"

#include <quarnel/codecs/mpeg2/systems/SystemUtilities.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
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

/// Counts as `MPEG2TSVideoSource` does, for which joined recordings follow one another without the
/// leap that `Timeline` makes there.
class SourceClock {
public:
    SourceClock(const std::string& path, const Program& program) {
        require(_file.initialize(path, false) && _file.setVideoPID(program.videoPID), path,
                "its video has no times");
    }

    /// To be asked in file order, of packets with a time.
    std::uint64_t timestampOf(const Place& packet) {
        if (!_start) _start = *packet.pts;
        // One that overlaps the last by a little steps back as B pictures do.
        const bool mayBeNewRecording =
            !_last || *packet.time <= *_last || *packet.time - *_last >= Timeline::kReach;
        double seconds = 0;
        std::uint64_t offset = 0;
        if (mayBeNewRecording && _file.getSeconds(seconds, offset, packet.offset,
                                                  quarnel::codecs::DirectionEnum::FORWARD)) {
            _shift = std::llround(seconds * kTicksPerSecond) - *packet.time;
        }
        _last = packet.time;
        return *_start + *packet.time + _shift;
    }

private:
    quarnel::codecs::mpeg2::SystemUtilities _file;
    std::optional<std::uint64_t> _start;
    std::optional<std::int64_t> _last;
    std::int64_t _shift = 0;
};

std::map<std::uint64_t, Sighting> pairWithFrames(const std::string& path, const Program& program,
                                                 const quarnel::Size& frameSize) {
    std::map<std::uint64_t, Sighting> sightings;
    TransportFile file(path);
    MetadataTrack metadata(path, program);
    Timeline timeline;
    SourceClock clock(path, program);
    while (const auto packet = file.next()) {
        if (packet->pid != program.videoPID) continue;
        const Place place{packet->offset, packet->pts(), timeline.follow(*packet)};
        if (!place.time) continue;
        const std::uint64_t timestamp = clock.timestampOf(place);
        const CameraMetadata* camera = metadata.find(place);
        if (const auto corners = camera ? footprintOf(*camera, frameSize) : std::nullopt) {
            Sighting& sighting = sightings[timestamp] = {*corners};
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
