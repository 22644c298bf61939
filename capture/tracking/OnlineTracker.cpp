/*
 * Follows points through a run of frames in two passes. A route is planned first, with the
 * reference frame just before the frames to track; the first pass goes along it and the second
 * goes back over the same frames in reverse. In each pass a feed delivers pictures and new blobs,
 * and a short-lived frame tracker links and reconstructs one frame from the one before it, so
 * frames must be handled strictly in order. The predictor, matcher and outlier rejection are
 * shared by both passes and told when each starts. Checks of the whole take follow at the end.
 */
#include "capture/tracking/OnlineTracker.h"

#include <algorithm>
#include <ranges>
#include <span>

#include "capture/data/DataManager.h"
#include "capture/detection/ImageFeed.h"
#include "capture/tracking/FrameTracker.h"
#include "capture/tracking/TakeCheck.h"
#include "libs/diagnostics/Log.h"
#include "libs/numerics/timing/tsl_timer.h"

namespace Fenra {
namespace {

constexpr char kLog[] = "Fenra.Tracker";
// SetBannedSensors writes to that array by sensor position, so Track must refuse projects with
// more sensors than it has places.
constexpr std::size_t kMaxSensors = std::tuple_size_v<decltype(VPointIdProperties::BannedSensors)>;
constexpr double kShareOfFirstPass = 0.9;
constexpr std::size_t kMostPupils = 2;  // They can pass for markers that the lids hide.

/// The frames in the order of tracking. Those before `m_Begin` are history, which ends with the
/// reference frame.
struct VRoute {
    std::vector<FrameId> m_Frames;
    std::size_t m_Begin;
};

// Turns start, count and direction into one ascending order. With ten frames, start 7 and count -1
// backwards, two frames are skipped (9 and 8), eight remain (7 down to 0), and frame 8 is the
// reference.
std::optional<VRoute> PlanRoute(std::vector<FrameId> frames, int start, int count, int direction,
                                std::optional<FrameId> source) {
    if (frames.empty()) {
        VANTRACE_ERROR(kLog, "Invalid sequence");
        return std::nullopt;
    }
    const bool isForwards = direction == ETrackForwards;
    const std::int64_t total = std::ssize(frames);
    const std::int64_t skipped = isForwards ? start : total - 1 - start;
    const std::int64_t length = count == -1 ? total - skipped : count;
    // Also catches a start past the end: forwards from 12 of 10 with count -1 gives a length of
    // -2.
    if (skipped < 0 || length < 1 || skipped + length > total) {
        VANTRACE_ERROR(kLog, "Cannot track [%d] frames from index [%d] in a sequence of [%d]",
                       count, start, total);
        return std::nullopt;
    }
    VANTRACE_DEBUG(kLog, "StartFrameIndex [%d], EndFrameIndex [%d], NFrames [%d]", start,
                   start + (isForwards ? length - 1 : 1 - length), length);

    if (!isForwards) std::ranges::reverse(frames);
    frames.resize(skipped + length);
    // At the edge of the take there is no frame before the first, so without a source the
    // reference is a default FrameId, which PointsOfFrame tests for validity.
    const FrameId reference = source.value_or(skipped > 0 ? frames[skipped - 1] : FrameId());
    frames.insert(frames.begin() + skipped, reference);
    return VRoute{std::move(frames), static_cast<std::size_t>(skipped + 1)};
}

VTrackingParameters ParametersOf(const VDataManager& project, bool forROMInitialisation) {
    VTrackingParameters parameters;
    ReadTrackingParameters(project.GetPropertyManager(), parameters, forROMInitialisation);
    return parameters;
}

int DetectorThreads(const VDataManager& project) {
    int threads = 0;
    project.GetPropertyManager()->GetValue("Internal.Cores", threads, /*fallback=*/8);
    // A setting of zero or less still gives one thread.
    return std::max(threads, 1);
}

/// Looks no further than to the first picture.
bool HavePictures(const VDataManager& project, const std::vector<FrameId>& frames) {
    VMissingPictures pictures;
    for (const FrameId frame : frames) {
        for (const SensorId sensor : project.GetSensorIds()) {
            if (!project.GetImage(frame, sensor).empty()) return true;
            pictures.Count({frame, sensor}, /*isMissing=*/true);
        }
    }
    // Reached only when each image was empty and has been counted as missing.
    return pictures.Report(project, "Tracking");
}

std::ptrdiff_t CountPictures(const TSensorImages& images) {
    return std::ranges::count_if(images, [](const auto& entry) { return !entry.second.empty(); });
}

}  // namespace

VOnlineTracker::VOnlineTracker(const std::shared_ptr<VDataManager>& i_DataManager,
                               bool i_ForROMInitialisation)
    : VOnlineTracker(i_DataManager, ParametersOf(*i_DataManager, i_ForROMInitialisation)) {}

// The parameter is empty after the move, so the parts below are built from the member. This relies
// on m_DataManager being declared before them in the class, as members are initialised in order of
// declaration.
VOnlineTracker::VOnlineTracker(std::shared_ptr<VDataManager> i_DataManager,
                               const VTrackingParameters& i_Parameters)
    : m_DataManager(std::move(i_DataManager)),
      m_Parameters(i_Parameters),
      m_TPSPredictor(std::make_unique<VTPSPredictor>(m_DataManager)),
      m_BlobMatcher(std::make_unique<VBlobMatcher>(m_DataManager)),
      m_OutlierRejection(std::make_unique<VOutlierRejection>(m_DataManager)),
      m_BlobDetector(std::make_unique<VBlobDetectorThreadPool>(m_DataManager,
                                                               DetectorThreads(*m_DataManager))) {
    // The lenses returned are not used here. The callback only logs, so construction goes on.
    ReadSensorLenses(*m_DataManager, [] { VANTRACE_ERROR(kLog, kMissingLensMessage); });
}

// Defined here because deleting what the unique_ptr members hold needs the complete types, some of
// which the header only forward-declares.
VOnlineTracker::~VOnlineTracker() = default;

bool VOnlineTracker::Track(tmv_progress i_Progress, int i_StartFrameIndex, int i_NumFrames,
                           const std::vector<PointId>& i_Points, int i_Direction,
                           std::optional<FrameId> i_SourceFrame, bool i_SameGroupOnly,
                           const std::vector<SensorId>& i_BannedSensors) {
    const tsl_timer timer(/*started=*/true);
    // Reset before the first possible return, so that a refused call does not show the figures of
    // an earlier one.
    m_NumFramesTracked = 0;
    m_Pictures = {};
    auto route = PlanRoute(m_DataManager->GetFrameIds(), i_StartFrameIndex, i_NumFrames,
                           i_Direction, i_SourceFrame);
    if (!route) return false;
    if (m_DataManager->GetSensorCount() > kMaxSensors) {
        VANTRACE_ERROR(kLog, "Cannot track with more than [%d] sensors", kMaxSensors);
        return false;
    }

    // These three are taken from the route before its frames are moved into the pass.
    const std::size_t begin = route->m_Begin;
    const std::size_t end = route->m_Frames.size();
    const FrameId reference = route->m_Frames[begin - 1];
    VTrackingPass pass{.m_Parameters = m_Parameters,
                       .m_Frames = std::move(route->m_Frames),
                       .m_Points = i_Points.empty() ? PointsOfFrame(reference) : i_Points,
                       .m_TrackSubset = !i_Points.empty(),
                       .m_SameGroupOnly = i_SameGroupOnly};
    // A copy, because pass.m_Frames is reversed for the second pass while the checks at the end
    // still need the first pass's order.
    const std::vector<FrameId> tracked(pass.m_Frames.begin() + begin, pass.m_Frames.end());
    // Only an explicit source can lie among the tracked frames, for example source 5 while 3 to 9
    // are tracked.
    pass.m_RepeatsFrame = std::ranges::count(tracked, reference) > 0;
    if (pass.m_Points.empty()) {
        VANTRACE_ERROR(
            kLog,
            "No points to track. Tracking should start on a frame with existing 3D face points.");
        return false;
    }
    if (!HavePictures(*m_DataManager, tracked)) return false;
    // The first change to the project; the checks above only read it, so a call that they refuse
    // leaves the points as they were.
    SetBannedSensors(pass.m_Points, i_BannedSensors);

    bool isComplete =
        TrackForwards(i_Progress.sub_progress(0, kShareOfFirstPass), pass, begin, end);
    if (isComplete) {
        std::ranges::reverse(pass.m_Frames);
        pass.m_IsSecondPass = true;
        // With begin 4 and end 9, five frames were tracked, which reversal puts at positions 0 to
        // 4. The pass starts from position 0, the last frame tracked, and works on 1 to 4. It
        // stops short of the reference at position 5.
        isComplete =
            TrackForwards(i_Progress.sub_progress(kShareOfFirstPass, 1), pass, 1, end - begin);
        WarnOfConfusedMarkers(*m_DataManager, m_Pictures, reference, tracked);
    }
    // Reported after a cancelled or failed pass as well.
    m_Pictures.Report(*m_DataManager, "Tracking");
    if (isComplete && !i_SourceFrame) {  // Who starts from a ROM counts the markers.
        isComplete = CheckMarkers(*m_DataManager, m_Pictures, reference, tracked);
    }
    const float seconds = timer.elapsed_s();
    VANTRACE_INFO("Fenra", "%s | Finished. Tracked [%d] frames in [%.2f] seconds @ %.1f FPS",
                  "Tracking", m_NumFramesTracked, seconds,
                  static_cast<float>(m_NumFramesTracked) / seconds);
    return isComplete;
}

// Includes the head bar, by which the cameras are found. The points come out sorted and unique,
// being the keys of a map; an invalid frame gives none.
std::vector<PointId> VOnlineTracker::PointsOfFrame(FrameId frame) const {
    if (!m_DataManager->IsValidFrameId(frame)) return {};
    std::map<PointId, VPoint3DData> positions;
    m_DataManager->GetPoints3DForFrame(GlobalStructureId, frame, positions, /*withHeadBar=*/true);
    const auto points = std::views::keys(positions);
    return {points.begin(), points.end()};
}

void VOnlineTracker::SetBannedSensors(const std::vector<PointId>& points,
                                      const std::vector<SensorId>& banned) {
    const VScopedCompoundEdit edit(m_DataManager, "Internal : SetBannedSensors");
    const std::vector<SensorId> sensors = m_DataManager->GetSensorIds();
    for (const PointId point : points) {
        std::set<SensorId> everTracking;
        m_DataManager->GetSensorsTrackingPoint(point, everTracking, kMaxSensors);
        VPointIdProperties properties = m_DataManager->GetPointProperties(point);
        for (std::size_t i = 0; i < sensors.size(); ++i) {
            // Replaces earlier bans for the sensors present. With three sensors, a point tracked
            // in the first and third, and the third banned by the caller, the result is false,
            // true, true.
            properties.BannedSensors[i] =
                std::ranges::count(banned, sensors[i]) > 0 || !everTracking.contains(sensors[i]);
        }
        m_DataManager->SetPointProperties(point, properties);
    }
}

// Tracks each frame from the one before it, so begin must be at least 1 and the frame at begin - 1
// must already have its positions, links and poses.
bool VOnlineTracker::TrackForwards(tmv_progress progress, const VTrackingPass& pass,
                                   std::size_t begin, std::size_t end) {
    // A second pass over a single tracked frame has nothing to do and counts as complete.
    if (begin >= end) return true;
    // A source frame that is tracked as well changes while it is also history.
    const bool remember = !pass.m_RepeatsFrame;
    m_TPSPredictor->StartPass(remember);
    m_BlobMatcher->StartPass(remember);
    m_OutlierRejection->StartPass(remember);
    // Starts one frame early: frames[0] is the starting frame, and pass.m_Frames[index] is
    // frames[index - begin + 1].
    const auto frames = std::span(pass.m_Frames).subspan(begin - 1, end - begin + 1);
    std::size_t latest = 0;  // Of the frames that are done.
    const auto lacksMarkers = [&](std::size_t position, SensorId sensor) {
        const auto trackedAt = [&](std::size_t place) {
            return m_DataManager->GetTrackedPointIdsForImage(frames[place], sensor);
        };
        // True when the newest finished frame has a marker in this camera that the frame at
        // `position` lacks: 1, 2, 3 against 1, 3 is true, against 1, 2, 3, 4 false. Both lists
        // must be sorted for includes. The direct neighbour would not do, as this pass may not
        // have reached it yet.
        return position < frames.size() &&
               !std::ranges::includes(trackedAt(position), trackedAt(latest));
    };
    const auto choose = [&](std::size_t position, SensorId sensor) {
        // The first is where this pass starts from.
        if (position > 0 && !HasDetectorOutput(*m_DataManager, frames[position], sensor)) {
            return VImageFeed::EImageAndBlobs;
        }
        // The second pass mostly looks for markers that it still has, but the first had lost. It
        // compares two pictures.
        const bool isWanted = !pass.m_IsSecondPass ||
                              m_Pictures.IsMissing({frames[position], sensor}) ||
                              lacksMarkers(position, sensor) || lacksMarkers(position + 1, sensor);
        // The frame at position + 1 matters because its tracker gets this picture as the previous
        // one.
        return isWanted ? VImageFeed::EImage : VImageFeed::ENothing;
    };
    // Declared after everything that `choose` captures by reference, so that those outlive the
    // feed.
    VImageFeed feed(*m_DataManager, frames, m_DataManager->GetSensorIds(), *m_BlobDetector, choose);
    // Takes the starting frame's pictures, which keeps the feed in step with the loop and gives
    // the first tracked frame its previous pictures.
    std::optional<TSensorImages> images = TakeImages(feed, frames.front());
    for (std::size_t index = begin; index < end; ++index) {
        // Tested between frames, so cancelling never leaves one half tracked.
        if (progress.is_cancelled()) return false;
        const FrameId frame = pass.m_Frames[index];
        progress.update(static_cast<double>(index - begin) / static_cast<double>(end - begin),
                        Vantrace::Format("Tracking Frame %d %s",
                                         m_DataManager->FrameIndexFromId(frame).value_or(0),
                                         pass.m_IsSecondPass ? "<-" : "->"));

        // The current pictures become the previous ones. Both stay alive for this round, since the
        // trackers only borrow them.
        const auto previous = std::exchange(images, TakeImages(feed, frame));
        if (!images) return false;
        // Only the first pass counts, as the second leaves out pictures on purpose and would count
        // frames twice.
        if (!pass.m_IsSecondPass) {
            for (const auto& [sensor, image] : *images) {
                m_Pictures.Count({frame, sensor}, image.empty());
            }
        }
        VFrameTracker tracker(m_DataManager, *m_BlobMatcher, *m_TPSPredictor, *m_OutlierRejection,
                              pass, index, *images, *previous);
        if (!tracker.Run()) return false;
        // A pass that already predicts from the face alone would only repeat itself.
        const bool mayRetry = !pass.m_IsSecondPass && !pass.m_TrackSubset && !pass.m_SameGroupOnly;
        const auto fitWholeFace = [&] {
            // The first attempt's links must go before the second, which looks only for unfinished
            // points.
            tracker.TakeBack();
            VTrackingPass wholeFace = pass;
            wholeFace.m_SameGroupOnly = true;
            VFrameTracker again(m_DataManager, *m_BlobMatcher, *m_TPSPredictor, *m_OutlierRejection,
                                wholeFace, index, *images, *previous);
            return again.Run();
        };
        // Knocked means that the head bar's detected markers moved by more than this distance in
        // the median, or that a camera lost them while enough free detections remain. The second
        // fit then stands, whatever it finds.
        if (mayRetry && HasKnockedCamera(*m_DataManager, frames.front(), pass.m_Frames[index - 1],
                                         frame, m_Parameters.HeadBarTrackingDistance)) {
            if (!fitWholeFace()) return false;
        } else if (mayRetry && CountPictures(*previous) < 2 && CountPictures(*images) >= 2) {
            // Behind dropped frames a marker may be nearer to where its neighbour was.
            const std::size_t lost = CountLostMarkers(*m_DataManager, frame);
            // One or two lost markers may be pupils and do not justify a second fit.
            if (lost > kMostPupils) {
                m_DataManager->GetDatabase()->TryCompound("Internal : Fit the whole face", [&] {
                    // The new fit must lose at least three markers fewer: from ten lost, seven
                    // will do (7 + 2 < 10) but eight will not. Failure here does not end the pass,
                    // unlike above.
                    return fitWholeFace() &&
                           CountLostMarkers(*m_DataManager, frame) + kMostPupils < lost;
                });
            }
        }
        // Counts both passes but not second fits: ten frames give 10 + 9 = 19.
        ++m_NumFramesTracked;
        // Moved on only after any second fit, so that `choose` compares with final links.
        ++latest;
    }
    return true;
}

/// The pictures of the feed's next frame, whose new blobs go into the project. Nothing when the
/// detection failed.
std::optional<TSensorImages> VOnlineTracker::TakeImages(VImageFeed& feed, FrameId frame) {
    TSensorImages images;
    for (VFedImage& picture : feed.Next()) {
        // Blobs already added for other sensors of this frame stay in the project.
        if (picture.HasFailed) return std::nullopt;
        if (!picture.Blobs.empty()) {
            m_BlobDetector->AddNewBlobs({frame, picture.Sensor}, std::move(picture.Blobs));
        }
        // Empty pictures get an entry too, which is how the caller counts them as missing.
        images[picture.Sensor] = std::move(picture.Image);
    }
    return images;
}

}  // namespace Fenra
