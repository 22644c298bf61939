#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "capture/data/images/MissingPictures.h"
#include "capture/project/Keys.h"
#include "capture/tracking/TrackingParameters.h"
#include "capture/tracking/matching/BlobMatcher.h"
#include "libs/multiview/progress/tmv_progress.h"

namespace Fenra {

class VBlobDetectorThreadPool;
class VBlobMatcher;
class VDataManager;
class VImageFeed;
class VOutlierRejection;
class VTPSPredictor;
struct VTrackingPass;

enum ETrackingDirection : int { ETrackForwards = 0, ETrackBackwards = 1 };

/// Follows a project's points through its frames: links them to detections, reconstructs their
/// positions and refines each frame's camera poses. Images without detections get them on the way.
///
/// Lenses and parameters are read when the tracker is built. It works on the calling thread, and
/// reads pictures and detects on others.
class VOnlineTracker {
public:
    /// With the project's properties; see `ReadTrackingParameters`.
    VOnlineTracker(const std::shared_ptr<VDataManager>& i_DataManager, bool i_ForROMInitialisation);
    VOnlineTracker(std::shared_ptr<VDataManager> i_DataManager,
                   const VTrackingParameters& i_Parameters);
    ~VOnlineTracker();

    /// Tracks `i_NumFrames` frames (-1 for all that remain) from the index `i_StartFrameIndex` on,
    /// in an `ETrackingDirection`, and then goes back over them for what it missed.
    ///
    /// It starts from the positions, links and camera poses of `i_SourceFrame`, or else of the
    /// frame that the direction puts before the first. Without `i_Points` it follows all points of
    /// that frame; with them it leaves existing camera poses alone. `i_SameGroupOnly` predicts face
    /// points from face points alone, for when the face has moved against the head bar.
    ///
    /// False, with a line in the log, for frames outside the take, more than four sensors, no
    /// points, no pictures, a missing camera pose or a failed detection; false too when cancelled.
    /// Frames already tracked stay tracked.
    bool Track(tmv_progress i_Progress, int i_StartFrameIndex, int i_NumFrames,
               const std::vector<PointId>& i_Points = {}, int i_Direction = ETrackForwards,
               std::optional<FrameId> i_SourceFrame = {}, bool i_SameGroupOnly = false,
               const std::vector<SensorId>& i_BannedSensors = {});

    /// By the last call, in both passes together.
    std::uint32_t GetNumFramesTracked() const { return m_NumFramesTracked; }

private:
    std::vector<PointId> PointsOfFrame(FrameId frame) const;
    void SetBannedSensors(const std::vector<PointId>& points, const std::vector<SensorId>& banned);

    /// One pass, over the positions from `begin` up to `end` of its frames.
    bool TrackForwards(tmv_progress progress, const VTrackingPass& pass, std::size_t begin,
                       std::size_t end);
    std::optional<TSensorImages> TakeImages(VImageFeed& feed, FrameId frame);

    std::shared_ptr<VDataManager> m_DataManager;
    VTrackingParameters m_Parameters;
    std::unique_ptr<VTPSPredictor> m_TPSPredictor;
    std::unique_ptr<VBlobMatcher> m_BlobMatcher;
    std::unique_ptr<VOutlierRejection> m_OutlierRejection;
    std::unique_ptr<VBlobDetectorThreadPool> m_BlobDetector;
    std::uint32_t m_NumFramesTracked = 0;
    VMissingPictures m_Pictures;
};

}  // namespace Fenra
