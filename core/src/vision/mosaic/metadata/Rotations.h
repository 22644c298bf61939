#pragma once

#include "libs/numerics/tnl_matrix.h"
#include "quarnel/vision/metadata/Values.h"

// The three forms in which a document gives a rotation.
namespace Metadata {

/// In degrees: yaw about Z, then pitch about the new X, then roll about the newest Y.
struct TaitBryanAngles {
    double yaw = 0;
    double pitch = 0;
    double roll = 0;
};

/// The transpose of the rotation matrix of `q`.
tnl_matrix_3x3 toDirectionCosines(const Quaternion& q);
Quaternion fromDirectionCosines(const tnl_matrix_3x3& D);

/// At a pitch of 90 degrees up or down, the yaw is 0.
TaitBryanAngles toAngles(const Quaternion& q);
Quaternion fromAngles(const TaitBryanAngles& angles);

/// The imaginary part of `q` or of its negative, whichever has no negative real part.
tnl_vector_3 toImaginaryPart(const Quaternion& q);
/// The real part is not a number if the vector is longer than 1 by more than rounding.
Quaternion fromImaginaryPart(const tnl_vector_3& v);

}  // namespace Metadata
