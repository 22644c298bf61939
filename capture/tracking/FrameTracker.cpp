/*
 * Tracks the markers of one frame, starting from the frame before it. `Run` sets up the camera
 * poses and then works in steps that predict 3D positions, match them to detections and adjust the
 * result. `m_Predictions` holds the points still being looked for, and `TrackStep` is the common
 * path that matches them, adds tracks, rejects outliers and strikes off finished points.
 * `m_IsAdjusted` says whether `Bundle` has seen the latest tracks, so code that changes a track
 * must clear it. `m_TracksAdded` records what `TakeBack` has to undo.
 */
#include "capture/tracking/FrameTracker.h"

#include <algorithm>
#include <iterator>
#include <limits>
#include <utility>

#include "capture/data/DataManager.h"
#include "capture/tracking/patch/Pixels.h"
#include "capture/tracking/reconstruction/Bundler.h"
#include "capture/tracking/reconstruction/ExpressionFit.h"
#include "capture/tracking/reconstruction/HeadBarSearch.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {
namespace {

constexpr char kLog[] = "Fenra.Tracker";
constexpr int kTPSNumPointsToUse = 40;
// Serves twice in `PredictWithTPS`: as the distance from the expected position at which a
// prediction is doubted, and as the distance at which the robust one replaces it.
constexpr double kTPSJumpLimit = 15.0;      // millimetres
constexpr double kReplacementRadius = 2.0;  // pixels

// Step 3 tries to replace a linked blob for which this is false by one for which it is true.
bool IsReal(const VBlob_V3& blob) {
    return blob.IsDetected() || blob.IsAddedByUser();
}

/// For the log: the detection on the i-th sensor, or -1.
std::int64_t DetectionNumber(const VMatchCandidate& match, std::size_t i) {
    // `DiscardMatch` logs four slots whatever the number of sensors, so `i` may lie past the end.
    return i < match.m_Detections.size() ? static_cast<std::int64_t>(match.m_Detections[i].Value())
                                         : -1;
}

}  // namespace

// `index` must be at least 1, because the previous frame is looked up here. A second pass starts
// out as adjusted, so `Bundle` does nothing in it until a track changes.
VFrameTracker::VFrameTracker(const std::shared_ptr<VDataManager>& dataManager,
                             VBlobMatcher& matcher, VTPSPredictor& predictor,
                             VOutlierRejection& rejection, const VTrackingPass& pass,
                             std::size_t index, const TSensorImages& images,
                             const TSensorImages& previousImages)
    : m_Project(dataManager),
      m_BlobMatcher(matcher),
      m_TPSPredictor(predictor),
      m_OutlierRejection(rejection),
      m_Pass(pass),
      m_Parameters(pass.m_Parameters),
      m_Index(index),
      m_Frame(pass.m_Frames.at(index)),
      m_PreviousFrame(pass.m_Frames.at(index - 1)),
      m_Sensors(dataManager->GetSensorIds()),
      m_Images(images),
      m_PreviousImages(previousImages),
      m_Regenerator(dataManager),
      m_HeadBarDistance(pass.m_Parameters.HeadBarTrackingDistance),
      m_IsAdjusted(pass.m_IsSecondPass) {
    m_Regenerator.m_RemoveFailed = false;
}

bool VFrameTracker::Run() {
    CarryHeadBarOntoMissingImages();
    // Failure ends the frame before any tracking, but the head-bar blobs already carried over and
    // the poses already copied for earlier sensors stay.
    if (!CopyCameraPoses()) return false;
    TrackByVelocity();
    TrackByNeighbours();
    ReplacePredictedDetections();

    VANTRACE_DEBUG(kLog, "Step 4");
    if (!m_Pass.m_TrackSubset) {
        const VScopedCompoundEdit edit(m_Project, "Internal : Final Bundle");
        VANTRACE_DEBUG(kLog, "Final Bundle");
        // Step 2 leaves the frame adjusted, so this has work to do only if step 3 has swapped a
        // detection.
        Bundle();
    }
    {
        const VScopedCompoundEdit edit(m_Project, "Internal : Step 4");
        PredictMissingPoints();
    }
    if (m_Parameters.AllowSingleSensorTracking) TrackOnSingleSensors();
    // Likewise, this acts only if single-sensor tracking has changed a track, as storing predicted
    // points does not clear `m_IsAdjusted`.
    Bundle();
    // Comes last because an untracked blob could still have been linked by any of the steps
    // before.
    RemoveDanglingDetections();
    return true;
}

