/*
 * Turns the corners of frames from degrees into metres on a local plane, then blends the two
 * entries around a given time. Entries keep the order of the samples, unsorted, and the lookup
 * bisects them, so samples must come in order of time.
 */
#include "core/src/vision/mosaic/video/layout/CornerTrack.h"

#include <algorithm>

#include "quarnel/gis/Geodesy.h"

namespace Tarrow {

using quarnel::gis::GeoCoordinate;
using quarnel::gis::Geodesy;

void BuildCornerTracks(double originLatitude, double originLongitude,
                       const std::vector<FrameCornerRecord>& samples, CornerTrack& track) {
    const GeoCoordinate origin(originLatitude, originLongitude, 0);
    track.clear();
    for (const FrameCornerRecord& sample : samples) {
        CornerTrackEntry& entry = track.emplace_back();
        entry.timestamp = sample.getTimestamp();
        // Corners skipped below keep this marker, since 0 would pass for the origin.
        entry.corners.fill(kUnknownPosition);
        for (const auto corner : FrameCornerRecord::kCorners) {
            double latitude = 0, longitude = 0;
            if (!sample.getCorner(corner, latitude, longitude)) continue;
            const auto local =
                Geodesy::convertEllipsoidGeodeticToENU(origin, {latitude, longitude, 0});
            entry.corners[2 * corner] = local.getX();
            // The plane's y runs north, so a corner 30 m north is stored as -30.
            entry.corners[2 * corner + 1] = -local.getY();
        }
    }
}

bool InterpolateCornerTrack(const CornerTrack& track, Ticks timestamp, GroundCorners& corners) {
    if (track.empty() || isEarlier(timestamp, track.front().timestamp) ||
        isEarlier(track.back().timestamp, timestamp)) {
        return false;
    }
    // A single entry can only match here, so the search below has at least two.
    for (const CornerTrackEntry* end : {&track.front(), &track.back()}) {
        if (end->timestamp != timestamp) continue;
        corners = end->corners;
        return true;
    }

    // The ends enclose the time, so bisection stays between them even in a track out of order.
    const auto later = std::ranges::lower_bound(track.begin() + 1, track.end() - 1, timestamp,
                                                isEarlier, &CornerTrackEntry::timestamp);
    const auto earlier = later - 1;
    // The earlier entry's share: at 175 between 100 and 200, h is 25 / 100 = 0.25.
    const double h = static_cast<double>(later->timestamp - timestamp) /
                     static_cast<double>(later->timestamp - earlier->timestamp);
    std::ranges::transform(later->corners, earlier->corners, corners.begin(), [h](auto a, auto b) {
        // Blended with a real position, the marker would no longer equal itself and would pass for
        // a distance.
        return a == kUnknownPosition || b == kUnknownPosition ? kUnknownPosition
                                                              : (1 - h) * a + h * b;
    });
    return true;
}

}  // namespace Tarrow
