/*
 * Recomputes stored 3D positions from the tracked pixels of one frame. Regenerate runs
 * RegenerateOne for each point that is not on the head bar and writes the result or, if so
 * configured, deletes the old position on failure. RegenerateOne collects cameras and undistorted
 * pixels, then either triangulates them or shifts the stored position onto a single ray, and lets
 * Check judge the outcome. The fundamental matrix of the last camera pair is kept in m_Stereo from
 * point to point, so calls on one object share changing state.
 */
#include "capture/tracking/reconstruction/RegeneratePoints3D.h"

#include <Eigen/Geometry>
#include <cmath>

#include "capture/data/DataManager.h"
#include "capture/project/EigenViews.h"
#include "capture/tracking/reconstruction/Geometry.h"
#include "libs/diagnostics/Log.h"
#include "libs/multiview/tmv_epipolar.h"
#include "libs/multiview/tmv_triangulate.h"

namespace Fenra {
namespace {

// The pixels are taken by value, so the correction stays local to this start value.
TVector4 TriangulateWith(const TMatrix3& F, const tmv_camera& a, const tmv_camera& b,
                         TVector2 pointA, TVector2 pointB) {
    // An all-zero F defines no epipolar lines, and CorrectPointPair would divide 0 by 0. The
    // pixels are then used as they are.
    if (tmv_is_nonzero(AsEigen(F))) RegeneratePoints3D::CorrectPointPair(F, pointA, pointB);
    tnl_vector_4 point;
    tmv_triangulate_two_view_linear(point, a, b, AsEigen(pointA).homogeneous(),
                                    AsEigen(pointB).homogeneous());
    return ToArray(point);
}

}  // namespace

/// The cameras that see a point, and where they would see it without distortion.
struct RegeneratePoints3D::VViews {
    // Both lists run in parallel: entry i of each belongs to the same sensor. Pixels are
    // homogeneous with a third coordinate of 1.
    std::vector<tmv_camera> m_Cameras;
    std::vector<tnl_vector_3> m_Pixels;

    bool AreFinite() const {
        const auto isFinite = [](const auto& matrix) { return matrix.allFinite(); };
        return std::ranges::all_of(m_Cameras, isFinite) && std::ranges::all_of(m_Pixels, isFinite);
    }