// Removes the tracks that this object added to the points of the pass. Camera poses and detections
// are left as they are.
void VFrameTracker::TakeBack() {
    const VScopedCompoundEdit edit(m_Project, "Internal : Take back the face");
    for (const PointId point : m_Pass.m_Points) {
        for (const auto& [sensor, detection] : m_TracksAdded[point]) {
            m_Project->RemoveTrackData(point, sensor, m_Frame);
        }
        // A point keeps its 3D position while any other track in this frame supports it. One that
        // was merely predicted has no track and goes too.
        if (m_Project->GetTrackDataListForPointAtFrame(m_Frame, point).empty()) {
            m_Project->RemovePoint3D(GlobalStructureId, m_Frame, point);
        }
    }
}

void VFrameTracker::CarryHeadBarOntoMissingImages() {
    for (const auto& [sensor, image] : m_Images) {
        if (!image.empty()) continue;
        VANTRACE_ERROR(kLog, "No detections found on frame [%d] sensor [%d]", m_Frame, sensor);
        for (const PointId point : m_Project->GetHeadBarPointIds()) {
            VBlob_V3 blob;
            if (m_Project->GetTrackedDetection(point, sensor, blob, m_PreviousFrame)) {
                // Adds the blob as a detection only. No track is set here, so the point must still
                // be matched like any other.
                m_Project->AddDetection(m_Frame, sensor, blob);
            }
        }
    }
}

bool VFrameTracker::CopyCameraPoses() {
    const VScopedCompoundEdit edit(m_Project,
                                   "Internal : Copy previous camera poses to the current frame");
    for (const SensorId sensor : m_Sensors) {
        VCameraPose pose;
        // The previous pose is demanded even where the copy is then skipped, so a sensor without
        // one fails the frame in every kind of pass.
        if (!m_Project->FindCameraPose(sensor, GlobalStructureId, m_PreviousFrame, pose.R,
                                       pose.t)) {
            VANTRACE_ERROR(kLog, "No camera pose from frame [%d], sensor [%d]", m_PreviousFrame,
                           sensor);
            return false;
        }
        // A second pass keeps the poses it finds. A subset pass copies one only where the frame
        // has none, and nothing here adjusts it afterwards.
        if (m_Pass.m_IsSecondPass ||
            (m_Pass.m_TrackSubset &&
             m_Project->HasCameraPose(sensor, GlobalStructureId, m_Frame))) {
            VANTRACE_DEBUG(kLog, "Skipping copy camera for Sensor [%d] Frame [%d]", sensor,
                           m_Frame);
        } else {
            m_Project->SetCameraPose(sensor, GlobalStructureId, m_Frame, pose.R, pose.t);
        }
    }
    return true;
}

// Step 1 fills `m_Predictions` for every kind of pass, but matches only in a full first pass. The
// others go on to step 2 with the predictions alone.
void VFrameTracker::TrackByVelocity() {
    const VScopedCompoundEdit edit(m_Project, "Internal : Step 1");
    VANTRACE_DEBUG(kLog, "Step 1");
    for (const PointId point : m_Pass.m_Points) {
        if (const auto predicted = PredictPoint(point)) m_Predictions[point] = *predicted;
    }
    if (!m_Pass.m_TrackSubset && !m_Pass.m_IsSecondPass) {
        // The head bar goes first, so that the cameras are settled before the face is fitted and
        // searched for.
        if (m_Pass.m_SameGroupOnly) FollowHeadBar();
        const bool isFitted = m_Pass.m_SameGroupOnly && FollowExpression();
        // Fitted positions are searched for within the distance meant for neighbour predictions.
        // Without a fit, the velocity predictions get the general tracking distance, and the
        // matcher is told that markers may have stopped.
        TrackStep(isFitted ? m_Parameters.TPSPredictionDistance : m_Parameters.TrackingDistance,
                  ETwoSensors, /*mayHaveStopped=*/!isFitted);
        // `m_IsAdjusted` stays false after this, so the first `Bundle` of step 2 still runs its
        // own adjustment on the result.
        if (!m_IsAdjusted) Bundler::BundleFrameRigid(m_Project, m_Frame);
    }
    VANTRACE_DEBUG(kLog, "Predictions after step 1 : %d", m_Predictions.size());
}

