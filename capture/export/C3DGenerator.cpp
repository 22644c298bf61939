/*
 * Answers the C3D writer's queries from the project's data. The constructor fixes the frame range
 * and the list of points, and the point indices in later queries refer to that list, so labels and
 * positions stay matched. Frames are numbered from 1 here and turned back into indices from 0 for
 * the data manager. Positions are read on demand and, if asked for, moved by the pose of their
 * frame, which is cached.
 */
#include "capture/export/C3DGenerator.h"

#include <utility>

#include "capture/data/DataManager.h"
#include "capture/project/EigenViews.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {
namespace {

// Whole and fractional rates share a value, so 23.97 and 24 both become film. A standard without a
// counterpart becomes unknown, which makes GetTimecode give up.
VTimecode::ETimecodeStandard ToC3DStandard(std::int32_t standard) {
    switch (standard) {
        case ETimecodeStandard24:
        case ETimecodeStandard23_97: return VTimecode::ETimecodeFilm;
        case ETimecodeStandard25: return VTimecode::ETimecodePAL;
        case ETimecodeStandard30:
        case ETimecodeStandard29_97: return VTimecode::ETimecodeNTSC;
        case ETimecodeStandard29_97Drop: return VTimecode::ETimecodeNTSCDrop;
        default: return VTimecode::ETimecodeUnknown;
    }
}

}  // namespace

VC3DGenerator::VC3DGenerator(std::shared_ptr<VDataManager> dataManager, int firstFrame,
                             int lastFrame, EFenraFrameRate frameRate, bool includeBrimPoints,
                             bool includeTimecode, bool groupLabels, bool stabilize)
    : VC3DGenerator(std::move(dataManager), firstFrame, lastFrame, FrameRateToFps(frameRate),
                    includeBrimPoints, includeTimecode, groupLabels, stabilize) {}

VC3DGenerator::VC3DGenerator(std::shared_ptr<VDataManager> dataManager, int firstFrame,
                             int lastFrame, double frameRate, bool includeBrimPoints,
                             bool includeTimecode, bool groupLabels, bool stabilize)
    : m_DataManager(std::move(dataManager)),
      m_FirstFrame(firstFrame + 1u),
      m_LastFrame(lastFrame + 1u),
      m_FrameRate(static_cast<float>(frameRate)),
      m_IncludeTimecode(includeTimecode),
      m_GroupLabels(groupLabels),
      m_Stabilize(stabilize),
      m_Points(m_DataManager->GetPointsOfMotionGroup(m_DataManager->GetFaceMotionGroup())) {
    // The initialiser of `m_Points` goes through the member because the parameter has been moved
    // from by then; `m_DataManager` must therefore stay declared before it. Brim points are
    // appended, so face points keep the same indices with or without them.
    if (includeBrimPoints) {
        const auto brim =
            m_DataManager->GetPointsOfMotionGroup(m_DataManager->GetBrimMotionGroup());
        m_Points.insert(m_Points.end(), brim.begin(), brim.end());
    }
}

void VC3DGenerator::GetFrameRange(Frame& first, Frame& last) {
    first = m_FirstFrame;
    last = m_LastFrame;
}

bool VC3DGenerator::GetTimecode(VTimecode& timecode) {
    if (!m_IncludeTimecode) return false;

    const auto start = m_DataManager->GetJamsyncTimecode(m_FirstFrame - 1);
    // Unknown covers a missing timecode as well as an unsupported standard, so `start` holds a
    // value beyond the check below.
    const auto standard = start ? ToC3DStandard(start->m_Standard) : VTimecode::ETimecodeUnknown;
    if (standard == VTimecode::ETimecodeUnknown) {
        VANTRACE_WARN("Fenra", "Export C3D | Failed to obtain timecode for sequence.");
        return false;
    }

    const std::int64_t subframes = CountPicturesInFrame(start->m_SubframeLength, start->m_Standard);
    // The count is a divisor of the frame and is later stored in 16 bits, so zero and anything
    // above 65535 are refused.
    if (subframes == 0 || !std::in_range<std::uint16_t>(subframes)) {
        VANTRACE_WARN("Fenra",
                      "Export C3D | Failed to obtain timecode for sequence. "
                      "Possible frame rate and timecode incompatibility");
        return false;
    }
    // Half a subframe is added so that the division below, which rounds down, finds the nearest
    // subframe. With 4 subframes of 250 units in a period of 1000, a time of 249 becomes 374, and
    // 374 * 4 / 1000 gives 1 instead of 0. All fields are then read from `nearest`, since the
    // addition may carry into the next frame.
    CaptureTimecode nearest = *start;
    nearest.SetFromTime(start->ToTime() + start->m_SubframeLength / 2);
    const std::uint64_t subframe = std::uint64_t{nearest.m_SubframeTime} * subframes /
                                   TimecodeStandardFramePeriod(start->m_Standard);
    timecode.Set(nearest.m_Hours, nearest.m_Minutes, nearest.m_Seconds, nearest.m_Frames,
                 static_cast<std::uint16_t>(subframe), /*secondField=*/false, standard,
                 static_cast<std::uint16_t>(subframes), /*userBits=*/0);
    return true;
}

