#pragma once

#include "libs/multiview/camera_matrix.h"
#include "quarnel/gis/CameraMetadata.h"
#include "quarnel/gis/Geodesy.h"

namespace quarnel::vision {

inline tnl_vector_3 toVector(const Point<double>& point) {
    return {point.getX(), point.getY(), point.getZ()};
}

inline Point<double> toPoint(const tnl_vector_3& vector) {
    return {vector.x(), vector.y(), vector.z()};
}

/// Translates between camera metadata and pinhole cameras in Earth-centred (ECEF) metres.
///
/// A camera's x axis points to the right of the image, y down and z along the boresight. The image
/// spans (0, 0) to (width, height). Altitudes are in the sensor datum of the record at hand.
class GeodesyUtils {
public:
    /// Borrows `geodesy`.
    explicit GeodesyUtils(const gis::Geodesy* geodesy) : _geodesy(geodesy) {}

    tnl_matrix_4x4 makeENUtoECEF(const gis::GeoCoordinate& origin,
                                 gis::Geodesy::VerticalDatumEnum datum) const;
    tnl_matrix_4x4 makeECEFtoENU(const gis::GeoCoordinate& origin,
                                 gis::Geodesy::VerticalDatumEnum datum) const;

    /// A pixel is K P X, with P = [R | t]. The focal lengths rest on half the width and half the
    /// height, rounded down. False for a record without a whole pose.
    bool metadataToCamera(int width, int height, const gis::CameraMetadata& md, tnl_matrix_3x3& K,
                          tmv_camera& P) const;
    /// Sets the location, fields of view and angles from `P`, which includes the intrinsics.
    void cameraToMetadata(int width, int height, const tmv_camera& P,
                          gis::CameraMetadata& md) const;

    /// The degrees by which the highest corner of the image looks below the horizontal; -90 for a
    /// record without a whole pose.
    double getMinCornerDepression(int width, int height, const gis::CameraMetadata& md) const;

    /// `covariance` is of the horizontal field of view, in degrees, and of small turns about the
    /// camera's x, y and z axes, in radians. False when the record refuses it.
    static bool setAngleCovariance(const tnl_matrix_4x4& covariance, gis::CameraMetadata& md);

private:
    const gis::Geodesy* _geodesy;
};

}  // namespace quarnel::vision