// Tracks the head bar alone by setting the face predictions aside, since `TrackStep` looks for
// whatever `m_Predictions` holds. Each round that gains a track is followed by an adjustment, from
// which the next round starts.
void VFrameTracker::FollowHeadBar() {
    TPredictions face = std::exchange(m_Predictions, {});
    const auto isHeadBar = [&](const auto& entry) {
        return m_Project->IsHeadBarPoint(entry.first);
    };
    std::ranges::copy_if(face, std::inserter(m_Predictions, m_Predictions.end()), isHeadBar);
    std::erase_if(face, isHeadBar);
    for (const auto& [sensor, image] : m_Images) {
        if (!image.empty()) AimAtHeadBar(*m_Project, sensor, m_PreviousFrame, m_Frame);
    }
    for (const int reach : {1, 2}) {  // A camera that was knocked shows it further away.
        // `TrackStep` reads the distance from this member. The first search uses the configured
        // value and the second doubles it, each repeated until it gains nothing.
        m_HeadBarDistance = reach * static_cast<double>(m_Parameters.HeadBarTrackingDistance);
        while (TrackStep(m_Parameters.TrackingDistance, ETwoSensors) > 0) Bundle();
    }
    // Restored because the later steps pass the same member to the matcher.
    m_HeadBarDistance = m_Parameters.HeadBarTrackingDistance;
    // The two sets share no point, so every face prediction moves back. Head-bar points not yet
    // seen by all their sensors remain as well.
    m_Predictions.merge(face);
}

// Replaces the velocity predictions of the face by those of a fitted expression. Without a fit
// they stay unchanged, and the caller searches more loosely.
bool VFrameTracker::FollowExpression() {
    std::vector<TVector3*> predictions;
    std::vector<TVector3> face;
    for (auto& [point, position] : m_Predictions) {
        if (m_Project->IsHeadBarPoint(point)) continue;
        // The pointer leads into the map, which must not lose entries before the results are
        // written back. Both lists grow together, so index i means the same point in each, and the
        // fit has to keep that order.
        predictions.push_back(&position);
        face.push_back(position);
    }
    const auto fitted = FitExpression(*m_Project, m_Frame, face);
    if (!fitted) return false;
    for (std::size_t i = 0; i < face.size(); ++i) *predictions[i] = (*fitted)[i];
    return true;
}

// Repeats prediction, matching and adjustment, as each point gained can serve as a neighbour for
// those still missing. A round with no net gain ends the loop, also when rejections outweigh the
// new tracks.
void VFrameTracker::TrackByNeighbours() {
    const VScopedCompoundEdit edit(m_Project, "Internal : Step 2");
    VANTRACE_DEBUG(kLog, "Step 2");
    int gained = 0;
    do {
        for (auto& [point, position] : m_Predictions) {
            // Nothing will be looked for there, but it takes another step to strike the point off.
            if (IsFinished(point)) continue;
            // The current position serves both as the expectation against which a jump is judged
            // and as the fallback when no neighbour prediction can be made.
            position = PredictWithTPS(point, position).value_or(position);
        }
        gained = TrackStep(m_Parameters.TPSPredictionDistance, ETwoSensors);
        Bundle();
    } while (gained > 0);
}

