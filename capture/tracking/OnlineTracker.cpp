#include "capture/tracking/OnlineTracker.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <ranges>
#include <span>

#include "capture/data/DataManager.h"
#include "capture/detection/ImageFeed.h"
#include "capture/tracking/FrameTracker.h"
#include "capture/tracking/reconstruction/ExpressionFit.h"
#include "libs/diagnostics/Log.h"
#include "libs/numerics/timing/tsl_timer.h"

namespace Fenra {
namespace {

constexpr char kLog[] = "Fenra.Tracker";
constexpr std::size_t kMaxSensors = std::tuple_size_v<decltype(VPointIdProperties::BannedSensors)>;
constexpr double kShareOfFirstPass = 0.9;

/// The frames in the order of tracking. Those before `m_Begin` are history, which ends with the
/// reference frame.
struct VRoute {
    std::vector<FrameId> m_Frames;
    std::size_t m_Begin;
};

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
    if (skipped < 0 || length < 1 || skipped + length > total) {
        VANTRACE_ERROR(kLog, "Cannot track [%d] frames from index [%d] in a sequence of [%d]",
                       count, start, total);
        return std::nullopt;
    }
    VANTRACE_DEBUG(kLog, "StartFrameIndex [%d], EndFrameIndex [%d], NFrames [%d]", start,
                   start + (isForwards ? length - 1 : 1 - length), length);

