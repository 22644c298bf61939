/*
 * Converts between quaternions, matrices and rotation vectors, and supplies the derivatives for
 * optimising over rotations. Quaternions are ordered x, y, z, w, and their matrix is the transpose
 * of Eigen's, which accounts for the transpose and the minus signs in the conversions.
 */
#include "libs/bundle/tbl_rotation.h"

#include <Eigen/Geometry>
#include <cmath>

tnl_matrix_3x3 tbl_rotation_matrix(const tbl_R& q) {
    const auto [x, y, z, w] = q;
    // Nothing is normalised, so a quaternion of length 2 gives 4 times a rotation. For z = w =
    // 0.7071 the first row is (0, 1, 0) and the second (-1, 0, 0).
    return tnl_matrix_3x3{
        {w * w + x * x - y * y - z * z, 2 * (x * y + w * z), 2 * (x * z - w * y)},
        {2 * (x * y - w * z), w * w - x * x + y * y - z * z, 2 * (y * z + w * x)},
        {2 * (x * z + w * y), 2 * (y * z - w * x), w * w - x * x - y * y + z * z},
    };
}

tbl_R tbl_quaternion_from_rotation_matrix(const tnl_matrix_3x3& R) {
    return tbl_R::from_vector(Eigen::Quaterniond(R.transpose()).coeffs());
}

tbl_R tbl_quaternion_from_rotation_vector(const tnl_vector_3& omega) {
    const double angle = omega.norm();
    // Near zero the quotient tends to 1/2, which avoids 0 / 0 for a zero vector.
    const double factor = angle / 2 <= 1e-8 ? 0.5 : std::sin(angle / 2) / angle;
    return {-factor * omega.x(), -factor * omega.y(), -factor * omega.z(), std::cos(angle / 2)};
}

tnl_vector_3 tbl_rotation_vector_from_quaternion(const tbl_R& q) {
    const tnl_vector_3 axis(q.x, q.y, q.z);
    const double sine = axis.norm();
    if (sine == 0) return tnl_vector_3::Zero();
    // The length cancels, so `q` need not be a unit: z = w = 1 gives an angle of pi / 2 and the
    // vector (0, 0, -pi / 2).
    return -2 * std::atan2(sine, q.w) / sine * axis;
}

tbl_R tbl_quaternion_product(const tbl_R& p, const tbl_R& q) {
    const Eigen::Quaterniond product =
        Eigen::Quaterniond(p.as_vector()) * Eigen::Quaterniond(q.as_vector());
    return tbl_R::from_vector(product.coeffs());
}

tbl_R tbl_quaternion_inverse(const tbl_R& q) {
    return tbl_R::from_vector(tnl_vector_4(-q.x, -q.y, -q.z, q.w) / q.as_vector().squaredNorm());
}

tbl_R tbl_quaternion_normalised(const tbl_R& q) {
    return tbl_R::from_vector(q.as_vector().normalized());
}

tbl_R tbl_compose_small_rotation(const tbl_R& q, const tnl_vector_3& omega) {
    // Because of the transposed convention the matrix of a product is the matrix of its second
    // factor times that of its first, so `omega` acts after `q`.
    return tbl_quaternion_product(q, tbl_quaternion_from_rotation_vector(omega));
}

tnl_matrix_fixed<9, 4> tbl_rotation_matrix_derivative(const tbl_R& q) {
    const auto [x, y, z, w] = q;
    return 2 * tnl_matrix_fixed<9, 4>{
                   {x, -y, -z, w}, {y, x, w, z},   {z, -w, x, -y},  // first row of the matrix
                   {y, x, -w, -z}, {-x, y, -z, w}, {w, z, y, x},    // second
                   {z, w, x, y},   {-w, z, y, -x}, {-x, -y, z, w},  // third
               };
}

tnl_matrix_fixed<4, 3> tbl_small_rotation_jacobian(const tbl_R& q) {
    const auto [x, y, z, w] = q;
    // The derivative of `tbl_compose_small_rotation` by `omega` at zero.
    return 0.5 * tnl_matrix_fixed<4, 3>{{-w, z, -y}, {-z, -w, x}, {y, -x, -w}, {x, y, z}};
}

tnl_matrix_fixed<3, 9> tbl_rotated_point_jacobian(const tnl_vector_3& v) {
    tnl_matrix_fixed<3, 9> jacobian = tnl_matrix_fixed<3, 9>::Zero();
    // The columns follow the matrix row by row, as in `tbl_rotation_matrix_derivative`, so the two
    // can be multiplied.
    for (int row = 0; row < 3; ++row) jacobian.block<1, 3>(row, 3 * row) = v;
    return jacobian;
}
