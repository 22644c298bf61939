#pragma once

#include <memory>
#include <vector>

#include "capture/data/DataManagerDetections.h"
#include "capture/tracking/reconstruction/TPSPredictor.h"

namespace Fenra {

/// The detections to which one point is linked in one frame, and those of many points.
using TPointLinks = std::map<SensorId, Point2DIndex>;
using TFrameLinks = std::map<PointId, TPointLinks>;

struct VOutlierTests {
    bool m_RemoveOutliers2D = true;
    double m_Threshold2D = 5;  ///< The largest reprojection error, in pixels.
    bool m_RemoveOutliers3D = true;
    double m_Threshold3D =
        5;  ///< The largest distance from the spline's prediction, in millimetres.
    bool m_SameGroupOnly = false;  ///< Predicts only from points of the same kind.
};

/// Undoes new links that do not fit: a predicted detection on top of another tracked one, a
/// detection that reprojects badly, or those of a point that moved against its neighbours.
class VOutlierRejection {
public:
    explicit VOutlierRejection(std::shared_ptr<VDataManager> i_DataManager);

    /// Takes a point's worst link away while it has more than two. A point that is still an outlier
    /// then loses both and its position, unless one of them is older. Returns the links removed.
    int RejectOutliers(const std::vector<PointId>& i_Points,
                       const std::vector<FrameId>& i_LocalFrameOrdering,
                       std::size_t i_FrameLocalIndex, const VOutlierTests& i_Tests,
                       TFrameLinks& io_TracksAddedThisFrame);

    /// True when one of `i_AddedLinks` should go; `o_SensorId` then tells which.
    bool FindOutlierDetection(PointId i_Point, const std::vector<FrameId>& i_LocalFrameOrdering,
                              std::size_t i_FrameLocalIndex, const VOutlierTests& i_Tests,
                              const TPointLinks& i_AddedLinks,
                              const std::map<SensorId, TDetectionMap>& i_TrackedDetections,
                              SensorId& o_SensorId);

    /// Removes the links, the predicted detections among them and the point's position. Returns
    /// the number of links removed.
    int RemovePointFromFrame(const TPointLinks& i_Links, PointId i_Point, FrameId i_Frame);

    bool IsNearOtherDetection(const TVector2& i_Position, Point2DIndex i_Self,
                              const TDetectionMap& i_Detections) const;

    /// See `VTPSPredictor::StartPass`.
    void StartPass(bool remember) { m_TPSPredictor.StartPass(remember); }

private:
    bool DefiesNeighbours(PointId point, const TVector3& position,
                          const std::vector<FrameId>& frames, std::size_t index,
                          const VOutlierTests& tests);
    bool Detach(PointId point, FrameId frame, SensorId sensor, Point2DIndex detection);

    std::shared_ptr<VDataManager> m_DataManager;
    VTPSPredictor m_TPSPredictor;
    std::map<PointId, TVector3> m_Expected;  ///< Predicted ahead for `RejectOutliers`.
    TSensorLenses m_RadialDistortions;
    int m_NumTPSPoints = 30;
    double m_PredictedDetectionRadius = 2.0;  ///< In pixels.
};

}  // namespace Fenra
