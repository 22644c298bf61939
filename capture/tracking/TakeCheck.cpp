#include "capture/tracking/TakeCheck.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "capture/data/DataManager.h"
#include "capture/data/images/MissingPictures.h"
#include "capture/tracking/reconstruction/ExpressionFit.h"
#include "capture/tracking/reconstruction/TPSPredictor.h"
#include "libs/diagnostics/Log.h"
#include "libs/parallel/ForEach.h"

namespace Fenra {
namespace {

/// Where the detector has found the markers that a camera shows.
std::map<PointId, TVector2> FindDetected(const VDataManager& project, FrameId frame,
                                         SensorId sensor, bool onlyHeadBar = false) {
    std::map<PointId, TVector2> places;
    for (const PointId point : onlyHeadBar ? project.GetHeadBarPointIds()
                                           : project.GetTrackedPointIdsForImage(frame, sensor)) {
        VBlob_V3 blob;
        if (project.GetTrackedDetection(point, sensor, blob, frame) &&
            !blob.IsAppearancePredicted()) {
            places[point] = blob.GetCentreD();
        }
    }
    return places;
}

/// The markers of a camera in one frame.
struct VView {
    std::size_t m_Shown = 0;
    std::size_t m_Detected = 0;
    /// How far the detections lie from where the camera should show the markers, in millimetres on
    /// the face.
    std::vector<double> m_Misfits{};
};

VView LookAt(const VDataManager& project, FrameId frame, SensorId sensor,
             const VRadialDistortion& lens) {
    const auto detected = FindDetected(project, frame, sensor);
    VView view{project.GetTrackedPointIdsForImage(frame, sensor).size(), detected.size()};
    TMatrix3x4 camera;
    if (!project.GetCameraAt(sensor, frame, GlobalStructureId, camera)) return view;
    VCameraPose pose;
    project.FindCameraPose(sensor, GlobalStructureId, frame, pose.R, pose.t);
    const double focalLength = project.GetCameraIntrinsics(sensor).FocalLength;
    for (const auto& [point, pixel] : detected) {
        TVector3 position;
        if (!project.GetPoint3D(GlobalStructureId, frame, point, position)) continue;
        const double pixels =
            std::sqrt(SquaredDistance(ProjectToImage(camera, lens, position), pixel));
        view.m_Misfits.push_back(pixels * Distance(position, pose.t) / focalLength);
    }
    return view;
}

/// By camera: the reference frame's first, then those of the frames that were tracked.
using TViews = std::vector<std::map<SensorId, VView>>;

/// Warns of each camera in which the detector missed many markers. Those are followed by their
/// looks alone, and less exactly, or are lost soon after the reference frame.
void WarnOfMissedMarkers(const VDataManager& project, const TViews& views) {
    // With the right settings it finds 0.95, and less in a single blurred picture.
    const std::pair<std::span<const TViews::value_type>, double> leastShares[] = {
        {std::span(views).first(1), 0.75}, {std::span(views).subspan(1), 0.875}};
    for (const SensorId sensor : project.GetSensorIds()) {
        for (const auto& [looked, leastShare] : leastShares) {
            std::size_t shown = 0, detected = 0;
            for (const auto& frame : looked) {
                shown += frame.at(sensor).m_Shown;
                detected += frame.at(sensor).m_Detected;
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
                          const std::vector<FrameId>& frames, const TViews& views) {
    constexpr double kLeastShare = 0.875;  // A finger on a cheek hides less.
    for (const SensorId sensor : project.GetSensorIds()) {
        std::map<FrameId, std::size_t> counts;
        std::size_t most = views.front().at(sensor).m_Detected;
        for (std::size_t i = 1; i < frames.size(); ++i) {
            if (pictures.IsMissing({frames[i], sensor})) continue;
            most = std::max(most, counts[frames[i]] = views[i].at(sensor).m_Detected);
        }
        std::erase_if(counts, [&](const auto& entry) {
            return entry.second > 0 && entry.second >= kLeastShare * most;
        });
        if (counts.empty()) continue;
        VANTRACE_WARN("Fenra",
                      "Tracking | Camera [%s] shows too few of its markers in [%d] of [%d] frames, "
                      "first in frame [%d]. Is it covered or dark, or was it knocked?",
                      project.GetSensorName(sensor), counts.size(), frames.size() - 1,
                      project.FrameIndexFromId(counts.begin()->first).value_or(0));
    }
}

/// Warns where the detections of markers lie too far, in the median, from where the cameras should
/// show these.
void WarnOfInexactMarkers(const TViews& views) {
    constexpr double kMost = 0.033;  // Sharp pictures give 0.01. Errors are about seven times that.
    std::vector<double> misfits;
    for (const auto& frame : std::span(views).subspan(1)) {
        for (const auto& [sensor, view] : frame) {
            misfits.insert(misfits.end(), view.m_Misfits.begin(), view.m_Misfits.end());
        }
    }
    const double misfit = misfits.empty() ? 0 : Median(misfits);
    if (misfit <= kMost) return;
    VANTRACE_WARN(
        "Fenra",
        "Tracking | The cameras disagree by [%.3f] mm on where the markers are. Expect "
        "errors of [%.1f] mm, and more in a few places. Is the video strongly compressed, "
        "dark or blurred, or is a lens wrong?",
        misfit, 7 * misfit);
}

/// The positions of the face's points; with `onlyLost`, of those without a detection.
std::vector<TVector3> ListFace(const VDataManager& project, FrameId frame, bool onlyLost) {
    std::map<PointId, VPoint3DData> points;
    project.GetPoints3DForFrame(GlobalStructureId, frame, points, /*withHeadBar=*/false);
    std::vector<TVector3> face;
    for (const auto& [point, data] : points) {
        if (!onlyLost || data.Type == kPredictedPointType) face.push_back(data.Point);
    }
    return face;
}

/// Where markers are taken for their neighbours, those at the edge lose theirs: they have no
/// detection, although a free one lies about half way to the next marker.
bool AreMarkersConfused(const VDataManager& project, FrameId frame, double spacing) {
    constexpr int kFewest = 2;  // A pupil can pass for one that is hidden.
    const std::vector<TVector3> lost = ListFace(project, frame, /*onlyLost=*/true);
    if (lost.size() < kFewest) return false;
    const std::vector<TVector3> free = FindPlaces(project, frame, lost, /*i_OnlyFree=*/true);
    const auto hasFreePlace = [&](const TVector3& point) {
        return std::ranges::any_of(free, [&](const TVector3& place) {
            const double distance = Distance(point, place) / spacing;
            return distance > 0.3 && distance < 0.7;
        });
    };
    return std::ranges::count_if(lost, hasFreePlace) >= kFewest;
}

}  // namespace

bool HasDetectorOutput(const VDataManager& project, FrameId frame, SensorId sensor) {
    return std::ranges::any_of(project.GetDetectionList(frame, sensor), &VBlob_V3::IsDetected);
}

bool HasKnockedCamera(const VDataManager& project, FrameId reference, FrameId previous,
                      FrameId frame, double searchDistance) {
    constexpr int kFewest = 6;  // Fewer do not tell where a camera is.
    return std::ranges::any_of(project.GetSensorIds(), [&](SensorId sensor) {
        const auto findHeadBar = [&](FrameId where) {
            return FindDetected(project, where, sensor, /*onlyHeadBar=*/true);
        };
        const auto seen = findHeadBar(frame);
        if (seen.size() < kFewest) {
            TDetectionMap free;
            project.GetUntrackedDetections(frame, sensor, free);
            const auto isDetected = [](const auto& entry) { return entry.second.IsDetected(); };
            return std::ranges::count_if(free, isDetected) >= kFewest &&
                   findHeadBar(reference).size() >= kFewest;
        }
        const auto before = findHeadBar(previous);
        std::vector<double> shifts;  // squared
        for (const auto& [point, pixel] : seen) {
            const auto found = before.find(point);
            if (found != before.end()) shifts.push_back(SquaredDistance(pixel, found->second));
        }
        return shifts.size() >= kFewest && Median(shifts) > searchDistance * searchDistance;
    });
}

std::size_t CountLostMarkers(const VDataManager& project, FrameId frame) {
    return ListFace(project, frame, /*onlyLost=*/true).size();
}

void WarnOfConfusedMarkers(const VDataManager& project, const VMissingPictures& pictures,
                           FrameId reference, const std::vector<FrameId>& frames) {
    const double spacing = FindSpacing(ListFace(project, reference, /*onlyLost=*/false));
    const auto first = std::ranges::find_if(frames, [&](FrameId frame) {
        const auto isMissing = [&](SensorId sensor) { return pictures.IsMissing({frame, sensor}); };
        return std::ranges::none_of(project.GetSensorIds(), isMissing) &&
               AreMarkersConfused(project, frame, spacing);
    });
    if (first == frames.end()) return;
    VANTRACE_WARN("Fenra",
                  "Tracking | Markers were taken for their neighbours, first at frame [%d]. If the "
                  "face moves fast, raise TrackingParameters.TrackingDistance.",
                  project.FrameIndexFromId(*first).value_or(0));
}

bool CheckMarkers(const VDataManager& project, const VMissingPictures& pictures, FrameId reference,
                  std::vector<FrameId> frames) {
    const auto showsMarkers = [&](FrameId frame) {
        return std::ranges::any_of(project.GetSensorIds(), [&](SensorId sensor) {
            return HasDetectorOutput(project, frame, sensor);
        });
    };
    const bool isWholeTake = frames.size() + 1 >= project.GetFrameCount();  // with the reference
    if (isWholeTake && std::ranges::none_of(frames, showsMarkers)) {
        VANTRACE_ERROR("Fenra",
                       "Tracking | The pictures show no markers. Do the BlobParameters suit them?");
        return false;
    }
    frames.insert(frames.begin(), reference);
    const TSensorLenses lenses = ReadSensorLenses(project, [] {});
    TViews views(frames.size());
    quarnel::parallel::forEach(frames.size(), quarnel::parallel::availableThreads(),
                               [&](std::size_t i) {
                                   for (const auto& [sensor, lens] : lenses) {
                                       views[i][sensor] = LookAt(project, frames[i], sensor, lens);
                                   }
                               });
    WarnOfCoveredCameras(project, pictures, frames, views);
    WarnOfMissedMarkers(project, views);
    WarnOfInexactMarkers(views);
    return true;
}

}  // namespace Fenra
