#include "capture/commands/InitializeFromROMCommand.h"

#include <algorithm>
#include <cmath>

#include "capture/commands/LoadROMCommand.h"
#include "capture/data/DataManager.h"
#include "capture/data/images/GlobalImageCache.h"
#include "capture/tracking/OnlineTracker.h"
#include "capture/tracking/reconstruction/Geometry.h"
#include "capture/tracking/reconstruction/TPSPredictor.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {
namespace {

constexpr char kTitle[] = "Initialize From ROM";

/// From the ROM's ids to the project's.
using TSensorMap = std::map<SensorId, SensorId>;

/// Sorted by name.
std::vector<std::pair<std::string, SensorId>> ListSensors(const VDataManager& project) {
    std::vector<std::pair<std::string, SensorId>> sensors;
    for (const SensorId id : project.GetSensorIds()) {
        sensors.emplace_back(project.GetSensorName(id), id);
    }
    std::ranges::sort(sensors);
    return sensors;
}

bool MatchSensorsByName(const VDataManager& rom, const VDataManager& project, TSensorMap& map) {
    const auto refuse = [](const char* reason) {
        VANTRACE_ERROR("Fenra", "%s | %s", kTitle, reason);
        return false;
    };
    const auto sameName = [](const auto& a, const auto& b) { return a.first == b.first; };
    const auto theirs = ListSensors(rom);
    const auto ours = ListSensors(project);
    if (theirs.empty()) return refuse("The ROM contains no sensors.");
    if (ours.empty()) return refuse("The project contains no sensors.");
    if (!std::ranges::equal(theirs, ours, sameName)) {
        return refuse("The ROM does not contain the sames sensors as the project.");
    }
    if (std::ranges::adjacent_find(theirs, sameName) != theirs.end()) {
        return refuse("The ROM contains sensors with duplicate names.");
    }
    map.clear();
    for (std::size_t i = 0; i < theirs.size(); ++i) map[theirs[i].second] = ours[i].second;
    return true;
}

void WarnOfSecondRun(const char* finding) {
    VANTRACE_WARN("Fenra", "%s | %s", kTitle, finding);
    VANTRACE_WARN("Fenra", "%s | Initializing the sequence twice has undefined behaviour! ",
                  kTitle);
}

/// A frame of the ROM as a frame of the project, outside its sequence, for the tracker to start
/// from. The frame and its pictures last as long as this object; lenses and points stay.
class VTemporaryFrame {
public:
    VTemporaryFrame(VDataManager& project, const VDataManager& rom, FrameId romFrame,
                    TSensorMap sensors)
        : m_Project(project),
          m_Tables(*project.GetDatabase()),
          m_ROM(rom),
          m_ROMTables(*rom.GetDatabase()),
          m_ROMFrame(romFrame),
          m_Frame(m_Tables.GetFrames().add()),
          m_Sensors(std::move(sensors)) {}
    VTemporaryFrame(const VTemporaryFrame&) = delete;

    ~VTemporaryFrame() {
        m_Project.RemoveImages(m_Frame);
        m_Tables.GetFrames().remove(m_Frame);
    }

    FrameId GetId() const { return m_Frame; }

    bool CopyFromROM(bool brimOnly) {
        if (!CopyImages()) return false;
        m_Project.AddGlobalStructure();
        CopyLenses();
        CopyBrim();
        if (!CopyCameraPoses()) return false;
        if (!brimOnly && !CopyFacePoints()) return false;
        CopyDetectionsAndTracks();
        CopyLabels();
        CopySticks();
        return true;
    }

private:
    bool CopyImages() {
        // Opens all captures side by side.
        m_ROM.GetGlobalImageCache()->GetImages(m_ROMFrame, m_ROM.GetSensorIds());
        for (const auto& [theirs, ours] : m_Sensors) {
            const ByteImage image = m_ROM.GetImage(m_ROMFrame, theirs);
            if (image.empty()) {
                VANTRACE_ERROR(
                    "Fenra",
                    "%s | Could not retrieve images from ROM. Please check the ROM and re-load.",
                    kTitle);
                return false;
            }
            m_Project.SetImage({m_Frame, ours}, image);
        }
        return true;
    }

    void CopyLenses() {
        TCameraIntrinsicsTable& lenses = m_Tables.GetCameraIntrinsics();
        if (!lenses.empty()) WarnOfSecondRun("Camera Intrinsics have already been set up! ");
        for (const auto& [theirs, ours] : m_Sensors) {
            if (const auto lens = m_ROM.GetCameraIntrinsicsIfAny(theirs)) {
                lenses.add_or_edit(ours, *lens);
            }
        }
    }

