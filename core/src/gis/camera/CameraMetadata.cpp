/*
 * Checks and stores what is known about a camera, such as its angles, fields of view and
 * covariance, with a flag per field that tells whether it is set. Turns of the camera go through
 * rotation matrices: getAttitude() builds one from the angles, other rotations are multiplied in,
 * and setAttitude() stores the result through the angle setters here.
 */
#include "quarnel/gis/CameraMetadata.h"

#include "core/src/gis/camera/Attitude.h"
#include "core/src/gis/coordinates/Angles.h"

namespace quarnel::gis {

bool CameraMetadata::isCameraPoseSet() const {
    return isCameraLocationSet() && isCameraAzimuthAngleSet() && isCameraElevationAngleSet() &&
           isCameraRollAngleSet() && isFOVHorizontalSet() && isFOVVerticalSet();
}

bool CameraMetadata::areFourCornersSet(bool includeCenter) const {
    return isImageUpperLeftSet() && isImageUpperRightSet() && isImageLowerRightSet() &&
           isImageLowerLeftSet() && (!includeCenter || isImageCenterSet());
}

void CameraMetadata::clear(FieldEnum field) {
    // Only the flag goes; the value stays in its member. The test keeps a bad number from indexing
    // outside _isSet.
    if (isField(field)) _isSet[field] = false;
}

bool CameraMetadata::setFOVHorizontal(double angle) {
    if (!isWithin(angle, 0, 360)) return false;
    store(FOV_HORIZONTAL, _fovHorizontal, angle);
    return true;
}

bool CameraMetadata::setFOVVertical(double angle) {
    if (!isWithin(angle, 0, 360)) return false;
    store(FOV_VERTICAL, _fovVertical, angle);
    return true;
}

double CameraMetadata::guessDisplayAspectRatio(const Size& size) {
    constexpr double kStandard = 4.0 / 3, kWide = 16.0 / 9, kWidestStandardFrame = 1.6;
    if (size.getWidth() == 0 || size.getHeight() == 0) return kStandard;
    const double shape = static_cast<double>(size.getWidth()) / size.getHeight();
    switch (size.getHeight()) {
        // Broadcast formats, whose pixels need not be square.
        case 720:
        case 1080:
        // Here the height decides, whatever the width: 1440 x 1080 counts as 16:9, not 4:3.
        case 1088: return kWide;
        case 240:
        case 288:
        case 480:
        case 486:
        // 720 x 576 has a shape of 1.25 and counts as 4:3, while 854 x 480 is wide enough to keep
        // its own 1.78.
        case 576: return shape > kWidestStandardFrame ? shape : kStandard;
        default: return shape;
    }
}

void CameraMetadata::setCameraAzimuthAngle(double angle) {
    // The result lies in [0, 360]: 725 becomes 5 and -90 becomes 270, while 360 stays and -360
    // becomes 360.
    if (angle > 360) angle = std::fmod(angle, 360);
    if (angle < 0) angle = 360 - std::fmod(-angle, 360);
    store(CAMERA_AZIMUTH_ANGLE, _azimuth, angle);
}

void CameraMetadata::setCameraElevationAngle(double angle) {
    store(CAMERA_ELEVATION_ANGLE, _elevation, wrapTo180(angle));
}

void CameraMetadata::setCameraRollAngle(double angle) {
    store(CAMERA_ROLL_ANGLE, _roll, wrapTo180(angle));
}

bool CameraMetadata::setCameraRotationFromRelativeAngles(
    double relativeAzimuth, double relativeElevation, double relativeRoll, double platformHeading,
    double platformPitch, double platformRoll) {
    const Matrix<double> platform = rotationOf(platformHeading, platformPitch, platformRoll);
    const Matrix<double> sensor = rotationOf(relativeAzimuth, relativeElevation, relativeRoll);
    // The product reads from the right: sensor to platform, then platform to north-east-down.
    return setAttitude(*this, platform * sensor);
}

bool CameraMetadata::getCameraRelativeAngles(double& relativeAzimuth, double& relativeElevation,
                                             double& relativeRoll, double platformHeading,
                                             double platformPitch, double platformRoll) const {
    if (!isCameraAzimuthAngleSet() || !isCameraElevationAngleSet()) return false;
    const Matrix<double> platform = rotationOf(platformHeading, platformPitch, platformRoll);
    // The transpose of a rotation is its inverse, so this takes out the platform's share that
    // setCameraRotationFromRelativeAngles() multiplies in.
    const Matrix<double> sensor = platform.transpose() * getAttitude(*this);
    if (!ConversionUtilities::convertRotationMatrixToHeadingPitchRoll(
            relativeAzimuth, relativeElevation, relativeRoll, sensor,
            ConversionUtilities::DEGREES)) {
        return false;
    }
    // Only the roll is moved to start at 0: -10 becomes 350.
    if (relativeRoll < 0) relativeRoll += 360;
    return true;
}

bool CameraMetadata::shiftFieldOfView(double horizontalFraction, double verticalFraction) {
    // A shift by nothing succeeds even without a pose.
    if (horizontalFraction == 0 && verticalFraction == 0) return true;
    if (!isCameraPoseSet()) return false;
    const Matrix<double> tilt = rotationOf(0, verticalFraction * _fovVertical, 0);
    const Matrix<double> pan = rotationOf(horizontalFraction * _fovHorizontal, 0, 0);
    // Factors on the right turn the camera about its own axes. A fraction of 0.5 in a field of 40
    // degrees is a turn of 20 degrees.
    return setAttitude(*this, getAttitude(*this) * tilt * pan);
}

bool CameraMetadata::setCameraCovariance(const Matrix<double>& covariance) {
    constexpr unsigned int kOrder = 7;
    if (covariance.getNumberOfRows() != kOrder || covariance.getNumberOfColumns() != kOrder) {
        return false;
    }
    for (unsigned int row = 0; row < kOrder; ++row) {
        // Written as a negation so that a value that is not a number is refused too.
        if (!(covariance(row, row) >= 0)) return false;
        // Starts past the diagonal, so each pair is compared once.
        for (unsigned int column = row + 1; column < kOrder; ++column) {
            if (covariance(row, column) != covariance(column, row)) return false;
        }
    }
    store(CAMERA_COVARIANCE, _covariance, covariance);
    return true;
}

}  // namespace quarnel::gis
