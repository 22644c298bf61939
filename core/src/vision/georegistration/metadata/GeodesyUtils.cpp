/*
 * Converts poses both ways between angle-based camera records and camera matrices, with a local
 * east-north-up frame at the camera's own location as the link between the two. The object holds
 * no state but the borrowed geodesy, so calls may come in any order. The corner depression builds
 * on the forward conversion and fails with it, while the covariance setter needs no geodesy at
 * all.
 */
#include "core/src/vision/georegistration/metadata/GeodesyUtils.h"

#include <algorithm>

#include "core/src/gis/camera/Attitude.h"
#include "core/src/gis/coordinates/Angles.h"
#include "core/src/gis/fixed/QuarnelCompatVNL.h"
#include "libs/checks/Check.h"
#include "libs/multiview/geometry/CameraUtils.h"
#include "libs/multiview/geometry/PolygonUtils.h"

namespace quarnel::vision {

tnl_matrix_4x4 GeodesyUtils::makeENUtoECEF(const gis::GeoCoordinate& origin,
                                           gis::Geodesy::VerticalDatumEnum datum) const {
    tnl_matrix_4x4 transform = tnl_matrix_4x4::Identity();
    return getTransformENUtoECEFFixed(transform, _geodesy, origin, datum);
}

tnl_matrix_4x4 GeodesyUtils::makeECEFtoENU(const gis::GeoCoordinate& origin,
                                           gis::Geodesy::VerticalDatumEnum datum) const {
    tnl_matrix_4x4 transform = tnl_matrix_4x4::Identity();
    return getTransformECEFtoENUFixed(transform, _geodesy, origin, datum);
}

bool GeodesyUtils::metadataToCamera(int width, int height, const gis::CameraMetadata& md,
                                    tnl_matrix_3x3& K, tmv_camera& P) const {
    // The check comes first, so a record without a vertical field of view leaves K and P
    // untouched.
    return QUARNEL_CHECK(md.isFOVVerticalSet()) &&
           getCameraMatricesFixed(_geodesy, Size(width, height), md, K, P);
}

void GeodesyUtils::cameraToMetadata(int width, int height, const tmv_camera& P,
                                    gis::CameraMetadata& md) const {
    const auto [K, R, C] = CameraUtils::DecomposeP(P);
    // The altitude is written in the datum that the record already holds, so that must be right
    // before the call.
    const auto datum = md.getSensorVerticalDatum();
    const gis::GeoCoordinate location = _geodesy->convertECEFtoGeodetic(toPoint(C), datum);
    md.setCameraLocation(location);

    double horizontal = 0, vertical = 0;
    CameraUtils::FOVFromK(K, width, height, horizontal, vertical);
    md.setFOVHorizontal(horizontal);
    md.setFOVVertical(vertical);

    // Reorders right, down, forward into forward, right, down: the boresight (0, 0, 1) becomes (1,
    // 0, 0).
    const tnl_matrix_3x3 cameraToBody{{0, 0, 1}, {1, 0, 0}, {0, 1, 0}};
    const tnl_matrix_3x3 nedToEnu{{0, 1, 0}, {1, 0, 0}, {0, 0, -1}};
    const tnl_matrix_3x3 enuToEcef = makeENUtoECEF(location, datum).topLeftCorner<3, 3>();
    // Reads from the right: north-east-down, east-north-up, Earth-centred, camera, body. The
    // transpose below inverts this rotation.
    const tnl_matrix_3x3 nedToBody = cameraToBody * R * enuToEcef * nedToEnu;
    gis::setAttitude(md, convertFromVnlMatrixFixed(nedToBody.transpose()));
}

double GeodesyUtils::getMinCornerDepression(int width, int height,
                                            const gis::CameraMetadata& md) const {
    tnl_matrix_3x3 K;
    tmv_camera P;
    if (!metadataToCamera(width, height, md, K, P)) return -90;
    gis::GeoCoordinate location;
    md.getCameraLocation(location);
    // The third column is a direction with a last element of 0, so the translation in P drops out
    // and leaves the local vertical in camera axes.
    const tnl_vector_3 up = P * makeENUtoECEF(location, md.getSensorVerticalDatum()).col(2);

    double leastSine = 1;
    for (const tnl_vector_2& corner : PolygonUtils::RectangleCorners(0, 0, width, height)) {
        tnl_vector_3 ray(corner.x(), corner.y(), 1);
        CameraUtils::ApplyInverseK(K, ray);
        // Sine rises with the angle from -90 to 90 degrees, so the least sine belongs to the
        // highest corner. A ray above the horizontal gives a negative one.
        leastSine = std::min(leastSine, -up.dot(ray) / ray.norm());
    }
    return gis::toDegrees(gis::clampedAsin(leastSine));
}

bool GeodesyUtils::setAngleCovariance(const tnl_matrix_4x4& covariance, gis::CameraMetadata& md) {
    // The record has the position first, and the azimuth before the elevation.
    constexpr unsigned int kPlace[] = {3, 5, 4, 6};
    // The field of view is in degrees already. A variance of a turn is scaled twice, by about 57.3
    // * 57.3, and its covariance with the field of view once.
    const auto unit = [](int index) { return index == 0 ? 1 : gis::toDegrees(1); };

    Matrix<double> stored;
    // Rows and columns 0 to 2, for the position, stay zero.
    stored.setToZeros(7, 7);
    for (int i = 0; i < 4; ++i) {
        for (int j = 0; j <= i; ++j) {
            // One value for both places: the record takes only what is exactly symmetric.
            const double value = (covariance(i, j) + covariance(j, i)) / 2 * unit(i) * unit(j);
            stored(kPlace[i], kPlace[j]) = stored(kPlace[j], kPlace[i]) = value;
        }
    }
    return md.setCameraCovariance(stored);
}

}  // namespace quarnel::vision
