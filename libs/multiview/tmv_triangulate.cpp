/*
 * Finds the point that several cameras observe. Each observation becomes two planes through its
 * viewing ray, and the linear solvers look for the point nearest to all of them, working in the
 * first camera's frame and mapping the result back to the world. The two-view optimal methods
 * first move the observations so that their rays meet. The pair searches and the refined versions
 * build on these: they take a start from two views, test that it lies in front of the cameras or
 * pass it to the optimiser.
 */
#include "libs/multiview/tmv_triangulate.h"

#include <algorithm>
#include <array>

#include "libs/multiview/tmv_combination.h"
#include "libs/multiview/tmv_epipolar.h"
#include "libs/multiview/tmv_homogeneous.h"
#include "libs/numerics/tnl_solve_3x3.h"
#include "libs/numerics/tnl_svd.h"
#include "libs/numerics/tnl_symmetric_eigensystem.h"

namespace {

void triangulate_pair(tnl_vector_4& X, tmv_cameras cameras, tmv_observations observations, int i,
                      int j) {
    tmv_triangulate_two_view_optimal(X, cameras[i], cameras[j], observations[i], observations[j]);
}

/// Where the equations are solved: far from the world's origin they would lose their digits.
tnl_matrix_4x4 first_to_world(tmv_cameras cameras) {
    return cameras.empty() ? tnl_matrix_4x4::Identity() : camera_local_to_world(cameras.front());
}

/// The same, in units of the cameras' largest distance from the first. A null vector has unit
/// length, which pulls points towards the cameras that lie within a unit of them.
tnl_matrix_4x4 baselines_to_world(tmv_cameras cameras) {
    // The centres are measured in the first camera's frame, so their norms are distances from it.
    // A camera without a finite centre is skipped.
    tnl_matrix_4x4 to_world = first_to_world(cameras);
    double baseline = 0;
    for (const tmv_camera& P : cameras) {
        const tnl_vector_3 centre = tmv_dehomogenize(tmv_P_centre(P * to_world));
        if (centre.allFinite()) baseline = std::max(baseline, centre.norm());
    }
    // Only the 3x3 part is scaled, which leaves the first camera at the origin. With a baseline of
    // 10, a local coordinate of 3 stands for 30 units. When no camera is away from the first, the
    // units stay as they are.
    if (baseline > 0) to_world.topLeftCorner<3, 3>() *= baseline;
    return to_world;
}

bool search_pairs(tnl_vector_4& X, tmv_cameras cameras, tmv_observations observations) {
    for (tmv_combination pair(tmv_view_count(cameras, observations), 2); !pair.done();
         pair.next()) {
        // The combination counts from 1, the views from 0. X is overwritten by each pair, so after
        // a failed search it holds the last one tried.
        triangulate_pair(X, cameras, observations, pair[1] - 1, pair[2] - 1);
        if (!tmv_point_behind_any_camera(cameras, X)) return true;
    }
    return false;
}

}  // namespace

tnl_matrix_fixed<2, 4> tmv_ray_planes(const tmv_camera& P, const tnl_vector_3& x) {
    // A point X projects onto x where both rows give zero. With a unit normal, a row times (X, 1)
    // is the distance from the plane, so neither the scale of P nor that of x affects the weight
    // of a view. A row without a normal is left unscaled.
    tnl_matrix_fixed<2, 4> planes = x.z() * P.topRows<2>() - x.head<2>() * P.row(2);
    for (auto plane : planes.rowwise()) {
        const double length = plane.head<3>().norm();
        if (length > 0) plane /= length;
    }
    return planes;
}

