#pragma once

#include "libs/numerics/tnl_matrix.h"

// The values that a bundle adjustment moves. A camera sees a world point X at K R (X - C).

/// A rotation, as a quaternion. Its matrix (`tbl_rotation_matrix`) is the transpose of Eigen's.
struct tbl_R {
    double x = 0;
    double y = 0;
    double z = 0;
    double w = 1;

    static tbl_R from_vector(const tnl_vector_4& v) { return {v[0], v[1], v[2], v[3]}; }
    tnl_vector_4 as_vector() const { return {x, y, z, w}; }
};

/// A camera centre C, in world coordinates.
using tbl_t = tnl_vector_3;

/// A homogeneous point.
using tbl_X = tnl_vector_4;

/// A projection matrix.
using tbl_P = tnl_matrix_3x4;

/// A camera's pose: seven numbers, in this order.
struct tbl_Rt {
    tbl_R rotation;
    tbl_t centre = tbl_t::Zero();
};

/// A camera's intrinsics.
struct tbl_K {
    double fx = 1;
    double fy = 1;
    double cx = 0;
    double cy = 0;
    double skew = 0;
};
