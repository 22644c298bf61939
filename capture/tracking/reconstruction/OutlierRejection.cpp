/*
 * Takes new links between 3D points and 2D detections away again when they contradict the other
 * cameras or the neighbouring points. RejectOutliers asks FindOutlierDetection for one bad link of
 * a point at a time, detaches it and has the position recomputed from the rest, until the point
 * passes or is down to two links. The 2D tests work with the cameras of one frame, whereas
 * DefiesNeighbours compares the stored position with a spline prediction based on another frame.
 * Predictions made ahead are shared through m_Expected and are dropped at the first outlier.
 */
#include "capture/tracking/reconstruction/OutlierRejection.h"

#include <Eigen/Dense>
#include <algorithm>
#include <limits>

#include "capture/data/DataManager.h"
#include "capture/project/EigenViews.h"
#include "capture/tracking/reconstruction/RegeneratePoints3D.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {
namespace {

constexpr char kLog[] = "Fenra.OutlierRejection";

/// Where one camera sees a point, without distortion.
struct VSight {
    SensorId m_Sensor;
    Eigen::Matrix<double, 3, 4> m_Camera;
    Eigen::Vector2d m_Pixel;

    // Both sides are free of distortion, so the camera matrix alone projects the position and no
    // lens is applied.
    double DistanceTo(const Eigen::Vector3d& position) const {
        return ((m_Camera * position.homogeneous()).hnormalized() - m_Pixel).norm();
    }
};

std::vector<VSight> GetSights(const VDataManager& project, const TSensorLenses& lenses,
                              PointId point, FrameId frame) {
    std::vector<VSight> sights;
    for (const auto& [sensor, lens] : lenses) {
        TVector2 seen;
        TMatrix3x4 camera;
        // A sensor that lacks either the tracked position or a camera for this frame contributes
        // nothing, so there can be fewer sights than lenses.
        if (!project.GetTrackedPosition2D(point, sensor, frame, seen) ||
            !project.GetCameraAt(sensor, frame, GlobalStructureId, camera)) {
            continue;
        }
        VSight& sight = sights.emplace_back(sensor, AsEigen(camera));
        lens.Correct(seen[0], seen[1], sight.m_Pixel.x(), sight.m_Pixel.y());
    }
    return sights;
}

/// The position on which all sights but one agree best.
Eigen::Vector3d PositionWithout(const VSight& excluded, const std::vector<VSight>& sights) {
    // Three sights leave two others, which give four equations for three unknowns. With fewer the
    // position would not be determined, hence the minimum in FindContradiction.
    Eigen::Matrix<double, Eigen::Dynamic, 4> rows(2 * (sights.size() - 1), 4);
    Eigen::Index row = 0;
    for (const VSight& sight : sights) {
        // Compared by address: `excluded` must be an element of `sights`, or the loop would write
        // two rows more than the matrix has.
        if (&sight == &excluded) continue;
        // With camera rows P1, P2 and P3, a pixel (x, y) demands (x * P3 - P1) * X = 0 and (y * P3
        // - P2) * X = 0.
        rows.middleRows<2>(row) =
            sight.m_Pixel * sight.m_Camera.row(2) - sight.m_Camera.topRows<2>();
        row += 2;
    }
    // Fixing the fourth homogeneous coordinate at 1 turns its column into the right-hand side of
    // an ordinary least-squares problem.
    return rows.leftCols<3>().colPivHouseholderQr().solve(-rows.col(3));
}

/// The sight without which the others agree best, if it is further than `limit` from where they
/// have the point. Itself it pulls the point to where none of them is that far off.
std::optional<SensorId> FindContradiction(const std::vector<VSight>& sights, double limit) {
    if (sights.size() < 3) return std::nullopt;
    std::optional<SensorId> odd;
    double leastError = std::numeric_limits<double>::infinity();
    for (const VSight& candidate : sights) {
        const Eigen::Vector3d position = PositionWithout(candidate, sights);
        double error = 0;
        for (const VSight& other : sights) {
            // The candidate had no part in the position, so its own distance must not count
            // against the agreement of the others.
            if (&other != &candidate) error = std::max(error, other.DistanceTo(position));
        }
        if (error >= leastError) continue;
        leastError = error;
        // A better agreement also cancels an earlier accusation. With a limit of 5, leaving A out
        // may bring the others within 3 pixels and accuse A; if leaving C out then brings them
        // within 0.3 and C is 4 pixels off, no sight is accused.
        odd.reset();
        if (candidate.DistanceTo(position) > limit) odd = candidate.m_Sensor;
    }
    return odd;
}

}  // namespace

VOutlierRejection::VOutlierRejection(std::shared_ptr<VDataManager> i_DataManager)
    : m_DataManager(std::move(i_DataManager)),
      m_TPSPredictor(m_DataManager),
      m_RadialDistortions(
          ReadSensorLenses(*m_DataManager, [] { VANTRACE_ERROR(kLog, kMissingLensMessage); })) {}

