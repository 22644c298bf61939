/*
 * Evaluates the linearised transfer error of a homography in matrix form; the affine variant only
 * replaces the last row.
 */
#include "libs/multiview/tmv_sampson_metrics.h"

namespace {

tnl_matrix_3x3 affine_part(tnl_matrix_3x3 A) {
    A.row(2) << 0, 0, 1;
    return A;
}

}  // namespace

tmv_sampson_linearisation tmv_H_sampson_metric::linearise(const tnl_vector_3& x1,
                                                          const tnl_vector_3& x2) const {
    const terms t = terms_at(x1.head<2>(), x2.head<2>());
    tmv_sampson_linearisation result;
    result.J << t.a, t.b, 0, t.w, t.c, t.d, -t.w, 0;
    // The adjugate of the symmetric JJt, which the determinant below turns into its inverse.
    result.JJt_inverse << t.m11(), -t.m01(), -t.m01(), t.m00();
    result.JJt_inverse *= 1 / t.determinant();
    result.epsilon << t.e0, t.e1;
    return result;
}

// The shortest step that cancels the linearised error.
tnl_vector_4 tmv_H_sampson_metric::correction(const tnl_vector_3& x1,
                                              const tnl_vector_3& x2) const {
    const auto [J, JJt_inverse, epsilon] = linearise(x1 / x1.z(), x2 / x2.z());
    return J.transpose() * (JJt_inverse * epsilon);
}

// The fixed last row makes w = 1 and the error linear.
tmv_S_sampson_metric::tmv_S_sampson_metric(const tnl_matrix_3x3& A)
    : tmv_H_sampson_metric(affine_part(A)) {}
