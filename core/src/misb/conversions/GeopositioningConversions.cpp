// The geopositioning set to and from a camera.

#include <array>
#include <numbers>

#include "core/src/misb/conversions/Handover.h"
#include "quarnel/misb/GeopositioningMetadata.h"

namespace quarnel::misb {
namespace {

using Camera = gis::CameraMetadata;
using Set = GeopositioningMetadata;

// The set counts angles in half circles: 90 degrees are 0.5.
constexpr double kHalfCircle = 180;
// An assumed width, as the camera gives only angles. Focal length and pixel sizes are derived from
// the same value, so it cancels out when a reader turns them back into angles.
constexpr double kFocalPlaneWidth = 10;                             // millimetres
// Dividing a field of view in degrees by this gives half of it in radians: 60 / 114.59 = 0.5236,
// which is 30 degrees.
constexpr double kFieldOfViewInHalfAngle = 360 / std::numbers::pi;  // degrees in a radian, twice

/// The item that stands for each row of a camera's covariance.
constexpr std::array kTagOfRow = {
    Set::SENSOR_ECEF_POSITION_X,  Set::SENSOR_ECEF_POSITION_Y,
    Set::SENSOR_ECEF_POSITION_Z,  Set::CALIBRATED_EFFECTIVE_FOCAL_LENGTH,
    Set::SENSOR_ABSOLUTE_HEADING, Set::SENSOR_ABSOLUTE_PITCH,
    Set::SENSOR_ABSOLUTE_ROLL};
constexpr unsigned int kRows = kTagOfRow.size();
// Rows before this one are positions and rows after it are angles. unitOfRow and storeCovariance
// compare against it, so the order of kTagOfRow must hold.
constexpr unsigned int kFieldOfViewRow = 3;

/// The focal length falls as the field of view grows.
double correlationSign(unsigned int row, unsigned int column) {
    return row == kFieldOfViewRow || column == kFieldOfViewRow ? -1 : 1;
}

/// How many of the camera's units make one of the set's. 0 for a field of view without a lens.
double unitOfRow(unsigned int row, double focalLength, double planeWidth) {
    if (row != kFieldOfViewRow) return row < kFieldOfViewRow ? 1 : kHalfCircle;
    if (focalLength == 0) return 0;
    // The size of the slope of 2 * atan(width / (2 * focal length)), in degrees per millimetre;
    // correlationSign supplies its sign. A width of 10 and a focal length of 5, which see 90
    // degrees, give 114.59 * 10 / (50 + 50), or about 11.5.
    return kFieldOfViewInHalfAngle * planeWidth /
           (0.5 * planeWidth * planeWidth + 2 * focalLength * focalLength);
}

/// Returns the focal length, or 0 when the camera has no field of view.
double storeOptics(Set& set, const Camera& camera, const Size& size) {
    set.setImageColumns(static_cast<unsigned short>(size.getWidth()));
    set.setImageRows(static_cast<unsigned short>(size.getHeight()));
    double angle = 0;
    if (!camera.getFOVHorizontal(angle)) return 0;

    // A field of 60 degrees gives 5 / tan(30 degrees), or 8.66 mm. This must come before the
    // vertical angle is read, which reuses the variable.
    const double focalLength = kFocalPlaneWidth / 2 / std::tan(angle / kFieldOfViewInHalfAngle);
    // At 8.66 mm, a vertical field of 36 degrees makes the plane 5.63 mm high. Without one, the
    // height follows from the aspect ratio of the image.
    const double planeHeight = camera.getFOVVertical(angle)
                                   ? 2 * focalLength * std::tan(angle / kFieldOfViewInHalfAngle)
                                   : kFocalPlaneWidth / Camera::guessDisplayAspectRatio(size);
    set.setCalibratedEffectiveFocalLength(focalLength);
    set.setPixelSizeX(kFocalPlaneWidth / size.getWidth());
    set.setPixelSizeY(planeHeight / size.getHeight());
    set.setFocalPlaneSamplePrincipalPointOffset(0);
    set.setFocalPlaneLinePrincipalPointOffset(0);
    return focalLength;
}

void storeCovariance(Set& set, const Matrix<double>& covariance, double focalLength) {
    constexpr double kLargestFocalDeviation = 350;
    constexpr double kLargestAngleDeviation = 0.2;
    const auto sigma = [&](unsigned int row) { return std::sqrt(covariance(row, row)); };
    for (unsigned int row = 0; row < kRows; ++row) {
        const double unit = unitOfRow(row, focalLength, kFocalPlaneWidth);
        // The negation also skips NaN, the root of a negative variance. A unit of 0 marks a field
        // of view without a focal length and would be a divisor below.
        if (!(sigma(row) > 0) || unit == 0) continue;
        const double deviation = sigma(row) / unit;
        if (row == kFieldOfViewRow && deviation > kLargestFocalDeviation) continue;
        // The limit is in half circles, so 0.2 means 36 degrees. A skipped row gets neither its
        // deviation nor its correlations with later rows.
        if (row > kFieldOfViewRow && deviation > kLargestAngleDeviation) continue;

        set.setStandardDeviation(deviation, kTagOfRow[row]);
        for (unsigned int column = row + 1; column < kRows; ++column) {
            if (covariance(row, column) == 0 || !(sigma(column) > 0)) continue;
            // Correlations have no unit, so the camera's own deviations serve: a covariance of 6
            // with deviations of 2 and 4 gives 0.75. Those of 0 are not stored, as giveCovariance
            // starts from 0.
            const double correlation = covariance(row, column) / (sigma(row) * sigma(column));
            set.setCorrelationCoefficient(correlationSign(row, column) * correlation,
                                          kTagOfRow[row], kTagOfRow[column]);
        }
    }
}

/// Returns the width of the focal plane.
double giveFieldsOfView(Camera& camera, const Set& set, double focalLength) {
    const auto columns = valueOf(set, &Set::getImageColumns),
               rows = valueOf(set, &Set::getImageRows);
    const auto pixelWidth = valueOf(set, &Set::getPixelSizeX);
    const auto pixelHeight = valueOf(set, &Set::getPixelSizeY);
    const double aspectRatio =
        columns && rows ? Camera::guessDisplayAspectRatio({*columns, *rows}) : 4.0 / 3;
    const double width = columns && pixelWidth ? *columns * *pixelWidth : kFocalPlaneWidth;
    const double height = rows && pixelHeight ? *rows * *pixelHeight : width / aspectRatio;
    // With atan2, a focal length of 0 gives 180 degrees and no division by zero. A width of 10 at
    // 8.66 mm gives 60 degrees again.
    camera.setFOVHorizontal(std::atan2(width, 2 * focalLength) * kFieldOfViewInHalfAngle);
    camera.setFOVVertical(std::atan2(height, 2 * focalLength) * kFieldOfViewInHalfAngle);
    return width;
}

void giveCovariance(Camera& camera, const Set& set, double focalLength, double planeWidth) {
    std::array<double, kRows> sigma{};
    bool hasAny = false;
    for (unsigned int row = 0; row < kRows; ++row) {
        // The operator does not short-circuit, so each row is read even after one was found. The
        // unit then brings the deviation back to the camera's scale; for a field of view without a
        // focal length it is 0, which empties that row and column.
        hasAny |= set.getStandardDeviation(sigma[row], kTagOfRow[row]);
        sigma[row] *= unitOfRow(row, focalLength, planeWidth);
    }
    Matrix<double> covariance;
    // Without a single deviation the camera keeps the covariance it has and does not get one full
    // of zeros.
    if (!hasAny || !covariance.setDimensions(kRows, kRows)) return;
    for (unsigned int row = 0; row < kRows; ++row) {
        covariance(row, row) = sigma[row] * sigma[row];
        for (unsigned int column = row + 1; column < kRows; ++column) {
            double correlation = 0;
            set.getCorrelationCoefficient(correlation, kTagOfRow[row], kTagOfRow[column]);
            covariance(row, column) = covariance(column, row) =
                correlationSign(row, column) * correlation * sigma[row] * sigma[column];
        }
    }
    camera.setCameraCovariance(covariance);
}

}  // namespace

bool GeopositioningMetadata::update(const gis::CameraMetadata& camera, const Size& imageSize,
                                    const gis::Geodesy* geodesy) {
    setDocumentVersion(1);
    if (const auto time = timestampOf(camera)) setPOSIXMicroseconds(*time);
    double angle = 0;
    if (camera.getCameraAzimuthAngle(angle)) setSensorAbsoluteHeading(angle / kHalfCircle);
    if (camera.getCameraElevationAngle(angle)) setSensorAbsolutePitch(angle / kHalfCircle);
    if (camera.getCameraRollAngle(angle)) setSensorAbsoluteRoll(angle / kHalfCircle);

    if (gis::GeoCoordinate location; geodesy && camera.getCameraLocation(location)) {
        const auto ecef = geodesy->convertGeodeticToECEF(location, camera.getSensorVerticalDatum());
        setSensorECEFPositionX(ecef.getX());
        setSensorECEFPositionY(ecef.getY());
        setSensorECEFPositionZ(ecef.getZ());
    }
    const bool hasSize = imageSize.getWidth() != 0 && imageSize.getHeight() != 0;
    // The optics come before the covariance, which needs the focal length; 0 makes it leave out
    // the field of view. The check also keeps storeOptics from dividing by an empty size.
    const double focalLength = hasSize ? storeOptics(*this, camera, imageSize) : 0;
    if (Matrix<double> covariance; camera.getCameraCovariance(covariance)) {
        storeCovariance(*this, covariance, focalLength);
    }
    return true;
}

bool GeopositioningMetadata::convert(gis::CameraMetadata& camera,
                                     const gis::Geodesy* geodesy) const {
    if (const auto time = valueOf(*this, &Set::getPOSIXMicroseconds)) camera.setTimestamp(*time);
    double angle = 0;
    if (getSensorAbsoluteHeading(angle)) camera.setCameraAzimuthAngle(angle * kHalfCircle);
    if (getSensorAbsolutePitch(angle)) camera.setCameraElevationAngle(angle * kHalfCircle);
    if (getSensorAbsoluteRoll(angle)) camera.setCameraRollAngle(angle * kHalfCircle);

    double x = 0, y = 0, z = 0;
    if (geodesy && getSensorECEFPositionX(x) && getSensorECEFPositionY(y) &&
        getSensorECEFPositionZ(z)) {
        // The altitude is asked for above the geoid, so the datum has to be set to match.
        camera.setCameraLocation(geodesy->convertECEFtoGeodetic({x, y, z}, gis::Geodesy::GEOID));
        camera.setSensorVerticalDatum(gis::Geodesy::GEOID);
    }
    double focalLength = 0, planeWidth = 0;
    if (getCalibratedEffectiveFocalLength(focalLength)) {
        planeWidth = giveFieldsOfView(camera, *this, focalLength);
    }
    // Runs after the optics, whose focal length and plane width scale the deviation of the field
    // of view. Both are 0 if the set has no focal length.
    giveCovariance(camera, *this, focalLength, planeWidth);
    return true;
}

}  // namespace quarnel::misb
