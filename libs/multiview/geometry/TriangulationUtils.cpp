/*
 * Finds space points from their images in several views by linear least squares, in some routes
 * after moving a pair of image points onto the epipolar constraint. Each route feeds cameras and
 * points to a fresh RayEquations, view by view, and then calls solve. The functions for lists
 * clear the results, check the lengths, and then store one point for each entry of the first list,
 * in order.
 */
#include "libs/multiview/geometry/TriangulationUtils.h"

#include <array>
#include <iostream>
#include <optional>

#include "libs/checks/Check.h"
#include "libs/multiview/geometry/CameraUtils.h"
#include "libs/multiview/geometry/ConditioningUtils.h"
#include "libs/multiview/geometry/EpipolarUtils.h"
#include "libs/multiview/tmv_triangulate.h"
#include "libs/numerics/linear/Cholesky.h"

using ConditioningUtils::Condition;

namespace {

/// The linear equations of one point, gathered view by view. They are about the first camera's
/// centre, since far from the world's origin they would lose their digits.
class RayEquations {
public:
    // Two planes through the image point's ray give two equations. Only the 4x4 sum of their
    // products is kept, so its size does not grow with the views. Later cameras are expressed in
    // the frame set by the first, which solve undoes at the end.
    void add(const tmv_camera& P, const tnl_vector_2& x) {
        if (!m_toWorld) m_toWorld = camera_local_to_world(P);
        const tnl_matrix_fixed<2, 4> planes = tmv_ray_planes(P * *m_toWorld, tmv_homogenize(x));
        m_sum += planes.transpose() * planes;
    }

    tnl_vector_4 solve() const {
        // This block multiplies X, Y and Z and is singular when the rays are parallel or only one
        // was added, as one ray gives rank 2 of 3. With no views the sum is zero and has no factor
        // either, so the empty m_toWorld is not read.
        const FixedSizeCholesky<3> factor(m_sum.topLeftCorner<3, 3>());
        if (!factor.valid()) return tnl_not_a_number<tnl_vector_4>();
        return *m_toWorld * tmv_best_in_planes(m_sum);
    }

private:
    std::optional<tnl_matrix_4x4> m_toWorld;
    tnl_matrix_4x4 m_sum = tnl_matrix_4x4::Zero();
};

tnl_vector_4 TriangulateConditioned(const tnl_matrix_3x3& C, tmv_cameras cameras,
                                    tmv_points_2d points) {
    RayEquations equations;
    for (std::size_t i = 0; i < cameras.size(); ++i) {
        // C must act on the camera and the point together, since x ~ P X implies C x ~ C P X;
        // changing one alone would shift the ray.
        equations.add(C * cameras[i], Condition(C, points[i]));
    }
    return equations.solve();
}

}  // namespace

LinearTriangulator::LinearTriangulator(std::vector<tmv_camera> cameras)
    : m_cameras(std::move(cameras)) {}

tnl_vector_4 LinearTriangulator::Triangulate(tmv_points_2d points) const {
    // Extra points are ignored, as the loop runs over the cameras.
    if (!QUARNEL_CHECK(points.size() >= m_cameras.size())) return tnl_not_a_number<tnl_vector_4>();
    RayEquations equations;
    for (std::size_t i = 0; i < m_cameras.size(); ++i) equations.add(m_cameras[i], points[i]);
    return equations.solve();
}

namespace TriangulationUtils {

tnl_vector_4 Triangulate2View(const tnl_matrix_3x3& C, const tmv_camera& P1, const tmv_camera& P2,
                              const tnl_vector_2& x1, const tnl_vector_2& x2) {
    return TriangulateConditioned(C, std::array{P1, P2}, std::array{x1, x2});
}

tnl_vector_4 Triangulate3View(const tnl_matrix_3x3& C, const tmv_camera& P1, const tmv_camera& P2,
                              const tmv_camera& P3, const tnl_vector_2& x1, const tnl_vector_2& x2,
                              const tnl_vector_2& x3) {
    return TriangulateConditioned(C, std::array{P1, P2, P3}, std::array{x1, x2, x3});
}

void TriangulateNView(tnl_vector_4& result, const tnl_matrix_3x3& C,
                      std::span<const tmv_camera> cameras, tmv_points_2d points) {
    if (cameras.size() < 2 || points.size() != cameras.size()) return;
    result = TriangulateConditioned(C, cameras, points);
}

void Triangulate2ViewPoints(const tnl_matrix_3x3& C, const tmv_camera& P1, const tmv_camera& P2,
                            tmv_points_2d points1, tmv_points_2d points2,
                            std::vector<tnl_vector_4>& results) {
    results.clear();
    if (!QUARNEL_CHECK(points2.size() >= points1.size())) return;
    for (std::size_t i = 0; i < points1.size(); ++i) {
        // A pair that cannot be solved still adds its NaN point, so results[i] belongs to
        // points1[i].
        results.push_back(Triangulate2View(C, P1, P2, points1[i], points2[i]));
    }
}

void Triangulate3ViewPoints(const tnl_matrix_3x3& C, const tmv_camera& P1, const tmv_camera& P2,
                            const tmv_camera& P3, tmv_points_2d points1, tmv_points_2d points2,
                            tmv_points_2d points3, std::vector<tnl_vector_4>& results) {
    results.clear();
    if (!QUARNEL_CHECK(points2.size() >= points1.size() && points3.size() >= points1.size())) {
        return;
    }
    for (std::size_t i = 0; i < points1.size(); ++i) {
        results.push_back(Triangulate3View(C, P1, P2, P3, points1[i], points2[i], points3[i]));
    }
}

tnl_vector_4 TriangulateOptimal2View(const tmv_camera& P1, const tmv_camera& P2, tnl_vector_2 x1,
                                     tnl_vector_2 x2) {
    EpipolarUtils::CorrectMatch(EpipolarUtils::FundamentalFromCameras(P1, P2), x1, x2);
    // With the corrected point moved to the image's origin, both views can be added below as
    // observations of (0, 0).
    const tmv_camera centred2 = CameraUtils::TranslateCamera(P2, -x2.x(), -x2.y());
    if (centred2.hasNaN()) std::cerr << P2 << std::endl;

    RayEquations equations;
    equations.add(CameraUtils::TranslateCamera(P1, -x1.x(), -x1.y()), tnl_vector_2::Zero());
    equations.add(centred2, tnl_vector_2::Zero());
    return equations.solve();
}

void TriangulateOptimal2ViewPoints(const tmv_camera& P1, const tmv_camera& P2,
                                   tmv_points_2d points1, tmv_points_2d points2,
                                   std::vector<tnl_vector_4>& results) {
    results.clear();
    if (!QUARNEL_CHECK(points2.size() >= points1.size())) return;
    // F and the triangulator depend only on the cameras, so they are made once for all pairs.
    const tnl_matrix_3x3 F = EpipolarUtils::FundamentalFromCameras(P1, P2);
    const LinearTriangulator triangulator({P1, P2});
    for (std::size_t i = 0; i < points1.size(); ++i) {
        // A copy, because CorrectMatch overwrites its points and the caller's lists must stay as
        // they are.
        std::array pair{points1[i], points2[i]};
        EpipolarUtils::CorrectMatch(F, pair[0], pair[1]);
        results.push_back(triangulator.Triangulate(pair));
    }
}

}  // namespace TriangulationUtils