int VOutlierRejection::RejectOutliers(const std::vector<PointId>& i_Points,
                                      const std::vector<FrameId>& i_LocalFrameOrdering,
                                      std::size_t i_FrameLocalIndex, const VOutlierTests& i_Tests,
                                      TFrameLinks& io_TracksAddedThisFrame) {
    if (!VANTRACE_CHECK(i_FrameLocalIndex < i_LocalFrameOrdering.size())) return 0;
    if (i_Points.empty()) return 0;

    const FrameId frame = i_LocalFrameOrdering[i_FrameLocalIndex];
    std::map<SensorId, TDetectionMap> tracked;
    for (const SensorId sensor : m_DataManager->GetSensorIds()) {
        m_DataManager->GetTrackedDetections(frame, sensor, tracked[sensor]);
    }
    RegeneratePoints3D regenerator(m_DataManager);
    // A position that cannot be recomputed stays stored, so the next round of the loop still has
    // something to test.
    regenerator.m_RemoveFailed = false;

    // Good for as long as nothing is removed, which is mostly to the end.
    if (i_Tests.m_RemoveOutliers3D) {
        m_Expected = m_TPSPredictor.Predict3D(i_Points, i_LocalFrameOrdering, i_FrameLocalIndex,
                                              m_NumTPSPoints, i_Tests.m_SameGroupOnly);
    }
    int removed = 0;
    for (const PointId point : i_Points) {
        // A point without new links gets an empty entry here, and FindOutlierDetection then finds
        // nothing to remove.
        TPointLinks& added = io_TracksAddedThisFrame[point];
        SensorId worst;
        while (FindOutlierDetection(point, i_LocalFrameOrdering, i_FrameLocalIndex, i_Tests, added,
                                    tracked, worst)) {
            VANTRACE_DEBUG(kLog, "Removing bad detection from outlier point with PointId [%d]",
                           point);
            // What follows can move or delete a position that served as a neighbour in the other
            // predictions, so DefiesNeighbours has to predict afresh from here on.
            m_Expected.clear();
            TPointLinks links;
            m_DataManager->GetTrackDataForPointAtFrame(point, frame, links);
            if (links.size() <= 2) {
                // Two links go together only if both are new. With two links of which one is
                // older, the point stays as it is, outlier or not.
                if (added.size() >= links.size()) {
                    removed += RemovePointFromFrame(links, point, frame);
                    // This ends the life of `added`, so the loop must be left without touching it
                    // again.
                    io_TracksAddedThisFrame.erase(point);
                }
                break;
            }
            removed += Detach(point, frame, worst, links.at(worst));
            // Erased whether or not Detach succeeded: `worst` is one of the added links, so they
            // shrink in each round and the loop ends.
            added.erase(worst);
            if (!m_DataManager->IsHeadBarPoint(point)) {
                std::size_t detached = 0;
                regenerator.RegeneratePoint(GlobalStructureId, frame, point, detached);
            }
        }
    }
    m_Expected.clear();
    return removed;
}

bool VOutlierRejection::FindOutlierDetection(
    PointId i_Point, const std::vector<FrameId>& i_LocalFrameOrdering,
    std::size_t i_FrameLocalIndex, const VOutlierTests& i_Tests, const TPointLinks& i_AddedLinks,
    const std::map<SensorId, TDetectionMap>& i_TrackedDetections, SensorId& o_SensorId) {
    const VDataManager& project = *m_DataManager;
    const FrameId frame = i_LocalFrameOrdering.at(i_FrameLocalIndex);
    TVector3 position;
    if (!project.GetPoint3D(GlobalStructureId, frame, i_Point, position)) return false;

    double worstResidual2 = 0;
    for (const auto& [sensor, added] : i_AddedLinks) {
        Point2DIndex linked;
        VBlob_V3 blob;
        // A link that was removed or now leads to another detection since it was recorded is not
        // judged.
        if (!project.GetTrackedPoint2DIndex(i_Point, frame, sensor, linked) || linked != added ||
            !project.GetDetection(frame, sensor, linked, blob)) {
            continue;
        }
        const auto others = i_TrackedDetections.find(sensor);
        // This test comes before the residuals because a predicted detection on top of another
        // tracked one goes however well it reprojects.
        if (blob.IsAppearancePredicted() && others != i_TrackedDetections.end() &&
            IsNearOtherDetection(blob.GetCentreD(), linked, others->second)) {
            o_SensorId = sensor;
            return true;
        }
        TMatrix3x4 camera;
        if (!project.GetCameraAt(sensor, frame, GlobalStructureId, camera)) continue;
        const double residual2 = SquaredDistance(
            ProjectToImage(camera, m_RadialDistortions[sensor], position), blob.GetCentreD());
        if (residual2 > worstResidual2) {
            worstResidual2 = residual2;
            o_SensorId = sensor;
        }
    }

    // No added link had a measurable error, so `o_SensorId` names none, and the 3D test below must
    // not report an outlier without a sensor.
    if (worstResidual2 == 0) return false;
    if (i_Tests.m_RemoveOutliers2D) {
        constexpr double kLeastShare = 0.25;  // of its error that a wrong link shows itself
        const double worst = std::sqrt(worstResidual2), limit = i_Tests.m_Threshold2D;
        // Below a quarter of the limit the costlier search is skipped. With a limit of 5 pixels, a
        // worst error of 2 is allowed by itself but exceeds 1.25, so the sights are still compared
        // with one another.
        if (worst > kLeastShare * limit) {
            const auto odd =
                FindContradiction(GetSights(project, m_RadialDistortions, i_Point, frame), limit);
            // An older link may be the odd one, but it is not up for removal here; the plain limit
            // then decides about the new ones.
            if (odd && i_AddedLinks.contains(*odd)) {
                o_SensorId = *odd;
                return true;
            }
        }
        if (worst > limit) return true;
    }
    // If the point fails this test, the sensor reported is the one with the largest reprojection
    // error among the new links.
    return i_Tests.m_RemoveOutliers3D &&
           DefiesNeighbours(i_Point, position, i_LocalFrameOrdering, i_FrameLocalIndex, i_Tests);
}

