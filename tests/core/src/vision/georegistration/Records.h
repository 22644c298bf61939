/*
 * Converts camera metadata to a struct of plain numbers and back, so that tests can set or compare
 * single values without the setters and getters.
 */
#pragma once

#include <cmath>

#include "quarnel/gis/CameraMetadata.h"

namespace quarnel::vision {

/// Camera metadata as plain numbers. The fields of view suit 640 x 360 square pixels.
struct Pose {
    // The metadata counts in microseconds, so both conversions use a factor of 1e6.
    double seconds = 0;
    double latitude = 46.5, longitude = 7.5, altitude = 1500;
    double azimuth = 90, elevation = -50, roll = 0;
    // Square pixels tie the two angles together: 2 * atan(tan(10°) * 360 / 640) = 11.3285°.
    double horizontalFOV = 20, verticalFOV = 11.328524;

    static Pose of(const gis::CameraMetadata& md) {
        Pose pose;
        std::uint64_t time = 0;
        md.getTimestamp(time);
        pose.seconds = time / 1e6;
        gis::GeoCoordinate location;
        md.getCameraLocation(location);
        location.get(pose.latitude, pose.longitude, pose.altitude);
        md.getCameraAzimuthAngle(pose.azimuth);
        md.getCameraElevationAngle(pose.elevation);
        md.getCameraRollAngle(pose.roll);
        md.getFOVHorizontal(pose.horizontalFOV);
        md.getFOVVertical(pose.verticalFOV);
        return pose;
    }

    gis::CameraMetadata record() const {
        gis::CameraMetadata md;
        // Rounds to the nearest microsecond, since a product slightly below a whole number would
        // lose one if it were cut off.
        md.setTimestamp(std::llround(seconds * 1e6));
        md.setCameraLocation({latitude, longitude, altitude});
        md.setCameraAzimuthAngle(azimuth);
        md.setCameraElevationAngle(elevation);
        md.setCameraRollAngle(roll);
        md.setFOVHorizontal(horizontalFOV);
        md.setFOVVertical(verticalFOV);
        return md;
    }
};

}  // namespace quarnel::vision
