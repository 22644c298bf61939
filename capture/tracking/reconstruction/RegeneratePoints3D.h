#pragma once

#include <memory>
#include <vector>

#include "capture/project/Rows.h"
#include "libs/multiview/progress/tmv_progress.h"

namespace Fenra {

class VDataManager;

/// Recomputes the positions of face points from their tracked detections. Several views are
/// triangulated; a single view moves the stored position onto its ray.
class RegeneratePoints3D {
public:
    enum EOutcome : int {
        ERegenerated = 0,
        ETooFewViews = 1,
        ENotFinite = 2,
        EBehindCamera = 3,
        EReprojectsBadly = 4,
        EMissingDetection = 5,
        ENoStoredPosition = 7,
        ETooFarFromRay = 8,  ///< The point's links in this frame have been removed.
    };

    explicit RegeneratePoints3D(std::shared_ptr<VDataManager> i_DataManager)
        : m_DataManager(std::move(i_DataManager)) {}

    /// False only for an unknown structure or frame. Head-bar points are passed over, and
    /// `o_Removed` counts the links that each of the other points lost, then holds zeros.
    bool Regenerate(StructureId i_Structure, FrameId i_Frame, const std::vector<PointId>& i_Points,
                    std::vector<std::size_t>& o_Removed, tmv_progress i_Progress = {});
    bool RegeneratePoint(StructureId i_Structure, FrameId i_Frame, PointId i_Point,
                         std::size_t& o_Removed);

    /// Computes a homogeneous position without storing it.
    EOutcome RegenerateOne(StructureId i_Structure, FrameId i_Frame, PointId i_Point,
                           TVector4& o_Position, std::size_t& io_Removed);

    /// The homogeneous point seen at two undistorted pixels; not finite for parallel rays.
    static TVector4 TriangulateTwoViews(const TMatrix3x4& i_CameraA, const TMatrix3x4& i_CameraB,
                                        TVector2 i_PointA, TVector2 i_PointB);

    /// Moves both points as little as it takes to meet B^T F A = 0 (Lindstrom, "Triangulation made
    /// easy", 2010, niter2).
    static void CorrectPointPair(const TMatrix3& i_F, TVector2& io_PointA, TVector2& io_PointB);

    int m_MinViews = 2;
    bool m_CheckCheirality = true;
    double m_MaxReprojectionError = 2.0;  ///< In pixels.
    bool m_CheckReprojectionError = false;
    bool m_RemoveFailed = true;          ///< A point that fails loses its stored position.
    double m_SingleViewTolerance = 0.5;  ///< The longest move onto a ray, in millimetres.

private:
    struct VViews;
    /// Two cameras with their fundamental matrix.
    struct VStereo {
        TMatrix3x4 m_A{}, m_B{};
        TMatrix3 m_F{};
    };

    EOutcome MoveOntoRay(FrameId frame, PointId point, const VViews& views,
                         TVector4& position) const;
    EOutcome Check(const VViews& views, const TVector4& position) const;
    std::size_t DetachObservations(FrameId frame, PointId point);

    std::shared_ptr<VDataManager> m_DataManager;
    VStereo m_Stereo;
};

}  // namespace Fenra