    void CopyBrim() {
        constexpr TVector3 kRed{1, 0, 0};
        if (!m_Tables.GetHeadBarPoints().empty()) {
            WarnOfSecondRun("Calibration brim has already been set up! ");
        }
        for (const auto& row : m_ROMTables.GetHeadBarPoints().rows) {
            m_Points[row.key] = m_Project.AddHeadBarPoint(row.value, kRed);
        }
    }

    bool CopyCameraPoses() {
        for (const auto& [theirs, ours] : m_Sensors) {
            VCameraPose pose;
            if (!m_ROM.FindCameraPose(theirs, GlobalStructureId, m_ROMFrame, pose.R, pose.t)) {
                VANTRACE_ERROR("Fenra", "ROM must have solved cameras");
                return false;
            }
            m_Project.SetCameraPose(ours, GlobalStructureId, m_Frame, pose.R, pose.t);
        }
        return true;
    }

    bool CopyFacePoints() {
        const auto& byFrame = m_ROMTables.GetPoints3D().rows.index<tdb::first>();
        const auto rows = byFrame.equal_range(m_ROMFrame);
        if (rows.empty()) {
            VANTRACE_ERROR("Fenra", "%s | The ROM has no solved points in frame [%d].", kTitle,
                           m_ROM.FrameIndexFromId(m_ROMFrame).value_or(0));
            return false;
        }
        for (const auto& row : rows) {
            const PointId point = m_Project.AddPoint();
            m_Points[row.third()] = point;
            m_Project.AddPoint3D(GlobalStructureId, m_Frame, point, row.value);
        }
        return true;
    }

    void CopyDetectionsAndTracks() {
        for (const auto& [theirs, ours] : m_Sensors) {
            m_Project.SetDetectionsForImage(m_Frame, ours,
                                            m_ROM.GetDetectionsForImage(m_ROMFrame, theirs));
            for (const auto& [point, index] : m_ROM.GetTrackDataListForImage(m_ROMFrame, theirs)) {
                if (IsCopied(point)) m_Project.SetTrackData(m_Points[point], m_Frame, ours, index);
            }
        }
    }

    void CopyLabels() {
        for (const auto& [point, label] : m_ROMTables.GetPointLabels().ordered_rows()) {
            if (IsCopied(point)) m_Tables.GetPointLabels().push_back(m_Points[point], label);
        }
    }

    void CopySticks() {
        for (const auto& row : m_ROMTables.GetSticks().rows) {
            const auto& [a, b, colour] = row.value;
            if (IsCopied(a) && IsCopied(b)) {
                m_Tables.GetSticks().add(row.key, {m_Points[a], m_Points[b], colour});
            }
        }
    }

    bool IsCopied(PointId romPoint) const { return m_Points.contains(romPoint); }

