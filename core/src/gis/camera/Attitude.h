/*
 * Converts the three angles of a camera to a rotation matrix and back, so that callers can combine
 * turns by multiplying matrices.
 */
#pragma once

#include "quarnel/base/ConversionUtilities.h"
#include "quarnel/gis/CameraMetadata.h"

namespace quarnel::gis {

/// Rz(heading) Ry(pitch) Rx(roll), from degrees.
inline Matrix<double> rotationOf(double heading, double pitch, double roll) {
    Matrix<double> rotation;
    ConversionUtilities::convertHeadingPitchRollToRotationMatrix(rotation, heading, pitch, roll,
                                                                 ConversionUtilities::DEGREES);
    return rotation;
}

/// Turns camera vectors into north-east-down ones. An angle that is not set counts as 0.
inline Matrix<double> getAttitude(const CameraMetadata& camera) {
    // These zeros remain where a getter has nothing to write.
    double azimuth = 0, elevation = 0, roll = 0;
    camera.getCameraAzimuthAngle(azimuth);
    camera.getCameraElevationAngle(elevation);
    camera.getCameraRollAngle(roll);
    return rotationOf(azimuth, elevation, roll);
}

// Converts first and stores after, so the camera keeps its angles when the conversion fails. The
// camera's setters then bring each angle into their own range.
inline bool setAttitude(CameraMetadata& camera, const Matrix<double>& rotation) {
    double azimuth = 0, elevation = 0, roll = 0;
    if (!ConversionUtilities::convertRotationMatrixToHeadingPitchRoll(
            azimuth, elevation, roll, rotation, ConversionUtilities::DEGREES)) {
        return false;
    }
    camera.setCameraAzimuthAngle(azimuth);
    camera.setCameraElevationAngle(elevation);
    camera.setCameraRollAngle(roll);
    return true;
}

}  // namespace quarnel::gis