// Accepts points seen by one sensor, which the earlier steps refuse. New predictions are made
// after each round, but the adjustment is left to `Run` once the loop has ended.
void VFrameTracker::TrackOnSingleSensors() {
    VANTRACE_DEBUG(kLog, "Step 5  Single sensor tracking");
    int gained = 0;
    do {
        gained = TrackStep(m_Parameters.SingleSensorTrackingDistance, ESingleSensor);
        PredictMissingPoints();
    } while (gained > 0);
}

void VFrameTracker::RemoveDanglingDetections() {
    for (const SensorId sensor : m_Sensors) {
        TDetectionMap untracked;
        m_Project->GetUntrackedDetections(m_Frame, sensor, untracked);
        for (const auto& [index, blob] : untracked) {
            // Detected blobs may stay without a track. The others are of use only while a point is
            // linked to them. Removal is done while looping over a separate map filled beforehand.
            if (blob.IsDetected()) continue;
            VANTRACE_DEBUG(kLog,
                           "Dangling AppearancePredicted or AddedByUser detection!  "
                           "Frame [%d] Sensor [%d] Point2DIndex [%d]",
                           m_Frame, sensor, index);
            m_Project->RemoveDetections(m_Frame, sensor, {index});
        }
    }
}

// Assumes that the point keeps its velocity: from 10 to 12 on an axis it is expected at 14. In the
// second frame of a pass, or without an older position, it is expected to stand still. There is no
// result without a position in the previous frame.
std::optional<TVector3> VFrameTracker::PredictPoint(PointId point) const {
    TVector3 position, before;
    if (!m_Project->GetPoint3D(GlobalStructureId, m_PreviousFrame, point, position)) {
        return std::nullopt;
    }
    if (m_Index >= 2 &&
        m_Project->GetPoint3D(GlobalStructureId, m_Pass.m_Frames[m_Index - 2], point, before)) {
        for (int axis = 0; axis < 3; ++axis) position[axis] += position[axis] - before[axis];
    }
    return position;
}

std::optional<TVector3> VFrameTracker::PredictWithTPS(PointId point,
                                                      const std::optional<TVector3>& expected) {
    FrameId reference;
    TVector3 plain, robust;
    if (!m_TPSPredictor.Predict3D(point, m_Pass.m_Frames, m_Index, plain, reference,
                                  kTPSNumPointsToUse, m_Pass.m_SameGroupOnly)) {
        return std::nullopt;
    }
    // The robust prediction is tried only when the plain one has nothing to be compared with or
    // lies over 15 mm from the expectation. It wins only if it also differs from the plain one by
    // over 15 mm; at 5 mm apart the plain one stands. The expected position itself is never
    // returned.
    const bool isDoubtful = !expected || Distance(plain, *expected) > kTPSJumpLimit;
    if (isDoubtful &&
        m_TPSPredictor.Predict3DRansac(point, m_Pass.m_Frames, m_Index, robust, reference,
                                       kTPSNumPointsToUse, VTPSPredictor::kRobustRounds,
                                       VTPSPredictor::kRobustSubsetSize, VTPSPredictor::kRobustSeed,
                                       m_Pass.m_SameGroupOnly) &&
        Distance(robust, plain) > kTPSJumpLimit) {
        return robust;
    }
    return plain;
}

// Stores a neighbour prediction for each face point that has no position of its own in this frame.
// Positions of any other type are left alone, while earlier predictions are made afresh.
void VFrameTracker::PredictMissingPoints() {
    for (const PointId point : m_Pass.m_Points) {
        VPoint3DData stored;
        const bool isStored = m_Project->GetPoint3DData(GlobalStructureId, m_Frame, point, stored);
        if (m_Project->IsHeadBarPoint(point) || (isStored && stored.Type != kPredictedPointType)) {
            continue;
        }
        // An earlier prediction is the better expectation where there is one; otherwise the
        // velocity supplies it, if it can.
        const auto position = PredictWithTPS(point, isStored ? stored.Point : PredictPoint(point));
        if (!position) continue;

        VPoint3DData predicted;
        predicted.Point = *position;
        // The type marks the position as replaceable, which is what the test above relies on in
        // the next call.
        predicted.Type = kPredictedPointType;
        m_Project->GetDatabase()->GetPoints3D().add_or_edit({m_Frame, GlobalStructureId, point},
                                                            predicted);
        // Puts the point back among those looked for, so that `TrackOnSingleSensors` searches at
        // the new position.
        m_Predictions[point] = *position;
    }
}