    /// `stereo` is kept, since most points have the same first and last camera.
    TVector4 Triangulate(VStereo& stereo) const {
        constexpr int kMaxEvaluations = 1000;
        const tmv_camera &a = m_Cameras.front(), &b = m_Cameras.back();
        // The comparison is exact, so any change of either camera brings a new fundamental matrix.
        // Without it, a moved camera would be corrected with the old epipolar geometry.
        if (AsEigen(stereo.m_A) != a || AsEigen(stereo.m_B) != b) {
            stereo = {ToArray(a), ToArray(b), ToArray(fundamental_matrix_from_cameras(a, b))};
        }
        // Just the first and last view give the start; the optimisation that follows uses all of
        // them, so the views in between count as well.
        const TVector4 start =
            TriangulateWith(stereo.m_F, a, b, ToArray(m_Pixels.front().head<2>()),
                            ToArray(m_Pixels.back().head<2>()));
        tnl_vector_4 position = AsEigen(start);
        tmv_backproject_optimize(m_Cameras, m_Pixels, position, /*cheirality=*/false,
                                 kMaxEvaluations);
        return ToArray(position);
    }
};

bool RegeneratePoints3D::RegeneratePoint(StructureId i_Structure, FrameId i_Frame, PointId i_Point,
                                         std::size_t& o_Removed) {
    std::vector<std::size_t> removed;
    const bool isValid = Regenerate(i_Structure, i_Frame, {i_Point}, removed);
    // For an unknown structure or frame the list was never filled, and front() on it would be
    // undefined.
    o_Removed = isValid ? removed.front() : 0;
    return isValid;
}

bool RegeneratePoints3D::Regenerate(StructureId i_Structure, FrameId i_Frame,
                                    const std::vector<PointId>& i_Points,
                                    std::vector<std::size_t>& o_Removed, tmv_progress i_Progress) {
    VDataManager& project = *m_DataManager;
    if (!project.IsValidStructureId(i_Structure) || !project.IsValidFrameId(i_Frame)) return false;

    o_Removed.assign(i_Points.size(), 0);
    // This advances for face points alone, so counts are packed rather than aligned with
    // `i_Points`: for a head-bar point followed by P and Q, the result is P's count, Q's count, 0.
    auto removed = o_Removed.begin();
    for (const PointId point : i_Points) {
        if (project.IsHeadBarPoint(point)) {
            VANTRACE_DEBUG("Fenra",
                           "RegeneratePoints3D | Attempting to regenerate calibration brim point ");
            continue;
        }
        TVector4 position;
        if (RegenerateOne(i_Structure, i_Frame, point, position, *removed++) == ERegenerated) {
            VPoint3DData data;
            // The division by the fourth coordinate is fine here because Check has refused
            // positions for which it is not finite.
            data.Point = ToArray(AsEigen(position).hnormalized());
            project.GetDatabase()->GetPoints3D().add_or_edit({i_Frame, i_Structure, point}, data);
        } else if (m_RemoveFailed) {
            project.RemovePoint3D(i_Structure, i_Frame, point);
        }
    }
    i_Progress.update(1.0);
    return true;
}

RegeneratePoints3D::EOutcome RegeneratePoints3D::RegenerateOne(StructureId i_Structure,
                                                               FrameId i_Frame, PointId i_Point,
                                                               TVector4& o_Position,
                                                               std::size_t& io_Removed) {
    const VDataManager& project = *m_DataManager;
    std::vector<SensorId> sensors = project.GetSensorIds();
    std::erase_if(sensors, [&](SensorId s) { return !project.HasTrackData(i_Point, i_Frame, s); });
    // A cheap way out before cameras and lenses are fetched; the count is repeated below because
    // sensors can still drop out.
    if (std::ssize(sensors) < m_MinViews) return ETooFewViews;

    VViews views;
    for (const SensorId sensor : sensors) {
        TMatrix3x4 camera;
        VRadialDistortion lens;
        // A sensor without camera or calibration is merely passed over, whereas a link without a
        // readable position below makes the whole point fail.
        if (!project.GetCameraAt(sensor, i_Frame, i_Structure, camera) ||
            !project.GetSensorCalibration(sensor, lens)) {
            continue;
        }
        TVector2 seen;
        if (!project.GetTrackedPosition2D(i_Point, sensor, i_Frame, seen)) return EMissingDetection;
        tnl_vector_3& ideal = views.m_Pixels.emplace_back(0, 0, 1);
        lens.Correct(seen[0], seen[1], ideal.x(), ideal.y());
        views.m_Cameras.emplace_back(AsEigen(camera));
    }
    // With a minimum of 2, three linked sensors of which two have no camera pass the first count
    // and fail here. The floor of 1 keeps an empty list from the code below even if m_MinViews is
    // 0.
    if (std::ssize(views.m_Cameras) < std::max(m_MinViews, 1)) return ETooFewViews;
    // One infinite or undefined value would spread through the whole solution, so such input is
    // turned away before the solver.
    if (!views.AreFinite()) return ENotFinite;

    try {
        if (views.m_Cameras.size() > 1) {
            // Reached with one view only if m_MinViews allows it; by default two are required.
            o_Position = views.Triangulate(m_Stereo);
        } else if (const EOutcome outcome = MoveOntoRay(i_Frame, i_Point, views, o_Position)) {
            if (outcome == ETooFarFromRay) io_Removed += DetachObservations(i_Frame, i_Point);
            return outcome;
        }
    } catch (const tnl_exception&) {
        return ENotFinite;  // A degenerate camera overflowed on the way.
    }
    return Check(views, o_Position);
}

RegeneratePoints3D::EOutcome RegeneratePoints3D::MoveOntoRay(FrameId frame, PointId point,
                                                             const VViews& views,
                                                             TVector4& position) const {
    TVector3 stored;
    if (!m_DataManager->GetPoint3D(GlobalStructureId, frame, point, stored)) {
        return ENoStoredPosition;
    }
    // Turns a depth along the one viewing ray into a point in space.
    const auto atDepth = [&](double depth) -> tnl_vector_3 {
        tnl_vector_4 onRay;
        tmv_point_on_first_ray(onRay, views.m_Cameras, views.m_Pixels, depth);
        return onRay.hnormalized();
    };
    // Two depths are enough to fix the line. It has no ends, so the projection may also land
    // behind the camera, which is left to the cheirality test in Check.
    const auto ray = Eigen::ParametrizedLine<double, 3>::Through(atDepth(0), atDepth(1000));
    const tnl_vector_3 moved = ray.projection(AsEigen(stored));
    // With the default of 0.5, a position 0.3 from the ray is moved, while one 0.8 away is refused
    // and costs the point its links in this frame.
    if ((moved - AsEigen(stored)).norm() > m_SingleViewTolerance) return ETooFarFromRay;
    position = {moved.x(), moved.y(), moved.z(), 1};
    return ERegenerated;
}

RegeneratePoints3D::EOutcome RegeneratePoints3D::Check(const VViews& views,
                                                       const TVector4& position) const {
    const tnl_vector_4 point = AsEigen(position);
    // Both tests are needed: (1, 2, 3, 0) is finite itself but lies at infinity once divided by
    // its last coordinate.
    if (!point.allFinite() || !point.hnormalized().allFinite()) return ENotFinite;
    if (m_CheckCheirality && tmv_point_behind_any_camera(views.m_Cameras, point)) {
        return EBehindCamera;
    }
    // A limit below 1e-12 switches the test off, even when m_CheckReprojectionError is set.
    if (m_CheckReprojectionError && m_MaxReprojectionError >= 1e-12) {
        for (std::size_t i = 0; i < views.m_Cameras.size(); ++i) {
            // Squares are compared to save the root, so a limit of 2 pixels means 4 here. One bad
            // view is enough to refuse the point.
            if (camera_reprojection_distance2(views.m_Cameras[i], point, views.m_Pixels[i]) >
                m_MaxReprojectionError * m_MaxReprojectionError) {
                return EReprojectsBadly;
            }
        }
    }
    return ERegenerated;
}

std::size_t RegeneratePoints3D::DetachObservations(FrameId frame, PointId point) {
    VDataManager& project = *m_DataManager;
    std::size_t removed = 0;
    for (const auto& [sensor, index] : project.GetTrackDataListForPointAtFrame(frame, point)) {
        VBlob_V3 blob;
        // The detection is read while it is still linked, since its kind decides whether it goes
        // too. A link whose detection cannot be read stays and is not counted.
        if (project.GetDetection(frame, sensor, index, blob) &&
            project.RemoveTrackData(point, sensor, frame)) {
            if (blob.IsAppearancePredicted()) project.RemoveDetections(frame, sensor, {index});
            ++removed;
        }
    }
    return removed;
}

TVector4 RegeneratePoints3D::TriangulateTwoViews(const TMatrix3x4& i_CameraA,
                                                 const TMatrix3x4& i_CameraB, TVector2 i_PointA,
                                                 TVector2 i_PointB) {
    const tmv_camera a = AsEigen(i_CameraA);
    const tmv_camera b = AsEigen(i_CameraB);
    return TriangulateWith(ToArray(fundamental_matrix_from_cameras(a, b)), a, b, i_PointA,
                           i_PointB);
}

void RegeneratePoints3D::CorrectPointPair(const TMatrix3& i_F, TVector2& io_PointA,
                                          TVector2& io_PointB) {
    // Works on the epipolar constraint c = B^T F A. Take a pair for which c is just the difference
    // in height, with A at 12 and B at 10: the normals are (0, 1) and (0, -1), a = 0, b = 1, c = 2
    // and d = 1, so the step is 1 and both points end at 11.
    const tnl_matrix_3x3 F = AsEigen(i_F);
    const tnl_matrix_2x2 E = F.topLeftCorner<2, 2>();
    const tnl_vector_3 pointA(io_PointA[0], io_PointA[1], 1);
    const tnl_vector_3 pointB(io_PointB[0], io_PointB[1], 1);
    // Normals of the epipolar lines, the directions in which the constraint changes fastest for
    // each point.
    const tnl_vector_2 normalA = (F.transpose() * pointB).head<2>();
    const tnl_vector_2 normalB = (F * pointA).head<2>();

    const double a = normalB.dot(E * normalA);
    const double b = (normalA.squaredNorm() + normalB.squaredNorm()) / 2;
    const double c = pointB.dot(F * pointA);
    const double d = std::sqrt(b * b - a * c);
    // The smaller root of a * s^2 - 2 * b * s + c = 0. Written this way it does not divide by `a`,
    // which may be 0, nor subtract nearly equal numbers.
    double step = c / (b + d);

    // The normals as they are after the first step; scaling the step to their length makes the
    // second correction. Points that already meet the constraint have c = 0 and do not move.
    const tnl_vector_2 refinedA = normalA - E.transpose() * (step * normalB);
    const tnl_vector_2 refinedB = normalB - E * (step * normalA);
    step *= 2 * d / (refinedA.squaredNorm() + refinedB.squaredNorm());
    AsEigen(io_PointA) -= step * refinedA;
    AsEigen(io_PointB) -= step * refinedB;
}

}  // namespace Fenra