    if (!isForwards) std::ranges::reverse(frames);
    frames.resize(skipped + length);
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
    return std::max(threads, 1);
}

/// Looks no further than to the first picture.
bool HavePictures(const VDataManager& project, std::span<const FrameId> frames) {
    VMissingPictures pictures;
    for (const FrameId frame : frames) {
        for (const SensorId sensor : project.GetSensorIds()) {
            if (!project.GetImage(frame, sensor).empty()) return true;
            pictures.Count({frame, sensor}, /*isMissing=*/true);
        }
    }
    return pictures.Report(project, "Tracking");
}

bool HasDetectorOutput(const VDataManager& project, FrameId frame, SensorId sensor) {
    return std::ranges::any_of(project.GetDetectionList(frame, sensor), &VBlob_V3::IsDetected);
}

/// False, with an error, where no frame shows any marker.
bool HaveMarkers(const VDataManager& project, std::span<const FrameId> frames) {
    const bool haveSome = std::ranges::any_of(frames, [&](FrameId frame) {
        return std::ranges::any_of(project.GetSensorIds(), [&](SensorId sensor) {
            return HasDetectorOutput(project, frame, sensor);
        });
    });
    if (!haveSome) {
        VANTRACE_ERROR("Fenra",
                       "Tracking | The pictures show no markers. Do the BlobParameters suit them?");
    }
    return haveSome;
}

/// Of the markers that a camera shows, those that the detector has found.
std::ptrdiff_t CountDetected(const VDataManager& project, FrameId frame, SensorId sensor) {
    return std::ranges::count_if(
        project.GetTrackDataListForImage(frame, sensor), [&](const auto& link) {
            VBlob_V3 blob;
            return project.GetDetection(frame, sensor, link.second, blob) &&
                   !blob.IsAppearancePredicted();
        });
}

/// Warns of each camera in which the detector missed many markers. Those are followed by their
/// looks alone, and less exactly, or are lost soon after the reference frame.
void WarnOfMissedMarkers(const VDataManager& project, FrameId reference,
                         std::span<const FrameId> frames) {
    // With the right settings it finds 0.95, and less in a single blurred picture.
    const std::pair<std::span<const FrameId>, double> leastShares[] = {{{&reference, 1}, 0.75},
                                                                       {frames, 0.875}};
    for (const SensorId sensor : project.GetSensorIds()) {
        for (const auto& [looked, leastShare] : leastShares) {
            std::ptrdiff_t shown = 0, detected = 0;
            for (const FrameId frame : looked) {
                shown += std::ssize(project.GetTrackDataListForImage(frame, sensor));
                detected += CountDetected(project, frame, sensor);
            }
            if (detected >= leastShare * shown) continue;
            VANTRACE_WARN("Fenra",
                          "Tracking | In camera [%s] only [%d] of [%d] markers were detected. Do "
                          "the BlobParameters suit their size and light?",
                          project.GetSensorName(sensor), detected, shown);
            break;
        }
    }
}

/// Warns of each camera that sees fewer of its markers than in its best frame, by its name and the
/// first such frame.
void WarnOfCoveredCameras(const VDataManager& project, const VMissingPictures& pictures,
                          FrameId reference, std::span<const FrameId> frames) {
    constexpr double kLeastShare = 0.875;  // A finger on a cheek hides less.
    for (const SensorId sensor : project.GetSensorIds()) {
        std::map<FrameId, std::ptrdiff_t> counts;
        std::ptrdiff_t most = CountDetected(project, reference, sensor);
        for (const FrameId frame : frames) {
            if (pictures.IsMissing({frame, sensor})) continue;
            most = std::max(most, counts[frame] = CountDetected(project, frame, sensor));
        }
        std::erase_if(counts, [&](const auto& entry) {
            return entry.second > 0 && entry.second >= kLeastShare * most;
        });
        if (counts.empty()) continue;
        VANTRACE_WARN("Fenra",
                      "Tracking | Camera [%s] shows too few of its markers in [%d] of [%d] frames, "
                      "first in frame [%d]. Is it covered or dark, or was it knocked?",
                      project.GetSensorName(sensor), counts.size(), frames.size(),
                      project.FrameIndexFromId(counts.begin()->first).value_or(0));
    }
}

/// How far the detections of markers lie from where the cameras should show these, in millimetres
/// on the face, in the median.
double MisfitOfMarkers(const VDataManager& project, std::span<const FrameId> frames) {
    const TSensorLenses lenses = ReadSensorLenses(project, [] {});
    std::vector<double> misfits;
    for (const auto& [sensor, lens] : lenses) {
        const auto intrinsics = project.GetCameraIntrinsicsIfAny(sensor);
        if (!intrinsics) continue;
        for (const FrameId frame : frames) {
            TMatrix3x4 camera;
            VCameraPose pose;
            if (!project.GetCameraAt(sensor, frame, GlobalStructureId, camera) ||
                !project.FindCameraPose(sensor, GlobalStructureId, frame, pose.R, pose.t)) {
                continue;
            }
            for (const auto& [point, index] : project.GetTrackDataListForImage(frame, sensor)) {
                VBlob_V3 blob;
                TVector3 position;
                if (!project.GetDetection(frame, sensor, index, blob) ||
                    blob.IsAppearancePredicted() ||
                    !project.GetPoint3D(GlobalStructureId, frame, point, position)) {
                    continue;
                }
                const double pixels = std::sqrt(
                    SquaredDistance(ProjectToImage(camera, lens, position), blob.GetCentreD()));
                misfits.push_back(pixels * Distance(position, pose.t) / intrinsics->FocalLength);
            }
        }
    }
    return misfits.empty() ? 0 : Median(misfits);
}

/// Warns where the cameras hardly agree on where the markers are.
void WarnOfInexactMarkers(const VDataManager& project, std::span<const FrameId> frames) {
    constexpr double kMost = 0.033;  // Sharp pictures give 0.01. Errors are about seven times that.
    const double misfit = MisfitOfMarkers(project, frames);
    if (misfit <= kMost) return;
    VANTRACE_WARN(
        "Fenra",
        "Tracking | The cameras disagree by [%.3f] mm on where the markers are. Expect "
        "errors of [%.1f] mm, and more in a few places. Is the video strongly compressed, "
        "dark or blurred, or is a lens wrong?",
        misfit, 7 * misfit);
}

/// False, with an error, where no frame shows any marker. Warns of cameras that show too few.
bool CheckMarkers(const VDataManager& project, const VMissingPictures& pictures, FrameId reference,
                  std::span<const FrameId> frames) {
    if (!HaveMarkers(project, frames)) return false;
    WarnOfCoveredCameras(project, pictures, reference, frames);
    WarnOfMissedMarkers(project, reference, frames);
    WarnOfInexactMarkers(project, frames);
    return true;
}

/// The median distance of a face point from its nearest neighbour.
double SpacingOfMarkers(const VDataManager& project, FrameId frame) {
    std::map<PointId, VPoint3DData> points;
    project.GetPoints3DForFrame(GlobalStructureId, frame, points, /*withHeadBar=*/false);
    std::vector<double> distances;
    for (const auto& [point, data] : points) {
        double nearest = std::numeric_limits<double>::infinity();
        for (const auto& [other, otherData] : points) {
            if (other != point) nearest = std::min(nearest, Distance(data.Point, otherData.Point));
        }
        distances.push_back(nearest);
    }
    if (distances.empty()) return 0;
    std::ranges::nth_element(distances, distances.begin() + distances.size() / 2);
    return distances[distances.size() / 2];
}

/// Where markers are taken for their neighbours, those at the edge lose theirs: they have no
/// detection, although there is a free one close by.
bool AreMarkersConfused(const VDataManager& project, FrameId frame, double spacing) {
    constexpr int kFewest = 2;  // A pupil can pass for one that is hidden.
    std::map<PointId, VPoint3DData> points;
    project.GetPoints3DForFrame(GlobalStructureId, frame, points, /*withHeadBar=*/false);
    std::vector<TVector3> lost;
    for (const auto& [point, data] : points) {
        if (data.Type == kPredictedPointType) lost.push_back(data.Point);
    }
    if (lost.size() < kFewest) return false;
    const std::vector<TVector3> free = FindPlaces(project, frame, lost, /*i_OnlyFree=*/true);
    const auto hasFreePlace = [&](const TVector3& point) {
        return std::ranges::any_of(
            free, [&](const TVector3& place) { return Distance(point, place) < spacing; });
    };
    return std::ranges::count_if(lost, hasFreePlace) >= kFewest;
}

/// Where a camera shows the head bar, by its points that were really detected.
std::map<PointId, TVector2> FindHeadBar(const VDataManager& project, FrameId frame,
                                        SensorId sensor) {
    std::map<PointId, TVector2> seen;
    for (const PointId point : project.GetHeadBarPointIds()) {
        VBlob_V3 blob;
        if (project.GetTrackedDetection(point, sensor, blob, frame) &&
            !blob.IsAppearancePredicted()) {
            seen[point] = blob.GetCentreD();
        }
    }
    return seen;
}

/// Whether a camera was knocked since the previous frame, or shakes: it shows the head bar further
/// off than that is looked for, or has lost it although there are enough free markers to be it.
bool WasKnocked(const VDataManager& project, SensorId sensor, FrameId reference, FrameId previous,
                FrameId frame, double searchDistance) {
    constexpr std::size_t kFewest = 6;  // Fewer do not tell where a camera is.
    const auto seen = FindHeadBar(project, frame, sensor);
    if (seen.size() < kFewest) {
        TDetectionMap free;
        project.GetUntrackedDetections(frame, sensor, free);
        return FindHeadBar(project, reference, sensor).size() >= kFewest &&
               std::ranges::count_if(std::views::values(free), &VBlob_V3::IsDetected) >=
                   static_cast<std::ptrdiff_t>(kFewest);
    }
    const auto before = FindHeadBar(project, previous, sensor);
    std::vector<double> shifts;  // squared
    for (const auto& [point, pixel] : seen) {
        const auto found = before.find(point);
        if (found != before.end()) shifts.push_back(SquaredDistance(pixel, found->second));
    }
    return shifts.size() >= kFewest && Median(shifts) > searchDistance * searchDistance;
}

void WarnOfConfusedMarkers(const VDataManager& project, FrameId reference, const auto& frames) {
    const double spacing = SpacingOfMarkers(project, reference);
    for (const FrameId frame : frames) {
        if (!AreMarkersConfused(project, frame, spacing)) continue;
        VANTRACE_WARN("Fenra",
                      "Tracking | Markers were taken for their neighbours, first at frame [%d]. "
                      "If the face moves fast, raise TrackingParameters.TrackingDistance.",
                      project.FrameIndexFromId(frame).value_or(0));
        return;
    }
}

}  // namespace

