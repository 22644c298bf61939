/*
 * Samples the camera metadata at a fixed step and keeps the ground corners, keyed by the time at
 * which their set was found. The first frame supplies the image size and the start time. A set
 * equal to the sighting before it is dropped, so data that stands still adds no entries.
 */
#include "Footprints.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "MetadataTrack.h"
#include "Require.h"
#include "Ticks.h"

using quarnel::gis::CameraMetadata;
using quarnel::gis::GeoCoordinate;

namespace {

/// What a set tells, and when that was measured. Later sets may repeat it.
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

}  // namespace

Footprints readFootprints(const std::string& path, FrameReader& frames) {
    constexpr std::int64_t kStep = kTicksPerSecond / 30;
    Footprints footprints;
    if (!frames.next()) return footprints;
    // Counted from the first frame, whose time need not be 0. With a start at 0, an end at 10 000
    // and steps of 3000 ticks, the loop looks at 0, 3000, 6000, 9000 and 12 000.
    const std::int64_t end =
        frames.time() + std::llround(frames.source().getDurationSeconds() * kTicksPerSecond);
    MetadataTrack metadata(path);
    std::optional<Sighting> previous;
    // The last step reaches the end, wherever that lies between two.
    for (std::int64_t time = frames.time(); time < end + kStep; time += kStep) {
        const CameraMetadata* camera = metadata.find(time);
        const auto corners = camera ? footprintOf(*camera, frames.image().getSize()) : std::nullopt;
        // A gap leaves `previous` as it is, so a set that merely repeats the one before the gap is
        // not added.
        if (!corners) continue;
        Sighting sighting{*corners};
        camera->getTimestamp(sighting.microseconds);
        if (!previous || !sighting.repeats(*previous)) footprints[metadata.foundTime()] = *corners;
        previous = sighting;
    }
    frames.rewind();
    warn("mosaic_video", metadata.describeOthers());
    return footprints;
}