tnl_vector_4 tmv_best_in_planes(const tnl_matrix_4x4& sum) {
    // For a direction v of unit length, the best inverse distance is -offsets . v / squares.
    const tnl_vector_3 offsets = sum.col(3).head<3>();
    // Zero when every plane passes through the origin, or when there are no planes. The division
    // below then gives NaN, which is returned before it can reach the eigensystem.
    const double squares = sum(3, 3);
    const tnl_matrix_3x3 reduced =
        sum.topLeftCorner<3, 3>() - offsets / squares * offsets.transpose();
    if (!reduced.allFinite()) return tnl_not_a_number<tnl_vector_4>();
    // Eigenvector 0 must belong to the smallest eigenvalue, since v has to minimise the reduced
    // form. Its sign does not matter: with squares = 2 and offsets . v = -0.5 the distance is 4
    // along v, and for -v it is -4, the same point.
    const tnl_vector_3 v = tnl_symmetric_eigensystem_fixed<double, 3>(reduced).get_eigenvector(0);
    return tmv_homogenize(tnl_vector_3(-squares / offsets.dot(v) * v));
}

void tmv_triangulate_linear(tnl_vector_4& X, tmv_cameras cameras, tmv_observations observations) {
    const tnl_matrix_4x4 to_world = first_to_world(cameras);
    tnl_matrix_4x4 sum = tnl_matrix_4x4::Zero();
    for (int i = 0; i < tmv_view_count(cameras, observations); ++i) {
        const auto planes = tmv_ray_planes(cameras[i] * to_world, observations[i]);
        // Summing the products keeps the system at 4x4 however many views there are.
        sum += planes.transpose() * planes;
    }
    X = to_world * tmv_best_in_planes(sum);
}

void tmv_triangulate_two_view_linear(tnl_vector_4& X, const tmv_camera& P1, const tmv_camera& P2,
                                     const tnl_vector_3& x1, const tnl_vector_3& x2) {
    tmv_triangulate_linear(X, std::array{P1, P2}, std::array{x1, x2});
}

void tmv_triangulate_linear_svd(tnl_vector_4& X, tmv_cameras cameras,
                                tmv_observations observations) {
    const int n = tmv_view_count(cameras, observations);
    tnl_matrix planes(2 * n, 4);
    for (int i = 0; i < n; ++i) {
        planes.middleRows<2>(2 * i) = tmv_ray_planes(cameras[i], observations[i]);
    }
    // The planes are normalised in world units before this change of frame, so all views keep the
    // same relative weight. The null vector may have a last coordinate of zero, so points at
    // infinity can be represented, and X comes back with unit length.
    const tnl_matrix_4x4 to_world = baselines_to_world(cameras);
    X = (to_world * tnl_svd<double>(planes * to_world).nullvector()).normalized();
}

void tmv_triangulate_two_view_svd(tnl_vector_4& X, const tmv_camera& P1, const tmv_camera& P2,
                                  const tnl_vector_3& x1, const tnl_vector_3& x2) {
    tnl_matrix_4x4 planes;
    // Two planes from each view fill the 4x4 system exactly, so no dynamic matrix is needed.
    planes << tmv_ray_planes(P1, x1), tmv_ray_planes(P2, x2);
    const tnl_matrix_4x4 to_world = baselines_to_world(std::array{P1, P2});
    const tnl_matrix_4x4 local = planes * to_world;
    X = (to_world * tnl_svd_fixed<double, 4>(local, false, true).nullvector()).normalized();
}

void tmv_triangulate_gauss_newton(tnl_vector_4& X, tmv_cameras cameras,
                                  tmv_observations observations) {
    tmv_triangulate_linear(X, cameras, observations);
    const int n = tmv_view_count(cameras, observations);
    tnl_vector residuals;
    tnl_matrix jacobian;
    tmv_backproject_residuals(n, false, X, observations, cameras, residuals);
    tmv_backproject_jacobian(n, X, cameras, jacobian);
    // A single step from the linear solution. Only the first three coordinates move; the fourth
    // stays fixed because the scale of X is free and would make the normal equations singular.
    const auto J = jacobian.leftCols<3>();
    X.head<3>() -=
        tnl_solve_3x3(J.transpose().lazyProduct(J), J.transpose().lazyProduct(residuals));
}

