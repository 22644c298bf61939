/*
 * Makes up a scene for tests of tracking and structure: a flight along a formula, its cameras, and
 * the pixels at which they see a lattice of ground points. film projects the lattice through the
 * camera of a frame, pushes the visible points into the shared tracks, and returns them with their
 * true ground. Handles are remembered between calls, which is what joins the points of several
 * frames into tracks.
 */
#pragma once

#include <map>

#include "core/src/vision/georegistration/metadata/GeodesyUtils.h"
#include "libs/matching/trackset/TrackSet.h"
#include "libs/multiview/tmv_homogeneous.h"
#include "quarnel/gis/FourCorners.h"
#include "tests/core/src/gis/geodesy/Scene.h"
#include "tests/core/src/vision/georegistration/Records.h"

namespace quarnel::vision {

// Hills that are higher than those of the scene by an amount that a test may change at any time.
struct RaisedHills : gis::Hills {
    double metres = 80;
    bool getElevation(double& elevation, double latitude, double longitude, bool) override {
        elevation = at(latitude, longitude) + metres;
        return true;
    }
};

/// Exact feature tracks of a lattice of points on hills, seen from an aircraft that flies north.
class TrackedScene {
public:
    static constexpr int kWidth = 640, kHeight = 360;
    static constexpr double kFrameRate = 5;

    struct Sighting {
        tnl_vector_2 pixel;
        // The altitude counts from the geoid, as earthCentred expects.
        gis::GeoCoordinate ground;
    };

    TrackedScene() {
        geodesy.initialize(gis::kGeoidFolder, &hills);
        corners.initialize(&geodesy);
    }

    // Flies north at 2e-4 degrees, or some 22 m, a second, while the roll swings by one degree to
    // both sides.
    Pose poseAt(int frame) const {
        const double seconds = frame / kFrameRate;
        return {.seconds = seconds,
                .latitude = 46.5 + 2e-4 * seconds,
                .longitude = 7.5 + weave * std::sin(seconds / 4),
                .roll = std::sin(seconds / 3)};
    }

    tmv_camera cameraOf(const Pose& pose) const {
        tnl_matrix_3x3 K;
        tmv_camera P;
        GeodesyUtils(&geodesy).metadataToCamera(kWidth, kHeight, pose.record(), K, P);
        return K * P;
    }

    tnl_vector_3 earthCentred(const gis::GeoCoordinate& ground) const {
        return toVector(geodesy.convertGeodeticToECEF(ground, gis::Geodesy::GEOID));
    }

    /// Adds a frame to the tracks, and returns what it shows.
    std::vector<Sighting> film(int frame) {
        constexpr double kSpacing = 4e-4;
        const Pose pose = poseAt(frame);
        const tmv_camera camera = cameraOf(pose);
        std::vector<Sighting> sightings;
        std::vector<Tessel::TrackPoint> points;
        // Rows count from the equator, not from the aircraft, so that a point has the same row in
        // each frame. The latitude 46.5 lies at row 116250, and the rows in view move on by one in
        // ten frames.
        const int middle = static_cast<int>(pose.latitude / kSpacing);
        for (int row = middle - 8; row <= middle + 8; ++row) {
            // These columns lie 0.008 to 0.0164 degrees east of longitude 7.5, on the side to
            // which the camera looks.
            for (int column = 20; column < 42; ++column) {
                const double latitude = row * kSpacing, longitude = 7.5 + column * kSpacing;
                const gis::GeoCoordinate ground(latitude, longitude,
                                                gis::Hills::at(latitude, longitude));
                const tnl_vector_2 p = tmv_project(camera, earthCentred(ground));
                if (p.x() < 0 || p.x() > kWidth || p.y() < 0 || p.y() > kHeight) continue;
                // A point that leaves the image and returns finds its old handle here, and so goes
                // on with the same track unless cut was called in between.
                const auto [entry, isNew] = _handles.try_emplace({row, column});
                if (isNew) entry->second = tracks.newHandle();
                points.push_back({entry->second, float(p.x()), float(p.y())});
                sightings.push_back({p, ground});
            }
        }
        tracks.push(frame, points);
        return sightings;
    }

    /// No track goes on into the next frame.
    void cut() { _handles.clear(); }

    double weave = 0;  ///< By how many degrees the aircraft strays to both sides.
    // Declared ahead of the geodesy, which gets a pointer to it, and so destroyed after it.
    gis::Hills hills;
    gis::Geodesy geodesy;
    gis::FourCorners corners;
    Tessel::TrackSet tracks;

private:
    std::map<std::pair<int, int>, std::uint32_t> _handles;
};

}  // namespace quarnel::vision
