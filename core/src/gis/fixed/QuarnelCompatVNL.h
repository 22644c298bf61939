#pragma once

#include "libs/numerics/tnl_matrix.h"
#include "quarnel/base/Size.h"
#include "quarnel/gis/CameraMetadata.h"
#include "quarnel/gis/Geodesy.h"

// Geodesy in the fixed matrices of the numeric libraries.
namespace quarnel {

/// A source of another shape leaves `fixed` as it was.
template <int Order>
tnl_matrix_fixed<Order, Order>& convertToVnlMatrixFixed(tnl_matrix_fixed<Order, Order>& fixed,
                                                        const Matrix<double>& source) {
    if (source.getNumberOfRows() != Order || source.getNumberOfColumns() != Order) return fixed;
    for (unsigned int row = 0; row < Order; ++row) {
        for (unsigned int column = 0; column < Order; ++column) {
            fixed(row, column) = source(row, column);
        }
    }
    return fixed;
}

Matrix<double> convertFromVnlMatrixFixed(const tnl_matrix_3x3& fixed);

/// Without a geodesy the altitude is a height above the ellipsoid. A failure leaves `transform` as
/// it was.
tnl_matrix_4x4& getTransformENUtoECEFFixed(tnl_matrix_4x4& transform, const gis::Geodesy* geodesy,
                                           const gis::GeoCoordinate& origin,
                                           gis::Geodesy::VerticalDatumEnum datum);
tnl_matrix_4x4& getTransformECEFtoENUFixed(tnl_matrix_4x4& transform, const gis::Geodesy* geodesy,
                                           const gis::GeoCoordinate& origin,
                                           gis::Geodesy::VerticalDatumEnum datum);

/// The radians for which `rotation` is Ry(-aboutY) Rx(-aboutX) Rz(-aboutZ). Where only the sum of
/// two is determined, `aboutZ` is 0 and `aboutY` is returned; otherwise `aboutZ` is.
double decomposeRotationFixed(double& aboutZ, double& aboutX, double& aboutY,
                              const tnl_matrix_3x3& rotation);

/// `extrinsic` takes homogeneous ECEF points to a camera frame with x right, y down and z along the
/// boresight, and `intrinsic` those to pixels. False without a geodesy, a whole pose or pixels.
bool getCameraMatricesFixed(const gis::Geodesy* geodesy, const Size& imageSize,
                            const gis::CameraMetadata& metadata, tnl_matrix_3x3& intrinsic,
                            tnl_matrix_3x4& extrinsic);

}  // namespace quarnel