void tmv_triangulate_two_view_gauss_newton(tnl_vector_4& X, const tmv_camera& P1,
                                           const tmv_camera& P2, const tnl_vector_3& x1,
                                           const tnl_vector_3& x2) {
    tmv_triangulate_gauss_newton(X, std::array{P1, P2}, std::array{x1, x2});
}

void tmv_triangulate_two_view_optimal(tnl_vector_4& X, const tmv_camera& P1, const tmv_camera& P2,
                                      const tnl_vector_3& x1, const tnl_vector_3& x2) {
    std::array observations{x1, x2};
    const tnl_matrix_3x3 F = fundamental_matrix_from_cameras(P1, P2);
    // The correction works on the local copies, so the caller's observations are untouched. With a
    // zero F they are used as measured.
    if (tmv_is_nonzero(F)) tmv_optimal_correction(F, observations[0], observations[1]);
    tmv_triangulate_linear(X, std::array{P1, P2}, observations);
}

// The epipolar geometry is computed once here and reused by each triangulate() call. Throws
// tnl_exception when the fundamental matrix is not finite.
tmv_two_view_triangulator::tmv_two_view_triangulator(const tmv_camera& P1, const tmv_camera& P2)
    : _P1(P1), _P2(P2), _geometry(fundamental_matrix_from_cameras(P1, P2)) {}

void tmv_two_view_triangulator::triangulate(tnl_vector_4& X, const tnl_vector_3& x1,
                                            const tnl_vector_3& x2) const {
    tnl_vector_3 corrected1, corrected2;
    // The result is not checked: in a degenerate case the corrected points equal the measured
    // ones, and the solver continues from those.
    tmv_optimal_correction(_geometry, x1, x2, corrected1, corrected2);
    tmv_triangulate_two_view_svd(X, _P1, _P2, corrected1, corrected2);
}

tnl_vector_4& tmv_triangulate_camera_pairs(tnl_vector_4& X, tmv_cameras cameras,
                                           tmv_observations observations, bool* failed) {
    const bool found = search_pairs(X, cameras, observations);
    // The flag is optional. X is written even when no pair passes the test.
    if (failed) *failed = !found;
    return X;
}

bool tmv_triangulate_first_last(tmv_cameras cameras, tmv_observations observations,
                                tnl_vector_4& X) {
    const int n = tmv_view_count(cameras, observations);
    if (n < 2) return false;
    triangulate_pair(X, cameras, observations, 0, n - 1);
    // The search over all pairs runs only when the point from the first and last views lies behind
    // a camera, and it then replaces X.
    return !tmv_point_behind_any_camera(cameras, X) || search_pairs(X, cameras, observations);
}

tnl_vector_4& tmv_triangulate_first_last_refined(tnl_vector_4& X, tmv_cameras cameras,
                                                 tmv_observations observations, int max_evaluations,
                                                 double* end_error) {
    const int n = tmv_view_count(cameras, observations);
    tnl_require(n >= 2);
    // The optimiser starts from X, so this estimate must come first.
    triangulate_pair(X, cameras, observations, 0, n - 1);
    const double error = tmv_backproject_optimize(cameras, observations, X, false, max_evaluations);
    if (end_error) *end_error = error;
    return X;
}

tnl_vector_4& tmv_triangulate_robust(tnl_vector_4& X, tmv_cameras cameras,
                                     tmv_observations observations, double distance, bool* failed) {
    const bool found = search_pairs(X, cameras, observations);
    // Without an acceptable pair, the start is a point on the first view's ray, placed by
    // `distance`. The refinement runs in both cases, and `failed` reports on the pair search
    // alone, not on the refinement.
    if (!found) tmv_point_on_first_ray(X, cameras, observations, distance);
    tmv_backproject_optimize(cameras, observations, X, true, 1000);
    if (failed) *failed = !found;
    return X;
}