VOnlineTracker::VOnlineTracker(const std::shared_ptr<VDataManager>& i_DataManager,
                               bool i_ForROMInitialisation)
    : VOnlineTracker(i_DataManager, ParametersOf(*i_DataManager, i_ForROMInitialisation)) {}

VOnlineTracker::VOnlineTracker(std::shared_ptr<VDataManager> i_DataManager,
                               const VTrackingParameters& i_Parameters)
    : m_DataManager(std::move(i_DataManager)),
      m_Parameters(i_Parameters),
      m_TPSPredictor(std::make_unique<VTPSPredictor>(m_DataManager)),
      m_BlobMatcher(std::make_unique<VBlobMatcher>(m_DataManager)),
      m_OutlierRejection(std::make_unique<VOutlierRejection>(m_DataManager)),
      m_BlobDetector(std::make_unique<VBlobDetectorThreadPool>(m_DataManager,
                                                               DetectorThreads(*m_DataManager))) {
    ReadSensorLenses(*m_DataManager, [] { VANTRACE_ERROR(kLog, kMissingLensMessage); });
}

VOnlineTracker::~VOnlineTracker() = default;

bool VOnlineTracker::Track(tmv_progress i_Progress, int i_StartFrameIndex, int i_NumFrames,
                           const std::vector<PointId>& i_Points, int i_Direction,
                           std::optional<FrameId> i_SourceFrame, bool i_SameGroupOnly,
                           const std::vector<SensorId>& i_BannedSensors) {
    const tsl_timer timer(/*started=*/true);
    m_NumFramesTracked = 0;
    m_Pictures = {};
    auto route = PlanRoute(m_DataManager->GetFrameIds(), i_StartFrameIndex, i_NumFrames,
                           i_Direction, i_SourceFrame);
    if (!route) return false;
    if (m_DataManager->GetSensorCount() > kMaxSensors) {
        VANTRACE_ERROR(kLog, "Cannot track with more than [%d] sensors", kMaxSensors);
        return false;
    }

    const std::size_t begin = route->m_Begin;
    const std::size_t end = route->m_Frames.size();
    const FrameId reference = route->m_Frames[begin - 1];
    VTrackingPass pass{.m_Parameters = m_Parameters,
                       .m_Frames = std::move(route->m_Frames),
                       .m_Points = i_Points.empty() ? PointsOfFrame(reference) : i_Points,
                       .m_TrackSubset = !i_Points.empty(),
                       .m_SameGroupOnly = i_SameGroupOnly};
    pass.m_RepeatsFrame =
        std::count(pass.m_Frames.begin() + begin, pass.m_Frames.end(), reference) > 0;
    if (pass.m_Points.empty()) {
        VANTRACE_ERROR(
            kLog,
            "No points to track. Tracking should start on a frame with existing 3D face points.");
        return false;
    }
    if (!HavePictures(*m_DataManager, std::span(pass.m_Frames).subspan(begin))) return false;
    SetBannedSensors(pass.m_Points, i_BannedSensors);

    bool isComplete =
        TrackForwards(i_Progress.sub_progress(0, kShareOfFirstPass), pass, begin, end);
    if (isComplete) {
        std::ranges::reverse(pass.m_Frames);
        pass.m_IsSecondPass = true;
        isComplete =
            TrackForwards(i_Progress.sub_progress(kShareOfFirstPass, 1), pass, 1, end - begin);
        WarnOfConfusedMarkers(*m_DataManager, reference,
                              std::span(pass.m_Frames).first(end - begin) | std::views::reverse);
    }
    m_Pictures.Report(*m_DataManager, "Tracking");
    if (isComplete && !i_SourceFrame) {  // Who starts from a ROM counts the markers.
        isComplete = CheckMarkers(*m_DataManager, m_Pictures, reference,
                                  std::span(pass.m_Frames).first(end - begin));
    }
    const float seconds = timer.elapsed_s();
    VANTRACE_INFO("Fenra", "%s | Finished. Tracked [%d] frames in [%.2f] seconds @ %.1f FPS",
                  "Tracking", m_NumFramesTracked, seconds,
                  static_cast<float>(m_NumFramesTracked) / seconds);
    return isComplete;
}

