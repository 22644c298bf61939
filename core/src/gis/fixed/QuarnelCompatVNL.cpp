/*
 * Carries geodetic transforms and camera poses over into fixed-size matrices. The transforms are
 * computed in a Matrix<double> and then copied by convertToVnlMatrixFixed, which skips a source of
 * the wrong shape; the functions here rely on that to handle failures.
 */
#include "core/src/gis/fixed/QuarnelCompatVNL.h"

#include "core/src/gis/camera/Attitude.h"
#include "core/src/gis/coordinates/Angles.h"
#include "core/src/gis/geodesy/Earth.h"

namespace quarnel {

Matrix<double> convertFromVnlMatrixFixed(const tnl_matrix_3x3& fixed) {
    Matrix<double> matrix;
    // The order named here must match how the fixed matrix is stored, or the result would be
    // transposed, which for a rotation is its inverse.
    matrix.setRealValues(fixed.data(), 3, 3, Matrix<double>::ROW_MAJOR);
    return matrix;
}

tnl_matrix_4x4& getTransformENUtoECEFFixed(tnl_matrix_4x4& transform, const gis::Geodesy* geodesy,
                                           const gis::GeoCoordinate& origin,
                                           gis::Geodesy::VerticalDatumEnum datum) {
    Matrix<double> matrix;
    gis::earthOf(geodesy).getTransformENUtoECEF(matrix, origin, datum);
    // The call above is not checked: if it leaves the matrix empty, nothing is copied.
    return convertToVnlMatrixFixed(transform, matrix);
}

tnl_matrix_4x4& getTransformECEFtoENUFixed(tnl_matrix_4x4& transform, const gis::Geodesy* geodesy,
                                           const gis::GeoCoordinate& origin,
                                           gis::Geodesy::VerticalDatumEnum datum) {
    Matrix<double> matrix;
    gis::earthOf(geodesy).getTransformECEFtoENU(matrix, origin, datum);
    return convertToVnlMatrixFixed(transform, matrix);
}

double decomposeRotationFixed(double& aboutZ, double& aboutX, double& aboutY,
                              const tnl_matrix_3x3& rotation) {
    constexpr double kGimbalLockCosine = 1e-8;
    // Element (1, 2) of the product is the sine of aboutX. An arcsine has a cosine of at least 0,
    // so that common factor does not change the quadrants atan2 finds below.
    aboutX = gis::clampedAsin(rotation(1, 2));
    if (std::cos(aboutX) >= kGimbalLockCosine) {
        aboutZ = std::atan2(-rotation(1, 0), rotation(1, 1));
        aboutY = std::atan2(-rotation(0, 2), rotation(2, 2));
        return aboutZ;
    }
    // With aboutX at a quarter turn, the elements used above vanish. At 90 degrees, 30 about z and
    // 10 about y come back as 0 and 40; at -90 degrees they come back as 0 and -20.
    aboutZ = 0;
    aboutX = aboutX > 0 ? Math::HALF_PI : -Math::HALF_PI;
    aboutY = std::atan2(rotation(2, 0), rotation(0, 0));
    return aboutY;
}

bool getCameraMatricesFixed(const gis::Geodesy* geodesy, const Size& imageSize,
                            const gis::CameraMetadata& metadata, tnl_matrix_3x3& intrinsic,
                            tnl_matrix_3x4& extrinsic) {
    const unsigned int width = imageSize.getWidth(), height = imageSize.getHeight();
    if (!geodesy || !metadata.isCameraPoseSet() || width == 0 || height == 0) return false;

    gis::GeoCoordinate location;
    metadata.getCameraLocation(location);
    Matrix<double> transform;
    if (!geodesy->getTransformECEFtoNED(transform, location, metadata.getSensorVerticalDatum())) {
        return false;
    }

    double horizontalFOV = 0, verticalFOV = 0;
    metadata.getFOVHorizontal(horizontalFOV);
    metadata.getFOVVertical(verticalFOV);
    const auto focalLength = [](unsigned int pixels, double fieldOfView) {
        // Half the image over the tangent of half the angle: 640 pixels across 90 degrees give 320
        // / tan(45°) = 320 pixels.
        return (pixels / 2) / std::tan(gis::toRadians(fieldOfView) / 2);
    };
    intrinsic = tnl_matrix_3x3{{focalLength(width, horizontalFOV), 0, width * 0.5},
                               {0, focalLength(height, verticalFOV), height * 0.5},
                               {0, 0, 1}};

    // Zeros, because a source of another shape would leave these matrices unset.
    tnl_matrix_4x4 ecefToNed = tnl_matrix_4x4::Zero();
    tnl_matrix_3x3 attitude = tnl_matrix_3x3::Zero();
    convertToVnlMatrixFixed(ecefToNed, transform);
    convertToVnlMatrixFixed(attitude, gis::getAttitude(metadata));
    const tnl_matrix_3x3 boresightLast{{0, 1, 0}, {0, 0, 1}, {1, 0, 0}};
    // Read from the right: ECEF to north-east-down, then to the body by the transposed attitude,
    // then a change of axes that takes the body's forward (1, 0, 0) to the camera's (0, 0, 1). The
    // fourth row of a homogeneous transform is not needed.
    extrinsic = boresightLast * attitude.transpose() * ecefToNed.topRows<3>();
    return true;
}

}  // namespace quarnel