// Does one round of matching and returns the net number of views gained, which the callers' loops
// use to decide whether to go on. With nothing left to look for it returns 0 and so ends them.
int VFrameTracker::TrackStep(double searchDistance, EViews views, bool mayHaveStopped) {
    if (m_Predictions.empty()) return 0;

    const VMatchSettings settings{
        .m_SearchDistance = searchDistance,
        .m_HeadBarTrackingDistance = m_HeadBarDistance,
        .m_PatchMatchThreshold = m_Parameters.PatchMatchThreshold,
        .m_BlobSizeDifferenceThreshold = m_Parameters.BlobSizeDifferenceThreshold,
        .m_PatchMatchSize = ToPixel(m_Parameters.PatchMatchSize),
        .m_MayHaveStopped = mayHaveStopped,
        .m_Force = m_Parameters.TryAndForceTrackingResult};
    std::vector<VMatchCandidate> matches;
    m_BlobMatcher.Match(m_Predictions, m_Pass.m_Frames, m_Index, m_Images, m_PreviousImages,
                        settings, matches);
    std::vector<PointId> accepted;
    int gained = AddMatches(matches, views, accepted);

    // Adjusts before the outlier tests, so that the new tracks are judged against cameras that
    // already take them into account.
    if (m_Parameters.RemoveOutliers2D || m_Parameters.RemoveOutliers3D) Bundle();
    if (!m_Parameters.TryAndForceTrackingResult) {
        const VOutlierTests tests{.m_RemoveOutliers2D = m_Parameters.RemoveOutliers2D,
                                  .m_Threshold2D = m_Parameters.OutlierRemovalThreshold2D,
                                  .m_RemoveOutliers3D = m_Parameters.RemoveOutliers3D,
                                  .m_Threshold3D = m_Parameters.OutlierRemovalThreshold3D,
                                  .m_SameGroupOnly = m_Pass.m_SameGroupOnly};
        const int removed = m_OutlierRejection.RejectOutliers(accepted, m_Pass.m_Frames, m_Index,
                                                              tests, m_TracksAdded);
        // The adjustment above included the rejected tracks, so it no longer holds.
        if (removed > 0) m_IsAdjusted = false;
        gained -= removed;
    }
    // Points with a track on every permitted sensor need no further search. Those that still lack
    // one stay for the next round, even if they were just matched elsewhere.
    std::erase_if(m_Predictions, [this](const auto& entry) { return IsFinished(entry.first); });
    return gained;
}

int VFrameTracker::AddMatches(const std::vector<VMatchCandidate>& matches, EViews views,
                              std::vector<PointId>& accepted) {
    // Tracks that the point already has count towards this number: one new view is enough beside
    // an old one, but alone it is discarded unless a single sensor will do.
    const int viewsNeeded = views == ESingleSensor ? 1 : 2;
    std::optional<double> tolerance;
    if (views == ESingleSensor) {
        // Forcing the result sets a limit so large that no single view fails on it. With two
        // sensors the tolerance stays empty.
        tolerance = m_Parameters.TryAndForceTrackingResult
                        ? std::numeric_limits<float>::max()
                        : m_Parameters.SingleSensorTrackingThreshold;
    }

    int gained = 0;
    for (const VMatchCandidate& match : matches) {
        int newViews = 0, oldViews = 0;
        // The detections are ordered like `m_Sensors`, and each match must have one entry per
        // sensor, invalid where nothing was found.
        for (std::size_t i = 0; i < m_Sensors.size(); ++i) {
            newViews += match.m_Detections[i].IsValid();
            oldViews += m_Project->HasTrackData(match.m_Point, m_Frame, m_Sensors[i]);
        }
        if (newViews == 0 || newViews + oldViews < viewsNeeded) {
            DiscardMatch(match);
            continue;
        }
        for (std::size_t i = 0; i < m_Sensors.size(); ++i) {
            AddTrack(match.m_Point, m_Sensors[i], match.m_Detections[i]);
        }
        // Regeneration may drop tracks that do not fit the point, so three new views with one
        // dropped count as 2.
        gained += newViews - Regenerate(match.m_Point, tolerance);
        accepted.push_back(match.m_Point);
    }
    return gained;
}

