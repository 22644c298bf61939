/*
 * Splits camera matrices into calibration, rotation and centre, and multiplies them together
 * again. The functions on rotation matrices do the arithmetic; those on quaternions and lists
 * convert and forward to them. The overall scale of a camera matrix carries no meaning, so both
 * ways of splitting divide it out.
 */
#include "libs/bundle/factorisation/tbl_camera_factors.h"

#include <Eigen/LU>
#include <cmath>

#include "libs/bundle/tbl_rotation.h"
#include "libs/multiview/camera_matrix.h"

bool decompose_camera(const tnl_matrix_3x4& P, tnl_matrix_3x3& K, tnl_matrix_3x3& R,
                      tnl_vector_3& C) {
    tnl_matrix_3x3 upper;
    tmv_camera pose;
    camera_matrix_decompose_KRt(P, upper, pose, false);
    const tnl_matrix_3x3 M = P.leftCols<3>();
    // The factors must reproduce the left block to 1e-9 of its size. NaN fails these comparisons
    // too. The test comes before the outputs are written, so a throw leaves them as they were.
    tnl_require((upper * pose.leftCols<3>() - M).norm() <= 1e-9 * M.norm() && upper(0, 0) > 0 &&
                upper(2, 2) > 0 && pose.allFinite());
    K = upper / upper(2, 2);
    R = pose.leftCols<3>();
    // The last column is t = -R C, which this solves for C.
    C = -R.transpose() * pose.col(3);
    return true;
}

bool decompose_camera_quaternion(const tnl_matrix_3x4& P, tnl_matrix_3x3& K, tbl_R& q,
                                 tnl_vector_3& C) {
    tnl_matrix_3x3 R;
    decompose_camera(P, K, R, C);
    q = tbl_quaternion_from_rotation_matrix(R);
    return true;
}

void decompose_cameras(std::span<const tnl_matrix_3x4> Ps, std::vector<tnl_matrix_3x3>& Ks,
                       std::vector<tbl_R>& qs, std::vector<tnl_vector_3>& Cs) {
    // Results gather in locals and are swapped in at the end, so a throw at any camera leaves all
    // three outputs unchanged.
    std::vector<tnl_matrix_3x3> calibrations(Ps.size());
    std::vector<tbl_R> rotations(Ps.size());
    std::vector<tnl_vector_3> centres(Ps.size());
    for (std::size_t i = 0; i < Ps.size(); ++i) {
        decompose_camera_quaternion(Ps[i], calibrations[i], rotations[i], centres[i]);
    }
    Ks.swap(calibrations);
    qs.swap(rotations);
    Cs.swap(centres);
}

bool decompose_camera_known_K(const tnl_matrix_3x4& P, const tnl_matrix_3x3& K, tnl_matrix_3x3& R,
                              tnl_vector_3& C) {
    tmv_camera pose = K.inverse() * P;
    // A scale s multiplies the determinant by s^3, and the cube root keeps its sign: for s = -2 it
    // is -8, and dividing by -2 restores the rotation. A zero determinant gives non-finite values,
    // which fail the test below.
    pose /= std::cbrt(pose.leftCols<3>().determinant());
    R = pose.leftCols<3>();
    C = -R.transpose() * pose.col(3);
    return ((tnl_matrix_3x3::Identity() - R.transpose() * R).array().abs() <= 1e-8).all();
}

bool decompose_camera_known_K_quaternion(const tnl_matrix_3x4& P, const tnl_matrix_3x3& K, tbl_R& q,
                                         tnl_vector_3& C) {
    tnl_matrix_3x3 R;
    const bool is_rotation = decompose_camera_known_K(P, K, R, C);
    // This is written even when the result is false, and then comes from a matrix that is no
    // rotation to the tolerance.
    q = tbl_quaternion_from_rotation_matrix(R);
    return is_rotation;
}

tnl_matrix_3x4 compose_camera(const tnl_matrix_3x3& K, const tnl_matrix_3x3& R,
                              const tnl_vector_3& C) {
    return camera_matrix_compose(K * R, -K * R * C);
}

tnl_matrix_3x4 compose_camera_quaternion(const tnl_matrix_3x3& K, const tbl_R& q,
                                         const tnl_vector_3& C) {
    return compose_camera(K, tbl_rotation_matrix(q), C);
}

std::vector<tnl_matrix_3x4> compose_cameras(std::span<const tnl_matrix_3x3> Ks,
                                            std::span<const tbl_R> qs,
                                            std::span<const tnl_vector_3> Cs) {
    tnl_require(Ks.size() == qs.size() && Cs.size() == qs.size());
    std::vector<tnl_matrix_3x4> Ps;
    for (std::size_t i = 0; i < qs.size(); ++i) {
        Ps.push_back(compose_camera_quaternion(Ks[i], qs[i], Cs[i]));
    }
    return Ps;
}

std::vector<tnl_matrix_3x4> compose_cameras_shared_K(const tnl_matrix_3x3& K,
                                                     std::span<const tbl_R> qs,
                                                     std::span<const tnl_vector_3> Cs) {
    // The repeated K lives until the call returns, which is as long as the span needs it.
    return compose_cameras(std::vector(qs.size(), K), qs, Cs);
}
