#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "capture/data/DataManagerBase.h"
#include "capture/tracking/reconstruction/Geometry.h"
#include "capture/tracking/reconstruction/Sightings.h"
#include "capture/tracking/reconstruction/ThinPlateSpline.h"
#include "capture/utils/ThreadPool.h"

namespace Fenra {

/// Predicts where a point is in one frame from how its neighbours moved since a reference frame:
/// the nearest earlier frame of the ordering, or else the nearest later one, in which the point's
/// position was not itself predicted.
///
/// Without such a frame a prediction is false and writes nothing. With fewer than four neighbours
/// the point stays where it was. A negative number of points means all of them; `i_SameKind` keeps
/// face points and head-bar points apart.
class VTPSPredictor {
public:
    explicit VTPSPredictor(std::shared_ptr<VDataManager> i_DataManager);

    bool Predict3D(PointId i_Point, const std::vector<FrameId>& i_LocalFrameOrdering,
                   std::size_t i_FrameLocalIndex, TVector3& o_Position, FrameId& o_ReferenceFrame,
                   int i_NumPointsToUse, bool i_SameKind);

    /// The same for many points at once, on several threads. Leaves out those without a prediction.
    std::map<PointId, TVector3> Predict3D(const std::vector<PointId>& i_Points,
                                          const std::vector<FrameId>& i_LocalFrameOrdering,
                                          std::size_t i_FrameLocalIndex, int i_NumPointsToUse,
                                          bool i_SameKind);

    /// The median, coordinate by coordinate, of the predictions from random subsets of the
    /// neighbours. Reseeds the thread's random engine, unless `i_Seed` is -1.
    bool Predict3DRansac(PointId i_Point, const std::vector<FrameId>& i_LocalFrameOrdering,
                         std::size_t i_FrameLocalIndex, TVector3& o_Position,
                         FrameId& o_ReferenceFrame, int i_NumPointsToUse, int i_NumRANSACs,
                         int i_NumRANSACPointsToUse, int i_Seed, bool i_SameKind);

    /// In pixels of a sensor's image. Also false when the sensor has no camera in that frame.
    bool Predict2D(PointId i_Point, const std::vector<FrameId>& i_LocalFrameOrdering,
                   std::size_t i_FrameLocalIndex, SensorId i_Sensor, TVector2& o_Position,
                   FrameId& o_ReferenceFrame, int i_NumPointsToUse, bool i_SameKind);

    /// Makes predictions for a long-lost point as fast as for others; see `VSightings::StartPass`.
    void StartPass(bool remember) { m_Sightings.StartPass(remember); }

    /// The settings with which tracking asks for a robust second opinion.
    static constexpr int kRobustRounds = 15;
    static constexpr int kRobustSubsetSize = 10;
    static constexpr int kRobustSeed = 0;

private:
    /// Of a point that was measured in two frames.
    struct VMove {
        PointId m_Id;
        bool m_IsHeadBar;
        VCorrespondence m_Positions;
    };
    struct VNeighbourhood {
        FrameId m_ReferenceFrame;
        TVector3 m_ReferencePosition;
        std::vector<VCorrespondence> m_Correspondences;
    };

    /// Where a prediction starts, with the moves from that frame to the wanted one.
    struct VReference {
        PointId m_Point;
        bool m_IsHeadBar;
        FrameId m_Frame;
        TVector3 m_Position;
        const std::vector<VMove>& m_Moves;
    };

    std::optional<VReference> FindReference(PointId point, const std::vector<FrameId>& frames,
                                            std::size_t index);
    static VNeighbourhood GatherCorrespondences(const VReference& reference, int maxCount,
                                                bool sameKind);
    static TVector3 Predict(const VNeighbourhood& neighbourhood);

    /// By ascending id; read once, and kept until `DropStaleMoves` finds the project changed.
    const std::vector<VMove>& MovesBetween(FrameId from, FrameId to);
    void DropStaleMoves();

    std::shared_ptr<VDataManager> m_DataManager;
    TSensorLenses m_MapSensorDistorsion;
    VSightings<PointId> m_Sightings;  ///< Of measured positions.
    std::map<std::pair<FrameId, FrameId>, std::vector<VMove>> m_Moves;
    TChangeCounts m_ChangeCounts;
    std::unique_ptr<UtilsThreading::VThreadPool> m_Threads;
};

/// The mean of the middle two for an even count; not a number for none.
double Median(std::vector<double> values);

/// `k` distinct indices below `n`, or all if there are fewer, by the thread's random engine.
std::vector<std::size_t> ChooseRandomSubset(std::size_t k, std::size_t n);

}  // namespace Fenra