    VDataManager& m_Project;
    VDatabase& m_Tables;
    const VDataManager& m_ROM;
    const VDatabase& m_ROMTables;
    const FrameId m_ROMFrame;
    const FrameId m_Frame;
    const TSensorMap m_Sensors;
    std::map<PointId, PointId> m_Points;  ///< from the ROM's ids to the project's
};

bool TrackOnto(const std::shared_ptr<VDataManager>& project, FrameId source, int frameIndex,
               tmv_progress progress) {
    std::optional<VScopedCompoundEdit> edit;
    if (!project->IsDeveloperMode()) edit.emplace(project, "Track Forwards using ROM");
    VOnlineTracker tracker(project, /*i_ForROMInitialisation=*/true);
    return tracker.Track(progress, frameIndex, 1, {}, ETrackForwards, source,
                         /*i_SameGroupOnly=*/true);
}

/// Points that no camera has found stay out of the rest of the take.
bool HaveFoundPoints(const VDataManager& project, int frameIndex, MotionGroupId group,
                     const char* kind) {
    constexpr double kLeastShare = 0.1;  // Pupils and nostrils can pass for a few of them.
    const FrameId frame = project.FrameIdFromIndex(frameIndex);
    const std::vector<PointId> points = project.GetPointsOfMotionGroup(group);
    const std::size_t found = std::ranges::count_if(points, [&](PointId point) {
        return !project.GetTrackDataListForPointAtFrame(frame, point).empty();
    });
    if (found < kLeastShare * points.size()) {
        VANTRACE_ERROR(
            "Fenra",
            "%s | Only [%d] of [%d] %s points were found in frame [%d]. Does it show the "
            "markers of the ROM, and was the ROM calibrated for these cameras?",
            kTitle, found, points.size(), kind, frameIndex);
        return false;
    }
    if (found < points.size()) {
        VANTRACE_WARN("Fenra", "%s | [%d] of [%d] %s points were not found in frame [%d].", kTitle,
                      points.size() - found, points.size(), kind, frameIndex);
    }
    return true;
}

/// Warns where the face's markers lie otherwise than in the ROM, so that their labels are wrong.
void WarnOfOtherMarkers(const VDataManager& project, FrameId romFrame, int frameIndex) {
    // In the median, speech changes the distances between neighbours by 0.03, a great expression
    // or another subject with the same markers by 0.1, and other markers by 0.17.
    constexpr double kMost = 0.13;
    constexpr std::size_t kNeighbours = 4;
    const FrameId frame = project.FrameIdFromIndex(frameIndex);
    std::vector<std::pair<TVector3, TVector3>> found;  // in the ROM, and in the take
    for (const PointId point : project.GetPointsOfMotionGroup(FaceMotionGroupId)) {
        TVector3 before, now;
        if (!project.GetTrackDataListForPointAtFrame(frame, point).empty() &&
            project.GetPoint3D(GlobalStructureId, romFrame, point, before) &&
            project.GetPoint3D(GlobalStructureId, frame, point, now)) {
            found.emplace_back(before, now);
        }
    }
    if (found.size() <= kNeighbours) return;

    std::vector<double> changes;
    for (const auto& [before, now] : found) {
        std::vector<std::pair<double, double>> distances;
        for (const auto& [otherBefore, otherNow] : found) {
            distances.emplace_back(Distance(before, otherBefore), Distance(now, otherNow));
        }
        std::ranges::partial_sort(distances, distances.begin() + kNeighbours + 1);
        for (std::size_t i = 1; i <= kNeighbours; ++i) {  // The nearest is the marker itself.
            changes.push_back(std::abs(std::log(distances[i].second / distances[i].first)));
        }
    }
    const double change = Median(changes);
    if (!(change > kMost)) return;
    VANTRACE_WARN("Fenra",
                  "%s | The face's markers are not laid out as in the ROM: neighbours are [%.0f] "
                  "percent closer or further apart. Labels may be wrong. Is it the ROM of another "
                  "subject, or were the markers painted anew?",
                  kTitle, 100 * change);
}

std::size_t CountFound(const VDataManager& project, FrameId frame, SensorId sensor,
                       const std::vector<PointId>& points) {
    return std::ranges::count_if(
        points, [&](PointId point) { return project.HasTrackData(point, frame, sensor); });
}

/// How much of the brim a camera has found.
double FindShareOfBrim(const VDataManager& project, FrameId frame, SensorId sensor) {
    const std::vector<PointId> brim = project.GetPointsOfMotionGroup(BrimMotionGroupId);
    const std::size_t found = CountFound(project, frame, sensor, brim);
    return brim.empty() ? 0 : static_cast<double>(found) / brim.size();
}

/// How far the brim's dots lie from where the camera should show them, in pixels, in the median.
double FindMisfitOfBrim(const VDataManager& project, FrameId frame, SensorId sensor) {
    TMatrix3x4 camera;
    VRadialDistortion lens;
    project.GetCameraAt(sensor, frame, GlobalStructureId, camera);
    project.GetSensorCalibration(sensor, lens);
    std::vector<double> misfits;
    for (const PointId point : project.GetPointsOfMotionGroup(BrimMotionGroupId)) {
        VBlob_V3 blob;
        if (!project.GetTrackedDetection(point, sensor, blob, frame)) continue;
        const TVector2 expected =
            ProjectToImage(camera, lens, project.GetHeadBarPointPosition(point));
        misfits.push_back(std::sqrt(SquaredDistance(expected, blob.GetCentreD())));
    }
    return Median(misfits);
}

/// Whether the brim tells where the camera is, also after a knock. Half of a brim that moved can be
/// found in its other dots, but these do not fit.
bool IsHeldByBrim(const VDataManager& project, FrameId frame, SensorId sensor) {
    constexpr double kEnough = 0.75;
    constexpr double kEnoughIfExact = 0.5;
    constexpr double kExact = 0.1;  // pixels
    const double share = FindShareOfBrim(project, frame, sensor);
    return share >= kEnough ||
           (share >= kEnoughIfExact && FindMisfitOfBrim(project, frame, sensor) <= kExact);
}

/// Whether the face's markers can tell where the camera is. One that is taken for another finds a
/// sixth of them at most, by chance.
bool HasFoundFace(const VDataManager& project, FrameId frame, SensorId sensor) {
    constexpr double kLeastShare = 0.25;
    const std::vector<PointId> face = project.GetPointsOfMotionGroup(FaceMotionGroupId);
    return CountFound(project, frame, sensor, face) >= kLeastShare * face.size();
}

/// Whether the cameras are where the brim or the ROM has them, but for one, which the take can do
/// without. An XCP file that lists them in another order displaces at least two.
bool AreCamerasInPlace(const VDataManager& project, int frameIndex, const VDataManager& rom,
                       int romFrameIndex, const TSensorMap& sensors) {
    const FrameId frame = project.FrameIdFromIndex(frameIndex);
    const FrameId romFrame = rom.FrameIdFromIndex(romFrameIndex);
    const bool isBrimSeen = std::ranges::any_of(project.GetSensorIds(), [&](SensorId sensor) {
        return IsHeldByBrim(project, frame, sensor);
    });
    int displaced = 0;
    for (const auto& [theirs, ours] : sensors) {
        if (project.GetImage(frame, ours).empty()) continue;  // The tracker has told.
        if (IsHeldByBrim(project, frame, ours)) continue;
        const double seen = FindShareOfBrim(project, frame, ours);
        VCameraPose calibrated, found;
        rom.FindCameraPose(theirs, GlobalStructureId, romFrame, calibrated.R, calibrated.t);
        project.FindCameraPose(ours, GlobalStructureId, frame, found.R, found.t);
        // As long as another camera sees the brim, the face's markers tell where one is that was
        // knocked. Else all stay where they were calibrated, but for a few tenths of a millimetre,
        // or some millimetres where they see a little of the brim.
        const bool isFoundByFace = isBrimSeen && HasFoundFace(project, frame, ours);
        const double furthest = isFoundByFace ? 8 : seen > 0 ? 5 : 2;
        if (Distance(calibrated.t, found.t) > furthest) {
            ++displaced;
            VANTRACE_WARN("Fenra",
                          "%s | Camera [%s] is not where its calibration has it in frame [%d].",
                          kTitle, project.GetSensorName(ours), frameIndex);
        } else if (seen == 0) {
            VANTRACE_WARN("Fenra", "%s | Camera [%s] does not see the brim in frame [%d].", kTitle,
                          project.GetSensorName(ours), frameIndex);
        }
    }
    if (displaced < 2) return true;
    VANTRACE_ERROR("Fenra",
                   "%s | [%d] cameras are not where the ROM has them. Does its XCP file list the "
                   "cameras in the order of their channels?",
                   kTitle, displaced);
    return false;
}

}  // namespace