// An invalid detection means that this sensor found nothing. Tracks set here are recorded, as
// `TakeBack` removes only what it finds in `m_TracksAdded`.
void VFrameTracker::AddTrack(PointId point, SensorId sensor, Point2DIndex detection) {
    if (!detection.IsValid()) return;
    VANTRACE_DEBUG(kLog, "Adding track for frame [%d], Point [%d], Sensor [%d], PointIndex2D [%d]",
                   m_Frame, point, sensor, detection);
    m_Project->SetTrackData(point, m_Frame, sensor, detection);
    m_IsAdjusted = false;
    m_TracksAdded[point][sensor] = detection;
}

void VFrameTracker::DiscardMatch(const VMatchCandidate& match) {
    VANTRACE_DEBUG(
        kLog, "Could not add match for Point [%d], frame [%d] PointIndex2Ds [%d] [%d] [%d] [%d]",
        match.m_Point, m_Frame, DetectionNumber(match, 0), DetectionNumber(match, 1),
        DetectionNumber(match, 2), DetectionNumber(match, 3));
    for (std::size_t i = 0; i < m_Sensors.size(); ++i) {
        const Point2DIndex detection = match.m_Detections[i];
        VBlob_V3 blob;
        if (!m_Project->GetDetection(m_Frame, m_Sensors[i], detection, blob)) continue;
        // A blob predicted from appearance has no use once its match fails, and would otherwise
        // turn up among the untracked detections. A detected one stays available to other points.
        if (blob.IsAppearancePredicted()) {
            VANTRACE_DEBUG(kLog, "Deleting PointIndex2D [%d]", detection);
            m_Project->RemoveDetections(m_Frame, m_Sensors[i], {detection});
        } else {
            VANTRACE_DEBUG(kLog, "NOT deleting PointIndex2D [%d]", detection);
        }
    }
}

// Sensors banned for the point do not count, so a point banned on all of them is finished from the
// start. The ban is looked up by the sensor's place in `m_Sensors`, not by its id.
bool VFrameTracker::IsFinished(PointId point) const {
    const VPointIdProperties properties = m_Project->GetPointProperties(point);
    for (std::size_t i = 0; i < m_Sensors.size(); ++i) {
        if (!IsSensorBanned(properties, i) &&
            !m_Project->HasTrackData(point, m_Frame, m_Sensors[i])) {
            return false;
        }
    }
    return true;
}

// Swaps predicted blobs that are linked to face points for real ones that lie close by and belong
// to no track. The candidates are gathered once per sensor, before any swap.
void VFrameTracker::ReplacePredictedDetections() {
    const VScopedCompoundEdit edit(m_Project, "Internal : Step 3");
    VANTRACE_DEBUG(kLog, "Step 3");
    std::optional<double> tolerance;
    if (m_Parameters.AllowSingleSensorTracking) {
        tolerance = m_Parameters.SingleSensorTrackingThreshold;
    }
    std::map<SensorId, TDetectionMap> untracked;
    for (const SensorId sensor : m_Sensors) {
        m_Project->GetUntrackedDetections(m_Frame, sensor, untracked[sensor]);
    }
    std::map<PointId, VPoint3DData> points;
    m_Project->GetPoints3DForFrame(GlobalStructureId, m_Frame, points, /*withHeadBar=*/false);

    for (const auto& [point, data] : points) {
        for (auto& [sensor, spare] : untracked) {
            Point2DIndex linked;
            VBlob_V3 blob;
            if (!m_Project->GetTrackedPoint2DIndex(point, m_Frame, sensor, linked) ||
                !m_Project->GetDetection(m_Frame, sensor, linked, blob) || IsReal(blob)) {
                continue;
            }
            const Point2DIndex replacement = FindReplacement(blob, spare);
            if (!replacement.IsValid()) continue;
            // Keeps the gathered list true, so that no second point is given the same blob.
            spare.erase(replacement);
            m_Project->EditTrackData(point, m_Frame, sensor, replacement);
            m_IsAdjusted = false;
            Regenerate(point, tolerance);
            // The old blob goes only after the track points to its replacement, so the track does
            // not refer to a removed detection in between.
            m_Project->RemoveDetections(m_Frame, sensor, {linked});
        }
    }
}

