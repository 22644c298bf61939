/*
 * Refines a homography by least squares in conditioned coordinates. The start becomes a unit
 * vector of nine entries, the minimiser varies that vector, and the cost function maps each trial
 * back to the original coordinates to measure it there.
 */
#include "libs/multiview/estimation/tmv_fit_H_sampson.h"

#include "libs/multiview/solvers/tmv_linear_fit.h"
#include "libs/numerics/tnl_svd.h"

tmv_H_parameterization::tmv_H_parameterization(const tnl_matrix_3x3& T1, const tnl_matrix_3x3& T2)
    : _T1(T1),
      _T2(T2),
      _T1_inverse(tnl_svd<double>(T1).inverse()),
      _T2_inverse(tnl_svd<double>(T2).inverse()) {}

void tmv_H_parameterization::to_parameters(const tnl_matrix_3x3& H, tnl_vector& x) const {
    // A homography has no scale, so dividing by the norm loses nothing and starts the minimiser
    // where the residual |x| - 1 is zero.
    const tnl_matrix_3x3 X = _T2 * H * _T1_inverse;
    x = tnl_vector_fixed<9>::Map(X.data()) / X.norm();
}

void tmv_H_parameterization::from_parameters(const tnl_vector& x, tnl_matrix_3x3& H) const {
    tnl_require(x.size() == 9);
    H = _T2_inverse * tnl_matrix_3x3::Map(x.data()) * _T1;
}

bool tmv_fit_H_sampson(tmv_homogeneous_points points1, tmv_homogeneous_points points2,
                       tnl_matrix_3x3& H) {
    const tnl_matrix_3x3 T1 = tmv_conditioning_2d(points1), T2 = tmv_conditioning_2d(points2);
    const bool spread_out = T1(2, 2) > 0 && T2(2, 2) > 0;
    return spread_out && tmv_fit_H_sampson_conditioned(points1, points2, T1, T2, H);
}

bool tmv_fit_H_sampson_conditioned(tmv_homogeneous_points points1, tmv_homogeneous_points points2,
                                   const tnl_matrix_3x3& T1, const tnl_matrix_3x3& T2,
                                   tnl_matrix_3x3& H) {
    // These tests come first because the constructors below throw for matrices that are not finite
    // and for unequal lists.
    if (points1.size() != points2.size() || !T1.allFinite() || !T2.allFinite()) return false;
    const tmv_H_parameterization parameterization(T1, T2);
    tmv_H_cost_function<tmv_H_sampson_metric> cost(points1, points2, parameterization);
    tnl_vector x;
    parameterization.to_parameters(H, x);
    // On failure this leaves before `H` is written, so the caller keeps the starting value.
    if (!tnl_levenberg_marquardt().minimize(cost, x)) return false;
    parameterization.from_parameters(x, H);
    return true;
}