bool InitializeFromROM(const std::shared_ptr<VDataManager>& project, tmv_progress_gui* progressSink,
                       int romFrameIndex, int sequenceFrameIndex, bool brimOnly) {
    tmv_progress_root progress(progressSink, kTitle, false);
    if (!project->GetROMDatabase()) {
        VANTRACE_ERROR("Fenra", "%s | No ROM loaded.", kTitle);
        return false;
    }
    const VDataManager rom(project->GetROMDatabase());
    TSensorMap sensors;
    if (!MatchSensorsByName(rom, *project, sensors)) return false;

    return project->GetDatabase()->TryCompound("Setup", [&] {
        VTemporaryFrame frame(*project, rom, rom.FrameIdFromIndex(romFrameIndex), sensors);
        const bool isPlaced =
            frame.CopyFromROM(brimOnly) &&
            TrackOnto(project, frame.GetId(), sequenceFrameIndex, progress.sub_progress(0, 1)) &&
            (brimOnly ? HaveFoundPoints(*project, sequenceFrameIndex, BrimMotionGroupId, "brim")
                      : HaveFoundPoints(*project, sequenceFrameIndex, FaceMotionGroupId, "face")) &&
            AreCamerasInPlace(*project, sequenceFrameIndex, rom, romFrameIndex, sensors);
        if (isPlaced) WarnOfOtherMarkers(*project, frame.GetId(), sequenceFrameIndex);
        return isPlaced;
    });
}

bool InitializeFromROM(const std::shared_ptr<VDataManager>& project, tmv_progress_gui* progressSink,
                       bool brimOnly) {
    int romFrameIndex = 0;
    project->GetPropertyManager()->GetValue(kROMFrameIndexProperty, romFrameIndex);
    return InitializeFromROM(project, progressSink, romFrameIndex,
                             static_cast<int>(project->GetCurrentFrameIndex()), brimOnly);
}

}  // namespace Fenra