// With group labels, a named point becomes "Group:Name". An unnamed point with id 12 becomes
// "*Point_12" in the face group and "Group:Point_12" in others.
std::string VC3DGenerator::LabelOf(PointId point) const {
    if (!m_GroupLabels) return m_DataManager->GetPointName(point, /*makeDefault=*/true);

    const MotionGroupId group = m_DataManager->GetMotionGroupOfPoint(point);
    std::string name = m_DataManager->GetPointName(point, /*makeDefault=*/false);
    if (name.empty()) {
        name = "Point_" + std::to_string(point.Value());
        if (group == FaceMotionGroupId) return '*' + name;
    }
    return m_DataManager->GetMotionGroupName(group) + ':' + name;
}

void VC3DGenerator::GetPointInfo(Index point, VC3DLabelInfo& info) {
    // An index beyond the list leaves `info` untouched.
    if (point >= m_Points.size()) return;
    const std::string label = LabelOf(m_Points[point]);
    // The end frame is exclusive, unlike the range from GetFrameRange: frames 1 to 10 are given as
    // 1 and 11.
    info = {.m_Label = label,
            .m_Description = label,
            .m_FirstFrame = static_cast<std::int32_t>(m_FirstFrame),
            .m_EndFrame = static_cast<std::int32_t>(m_LastFrame + 1),
            .m_Subject = 0};
}

bool VC3DGenerator::GetPointPosition(Frame frame, Index point, VC3DPosition& position,
                                     double& residual) {
    const FrameId frameId = m_DataManager->FrameIdFromIndex(frame - 1);
    // The order matters: the index is checked before it is used on the list, and the frame before
    // its point is looked up.
    if (point >= m_Points.size() || !frameId.IsValid() ||
        !m_DataManager->GetPoint3D(GlobalStructureId, frameId, m_Points[point], position)) {
        // A negative residual marks a point as missing in C3D, so a gap is not mistaken for a
        // point at the origin.
        position = {};
        residual = -1;
        return false;
    }
    if (m_Stabilize) Stabilize(frameId, position);
    residual = 0;
    return true;
}

void VC3DGenerator::Stabilize(FrameId frame, VC3DPosition& position) {
    // The first point asked for in a frame fetches the pose, and the others reuse it. Later
    // changes to a pose are not seen by this object.
    const auto [entry, isNew] = m_PoseCache.try_emplace(frame);
    VTransformPose& pose = entry->second;
    if (isNew) pose = m_DataManager->GetStabilizationPose(GlobalStructureId, frame);

    VANTRACE_DEBUG("Fenra", "c3d : pre %f %f %f", position[0], position[1], position[2]);
    // Rotation comes before translation: with no rotation and t = (0, 0, 5), (1, 2, 3) becomes (1,
    // 2, 8).
    position = ToArray(AsEigen(pose.R) * AsEigen(position) + AsEigen(pose.t));
    VANTRACE_DEBUG("Fenra", "c3d : post %f %f %f", position[0], position[1], position[2]);
}

bool VC3DGenerator::GetManufacturer(std::string& company, std::string& software,
                                    std::string& version) {
    company = "PANDREL";
    software = "Fenra";
    version = "1.0";
    return true;
}

void VC3DGenerator::OnLabelTruncated(const std::string& message) {
    VANTRACE_WARN("Fenra", "Export C3D | %s", message);
}

bool VC3DGenerator::GetReservedFlag(Index, std::int32_t& flag) {
    flag = 0;
    return true;
}

}  // namespace Fenra
