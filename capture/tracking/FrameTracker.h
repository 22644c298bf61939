#pragma once

#include "capture/tracking/TrackingParameters.h"
#include "capture/tracking/matching/BlobMatcher.h"
#include "capture/tracking/reconstruction/OutlierRejection.h"
#include "capture/tracking/reconstruction/RegeneratePoints3D.h"
#include "capture/tracking/reconstruction/TPSPredictor.h"

namespace Fenra {

/// What stays the same from frame to frame of one pass of `VOnlineTracker`.
struct VTrackingPass {
    VTrackingParameters m_Parameters;
    std::vector<FrameId> m_Frames;  ///< In the order in which the pass meets them.
    std::vector<PointId> m_Points;
    bool m_TrackSubset = false;  ///< Only some points are tracked, so no camera may be moved.
    bool m_SameGroupOnly = false;
    bool m_IsSecondPass = false;
    bool m_RepeatsFrame = false;  ///< The reference frame is tracked, too.
};

/// The steps that track one frame, from the boldest prediction to the most careful. Each of them
/// looks only for the points that the earlier ones left unfinished. Everything is borrowed.
class VFrameTracker {
public:
    /// For frame `index` of the pass, which is not its first.
    VFrameTracker(const std::shared_ptr<VDataManager>& dataManager, VBlobMatcher& matcher,
                  VTPSPredictor& predictor, VOutlierRejection& rejection, const VTrackingPass& pass,
                  std::size_t index, const TSensorImages& images,
                  const TSensorImages& previousImages);

    /// False when the previous frame lacks a camera pose.
    bool Run();

    /// Undoes what `Run` did to the points. Links that they had before stay.
    void TakeBack();

private:
    enum EViews { ETwoSensors, ESingleSensor };

    void CarryHeadBarOntoMissingImages();
    bool CopyCameraPoses();
    void TrackByVelocity();
    /// Finds the head bar, and by it the cameras, before the face is looked for.
    void FollowHeadBar();
    /// Moves the predictions of the face's points into the frame's expression, if that is found.
    bool FollowExpression();
    void TrackByNeighbours();
    void TrackOnSingleSensors();
    void RemoveDanglingDetections();

    std::optional<TVector3> PredictPoint(PointId point) const;
    /// A prediction far from `expected` is checked against a robust one.
    std::optional<TVector3> PredictWithTPS(PointId point, const std::optional<TVector3>& expected);
    /// Stores predicted positions for the face points that have no measured one.
    void PredictMissingPoints();

    /// Matches, links, bundles and rejects outliers. Returns how many links that gained.
    int TrackStep(double searchDistance, EViews views, bool mayHaveStopped = false);
    int AddMatches(const std::vector<VMatchCandidate>& matches, EViews views,
                   std::vector<PointId>& accepted);
    void AddTrack(PointId point, SensorId sensor, Point2DIndex detection);
    void DiscardMatch(const VMatchCandidate& match);
    bool IsFinished(PointId point) const;

    /// Relinks points from predicted blobs to real ones in the same place.
    void ReplacePredictedDetections();
    Point2DIndex FindReplacement(const VBlob_V3& predicted, const TDetectionMap& untracked) const;

    /// With a tolerance, one view is enough. Returns the links lost to that tolerance.
    int Regenerate(PointId point, std::optional<double> singleViewTolerance);
    /// Adjusts the cameras and points, unless nothing has changed since that was last done.
    void Bundle();
    bool HasFace() const;

    const std::shared_ptr<VDataManager>& m_Project;
    VBlobMatcher& m_BlobMatcher;
    VTPSPredictor& m_TPSPredictor;
    VOutlierRejection& m_OutlierRejection;
    const VTrackingPass& m_Pass;
    const VTrackingParameters& m_Parameters;
    const std::size_t m_Index;
    const FrameId m_Frame;
    const FrameId m_PreviousFrame;
    const std::vector<SensorId> m_Sensors;
    const TSensorImages& m_Images;
    const TSensorImages& m_PreviousImages;

    RegeneratePoints3D m_Regenerator;
    double m_HeadBarDistance;  ///< Within which its points are looked for, in pixels.

    TPredictions m_Predictions;  ///< Of the points that are still looked for.
    TFrameLinks m_TracksAdded;
    bool m_IsAdjusted;  ///< By the frame's present links. Each pass leaves a frame so.
};

}  // namespace Fenra