Point2DIndex VFrameTracker::FindReplacement(const VBlob_V3& predicted,
                                            const TDetectionMap& untracked) const {
    const auto sizeLimit = static_cast<float>(m_Parameters.BlobSizeDifferenceThreshold);
    // Takes the first blob that fits in map order, not the nearest. Distances are compared
    // squared: an offset of 1.2 and 1.5 pixels gives 3.69, below 4, and passes, while 1.5 and 1.5
    // gives 4.5 and does not.
    for (const auto& [index, blob] : untracked) {
        if (IsReal(blob) &&
            SquaredDistance(blob.GetCentreD(), predicted.GetCentreD()) <
                kReplacementRadius * kReplacementRadius &&
            AreBlobSizesCompatible(blob, predicted, sizeLimit)) {
            return index;
        }
    }
    return {};
}

// Recomputes the 3D point from its tracks and returns how many of them were dropped. Head-bar
// points are not recomputed and count as 0.
int VFrameTracker::Regenerate(PointId point, std::optional<double> singleViewTolerance) {
    if (m_Project->IsHeadBarPoint(point)) return 0;
    // Set on every call, because one regenerator serves steps with different demands. A tolerance,
    // even one of 0, is what permits a single view.
    m_Regenerator.m_MinViews = singleViewTolerance ? 1 : 2;
    m_Regenerator.m_SingleViewTolerance = singleViewTolerance.value_or(0);
    std::size_t removed = 0;
    m_Regenerator.RegeneratePoint(GlobalStructureId, m_Frame, point, removed);
    return static_cast<int>(removed);
}

// Adjusts the frame once for each change of its tracks. With no face point yet, as when the head
// bar is followed in a fresh frame, only the cameras are fitted to the bar. With a face, at least
// two sensors must have tracks, and the rigid adjustment steps in when the unconstrained one
// fails.
void VFrameTracker::Bundle() {
    if (m_Pass.m_TrackSubset || m_IsAdjusted) return;
    const auto seesMarkers = [this](SensorId sensor) {
        return !m_Project->GetTrackDataListForImage(m_Frame, sensor).empty();
    };
    if (!HasFace()) {
        Bundler::BundleCamerasOnHeadBar(m_Project, m_Frame);
    } else if (std::ranges::count_if(m_Sensors, seesMarkers) < 2) {
        VANTRACE_DEBUG(kLog, "Nothing to adjust in frame [%d]", m_Frame);
    } else if (!Bundler::BundleFrameUnconstrained(m_Project, m_Frame)) {
        Bundler::BundleFrameRigid(m_Project, m_Frame);
    }
    // Set on every path, even when nothing could be adjusted, so the attempt is not repeated until
    // a track changes.
    m_IsAdjusted = true;
}

// One position in this frame is enough, whether it came from tracks or was predicted, as its type
// is not looked at.
bool VFrameTracker::HasFace() const {
    return std::ranges::any_of(m_Pass.m_Points, [&](PointId point) {
        return !m_Project->IsHeadBarPoint(point) &&
               m_Project->HasPoint3D(GlobalStructureId, m_Frame, point);
    });
}

}  // namespace Fenra