bool VOutlierRejection::DefiesNeighbours(PointId point, const TVector3& position,
                                         const std::vector<FrameId>& frames, std::size_t index,
                                         const VOutlierTests& tests) {
    FrameId reference;
    TVector3 expected;
    const auto known = m_Expected.find(point);
    // An entry is absent after an outlier was found or when the point had no reference frame; in
    // the latter case the new attempt fails too and the point is not accused.
    if (known != m_Expected.end()) {
        expected = known->second;
    } else if (!m_TPSPredictor.Predict3D(point, frames, index, expected, reference, m_NumTPSPoints,
                                         tests.m_SameGroupOnly)) {
        return false;
    }
    // The cheaper test clears most work away: with a limit of 5, a point 7 off the plain
    // prediction but 3 off the robust one is kept.
    if (Distance(expected, position) <= tests.m_Threshold3D) return false;
    // The fault may be a neighbour's, so the robust prediction has the last word.
    return m_TPSPredictor.Predict3DRansac(point, frames, index, expected, reference, m_NumTPSPoints,
                                          VTPSPredictor::kRobustRounds,
                                          VTPSPredictor::kRobustSubsetSize,
                                          VTPSPredictor::kRobustSeed, tests.m_SameGroupOnly) &&
           Distance(expected, position) > tests.m_Threshold3D;
}

int VOutlierRejection::RemovePointFromFrame(const TPointLinks& i_Links, PointId i_Point,
                                            FrameId i_Frame) {
    int removed = 0;
    for (const auto& [sensor, detection] : i_Links) {
        removed += Detach(i_Point, i_Frame, sensor, detection);
    }
    m_DataManager->RemovePoint3D(GlobalStructureId, i_Frame, i_Point);
    return removed;
}

bool VOutlierRejection::Detach(PointId point, FrameId frame, SensorId sensor,
                               Point2DIndex detection) {
    // The link goes before its detection. If there was none to remove, the detection stays and
    // nothing is counted.
    if (!m_DataManager->RemoveTrackData(point, sensor, frame)) return false;
    VANTRACE_DEBUG(kLog,
                   "Removing detaching bad detection Point2DIndex [%d] from Point [%d], sensor "
                   "[%d] frame [%d]",
                   detection, point, sensor, frame);
    VBlob_V3 blob;
    // A detection with predicted appearance is deleted along with its link, while another kind
    // stays available without one.
    if (m_DataManager->GetDetection(frame, sensor, detection, blob) &&
        blob.IsAppearancePredicted()) {
        VANTRACE_DEBUG(kLog, "Removing bad detection Point2DIndex [%d]", detection);
        m_DataManager->RemoveDetections(frame, sensor, {detection});
    }
    return true;
}

bool VOutlierRejection::IsNearOtherDetection(const TVector2& i_Position, Point2DIndex i_Self,
                                             const TDetectionMap& i_Detections) const {
    const double radius2 = m_PredictedDetectionRadius * m_PredictedDetectionRadius;
    return std::ranges::any_of(i_Detections, [&](const auto& other) {
        // Without the index test each linked detection would find itself at distance 0. The radius
        // itself is outside: with 2 pixels, 1.5 gives 2.25 < 4 and counts, 2 does not.
        return other.first != i_Self &&
               SquaredDistance(other.second.GetCentreD(), i_Position) < radius2;
    });
}

}  // namespace Fenra