std::vector<PointId> VOnlineTracker::PointsOfFrame(FrameId frame) const {
    if (!m_DataManager->IsValidFrameId(frame)) return {};
    std::map<PointId, VPoint3DData> positions;
    m_DataManager->GetPoints3DForFrame(GlobalStructureId, frame, positions, /*withHeadBar=*/true);
    std::vector<PointId> points;
    for (const auto& entry : positions) points.push_back(entry.first);
    return points;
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
            properties.BannedSensors[i] =
                std::ranges::count(banned, sensors[i]) > 0 || !everTracking.contains(sensors[i]);
        }
        m_DataManager->SetPointProperties(point, properties);
    }
}

bool VOnlineTracker::TrackForwards(tmv_progress progress, const VTrackingPass& pass,
                                   std::size_t begin, std::size_t end) {
    if (begin >= end) return true;
    // A source frame that is tracked as well changes while it is also history.
    const bool remember = !pass.m_RepeatsFrame;
    m_TPSPredictor->StartPass(remember);
    m_BlobMatcher->StartPass(remember);
    m_OutlierRejection->StartPass(remember);
    const auto frames = std::span(pass.m_Frames).subspan(begin - 1, end - begin + 1);
    const auto lacksBlobs = [&](std::size_t position, SensorId sensor) {
        const bool isTracked = position > 0;  // The first is where this pass starts from.
        return isTracked && !HasDetectorOutput(*m_DataManager, frames[position], sensor);
    };
    const std::vector<SensorId> sensors = m_DataManager->GetSensorIds();
    VImageFeed feed(*m_DataManager, frames, sensors, *m_BlobDetector, lacksBlobs);
    std::optional<TSensorImages> images = TakeImages(feed, frames.front());
    for (std::size_t index = begin; index < end; ++index) {
        if (progress.is_cancelled()) return false;
        const FrameId frame = pass.m_Frames[index];
        progress.update(static_cast<double>(index - begin) / static_cast<double>(end - begin),
                        Vantrace::Format("Tracking Frame %d %s",
                                         m_DataManager->FrameIndexFromId(frame).value_or(0),
                                         pass.m_IsSecondPass ? "<-" : "->"));

        const auto previous = std::exchange(images, TakeImages(feed, frame));
        if (!images) return false;
        if (!pass.m_IsSecondPass) {
            for (const auto& [sensor, image] : *images) {
                m_Pictures.Count({frame, sensor}, image.empty());
            }
        }
        VFrameTracker tracker(m_DataManager, *m_BlobMatcher, *m_TPSPredictor, *m_OutlierRejection,
                              pass, index, *images, *previous);
        if (!tracker.Run()) return false;
        const bool mayRetry = !pass.m_IsSecondPass && !pass.m_TrackSubset && !pass.m_SameGroupOnly;
        const bool wasKnocked =
            mayRetry && std::ranges::any_of(sensors, [&](SensorId sensor) {
                return WasKnocked(*m_DataManager, sensor, frames.front(), pass.m_Frames[index - 1],
                                  frame, m_Parameters.HeadBarTrackingDistance);
            });
        if (wasKnocked) {
            tracker.TakeBack();
            VTrackingPass wholeFace = pass;
            wholeFace.m_SameGroupOnly = true;
            VFrameTracker again(m_DataManager, *m_BlobMatcher, *m_TPSPredictor, *m_OutlierRejection,
                                wholeFace, index, *images, *previous);
            if (!again.Run()) return false;
        }
        ++m_NumFramesTracked;
    }
    return true;
}

/// The pictures of the feed's next frame, whose new blobs go into the project. Nothing when the
/// detection failed.
std::optional<TSensorImages> VOnlineTracker::TakeImages(VImageFeed& feed, FrameId frame) {
    TSensorImages images;
    for (VFedImage& picture : feed.Next()) {
        if (picture.HasFailed) return std::nullopt;
        if (!picture.Blobs.empty()) {
            m_BlobDetector->AddNewBlobs({frame, picture.Sensor}, std::move(picture.Blobs));
        }
        images[picture.Sensor] = std::move(picture.Image);
    }
    return images;
}

}  // namespace Fenra
