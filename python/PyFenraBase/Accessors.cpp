// The operations of PyFenraBase that read the project. A negative index converts to one far beyond
// any end, for which the data manager gives the invalid id.

#include <cmath>
#include <utility>

#include "capture/data/DataManager.h"
#include "capture/data/FrameRateReading.h"
#include "python/PyFenraBase/PyFenraBase.h"
#include "python/PyFenraBase/Quaternions.h"

namespace Fenra {
namespace {

// The one format number that `camera_pose_format` tests for. Any other, such as the 0 that
// `camera_pose` passes, selects the quaternion.
constexpr int kMatrixFormat = 1;

/// What `select` takes from a camera's row of a table, if it has one.
template <class Table, class Select>
auto FromCameraRow(const VDataManager& project, const Table& table, int cameraIndex,
                   Select select) {
    // An index without a camera needs no check of its own: it gives the invalid id, for which the
    // table has no row.
    const auto* row = table.rows.find(project.SensorIdFromIndex(cameraIndex));
    // `std::invoke` accepts a pointer to a data member as well as a lambda, so callers can name a
    // field directly. The optional holds a copy of the field, which does not depend on the row
    // afterwards.
    return row ? std::optional(std::invoke(select, row->value)) : std::nullopt;
}

// Reads the sensor table, which holds the name, the image size and the aspect ratio.
template <class Select>
auto FromSensor(const VDataManager& project, int cameraIndex, Select select) {
    return FromCameraRow(project, project.GetDatabase()->GetSensors(), cameraIndex, select);
}

// Reads the lens table. Its rows are separate from those of the sensors, so a camera without a
// lens gives an empty result here while `FromSensor` still finds it.
template <class Select>
auto FromLens(const VDataManager& project, int cameraIndex, Select select) {
    return FromCameraRow(project, project.GetDatabase()->GetCameraIntrinsics(), cameraIndex,
                         select);
}

// Joins the two ids that name one picture. A result says that the camera and the frame exist, not
// that anything was detected there, so callers can tell an unknown picture (empty optional) from
// one without markers (empty map).
std::optional<TImageId> FindImage(const VDataManager& project, int cameraIndex, int frameIndex) {
    const TImageId image{project.FrameIdFromIndex(frameIndex),
                         project.SensorIdFromIndex(cameraIndex)};
    if (!image.Frame.IsValid() || !image.Sensor.IsValid()) return std::nullopt;
    return image;
}

/// Empty also in a project that lacks the global structure.
std::optional<FrameId> FindGlobalFrame(const VDataManager& project, int frameIndex) {
    // Both conditions are needed before 3D data is asked for: the frame must exist, and so must
    // the structure in which the positions are given.
    const FrameId frame = project.FrameIdFromIndex(frameIndex);
    if (!frame.IsValid() || !project.IsValidStructureId(GlobalStructureId)) return std::nullopt;
    return frame;
}

template <class Id>
int ToInt(Id id) {
    return static_cast<int>(id.Value());
}

// Keeps the order in which the data manager lists the points.
std::vector<int> ToInts(const std::vector<PointId>& points) {
    std::vector<int> ids;
    for (const PointId point : points) ids.push_back(ToInt(point));
    return ids;
}

/// A number that no label has stands for one that does not fit.
std::uint8_t ToLabelField(int number) {
    // Without the range check, 256 would wrap to 0 and pass for a proper hour or minute. So 23
    // stays 23, while -1 and 300 both become 255.
    return std::in_range<std::uint8_t>(number) ? number : 255;
}

/// 0 where the product is no number of ticks at all.
std::int64_t ToTicks(double fraction, std::uint32_t period) {
    // A quarter of a frame with a period of 2000 ticks gives 500. The comparison is also false for
    // NaN and infinite values, which thus give 0 and never reach `std::llround`. The bound of 2^62
    // keeps the result within 64 bits, with room for the time that is added to it later.
    const double ticks = fraction * period;
    return std::abs(ticks) < 0x1p62 ? std::llround(ticks) : 0;
}

}  // namespace

// Cameras

int PyFenraBase::n_cameras() const {
    return static_cast<int>(m_DataManager->GetSensorCount());
}

std::optional<std::string> PyFenraBase::camera_name(int cameraIndex) const {
    return FromSensor(*m_DataManager, cameraIndex, &VSensorData::Name);
}

// The file names have a table of their own, so a camera that has a name may still have no file
// name.
std::optional<std::string> PyFenraBase::vesk_filename(int cameraIndex) const {
    return FromCameraRow(*m_DataManager, m_DataManager->GetDatabase()->GetImageFileSpecs(),
                         cameraIndex, &VImageFileSpec::FileSpec);
}

std::optional<std::pair<std::uint32_t, std::uint32_t>> PyFenraBase::image_size(
    int cameraIndex) const {
    return FromSensor(*m_DataManager, cameraIndex, [](const VSensorData& sensor) {
        return std::pair(sensor.Width, sensor.Height);
    });
}

std::optional<double> PyFenraBase::aspect_ratio(int cameraIndex) const {
    return FromSensor(*m_DataManager, cameraIndex, &VSensorData::AspectRatio);
}

std::optional<double> PyFenraBase::focal_length(int cameraIndex) const {
    return FromLens(*m_DataManager, cameraIndex, &VCameraIntrinsics::FocalLength);
}

std::optional<TVector2> PyFenraBase::principal_point(int cameraIndex) const {
    return FromLens(*m_DataManager, cameraIndex, &VCameraIntrinsics::PrincipalPoint);
}

std::optional<std::pair<TVector2, TVector2>> PyFenraBase::radial_distortion(int cameraIndex) const {
    // The parameters and the centre are two vectors in one row, so they are either both present or
    // both absent.
    return FromLens(*m_DataManager, cameraIndex, [](const VCameraIntrinsics& lens) {
        return std::pair(lens.RadialParams, lens.RadialCentre);
    });
}

// Gives rotation and translation together or neither. The pose is found by camera, structure and
// frame, and `camera_pose` is the same call with format 0.
PyFenraBase::TPose PyFenraBase::camera_pose_format(int cameraIndex, int frameIndex,
                                                   int format) const {
    const auto image = FindImage(*m_DataManager, cameraIndex, frameIndex);
    VCameraPose pose;
    // The order matters: `image` is tested before it is dereferenced, and `pose` is used below
    // only if `FindCameraPose` has filled it.
    if (!image || !m_DataManager->IsValidStructureId(GlobalStructureId) ||
        !m_DataManager->FindCameraPose(image->Sensor, GlobalStructureId, image->Frame, pose.R,
                                       pose.t)) {
        return {};
    }
    if (format == kMatrixFormat) return {pose.R, pose.t};
    return {QuaternionFromMatrix(pose.R), pose.t};
}

PyFenraBase::TPose PyFenraBase::camera_pose(int cameraIndex, int frameIndex) const {
    return camera_pose_format(cameraIndex, frameIndex, 0);
}

// Frames and clocks

int PyFenraBase::n_frames() const {
    return static_cast<int>(m_DataManager->GetFrameCount());
}

std::optional<double> PyFenraBase::frame_rate() const {
    // `ReadFrameRate` needs this argument, but its value is not used afterwards; only the returned
    // rate goes to the script.
    EFenraFrameRate systemRate = EFenraFrameRateInvalid;
    return ReadFrameRate(*m_DataManager, systemRate);
}

int PyFenraBase::timecode_standard() const {
    return m_DataManager->GetTimecodeStandard();
}

bool PyFenraBase::is_jam_synced() const {
    return m_DataManager->IsJamSynced();
}

std::optional<std::string> PyFenraBase::timecode_string(int frameIndex) const {
    // The call gives the label and the name of the standard together, and only the label is
    // returned.
    std::string timecode, standard;
    if (!m_DataManager->GetTimecodeStrings(frameIndex, timecode, standard)) return std::nullopt;
    return timecode;
}

std::optional<TTimecodeTuple> PyFenraBase::timecode_from_index(int frameIndex) const {
    const auto value = m_DataManager->GetJamsyncTimecode(frameIndex);
    if (!value) return std::nullopt;
    // Held as a double so that the division below keeps its fraction: 500 ticks of a period of
    // 2000 give 0.25. A period of 0 gives a fraction of 0 instead of a division by zero. This is
    // the reverse of `ToTicks`.
    const double period = TimecodeStandardFramePeriod(value->m_Standard);
    return TTimecodeTuple(value->m_Hours, value->m_Minutes, value->m_Seconds, value->m_Frames,
                          period > 0 ? value->m_SubframeTime / period : 0);
}

std::optional<TTimecodeTuple> PyFenraBase::timecode_from_burn_in(int burnIn) const {
    // Goes by way of the index, so a burn-in number without a frame ends here with an empty
    // result.
    const auto index = index_from_burn_in(burnIn);
    return index ? timecode_from_index(*index) : std::nullopt;
}

std::optional<int> PyFenraBase::burn_in_from_index(int frameIndex) const {
    return m_DataManager->BurnInFromIndex(frameIndex);
}

std::optional<int> PyFenraBase::index_from_burn_in(int burnIn) const {
    return m_DataManager->IndexFromBurnIn(burnIn);
}

std::optional<int> PyFenraBase::index_from_timecode(const TTimecodeTuple& timecode) const {
    return m_DataManager->IndexFromTimecode(TimecodeFromTuple(timecode));
}

std::optional<int> PyFenraBase::burn_in_from_timecode(const TTimecodeTuple& timecode) const {
    // The timecode is turned into an index first, as with `index_from_timecode`, so both methods
    // agree on which frame a timecode means.
    const auto index = index_from_timecode(timecode);
    return index ? burn_in_from_index(*index) : std::nullopt;
}

// Builds the label in the project's own timecode standard, since the tuple carries none. The same
// numbers can therefore mean different times in two projects.
VTimecodeValue PyFenraBase::TimecodeFromTuple(const TTimecodeTuple& tuple) const {
    const auto [hours, minutes, seconds, frames, fraction] = tuple;
    VTimecodeValue timecode{.m_Standard = timecode_standard(),
                            .m_Hours = ToLabelField(hours),
                            .m_Minutes = ToLabelField(minutes),
                            .m_Seconds = ToLabelField(seconds),
                            .m_Frames = ToLabelField(frames)};
    // The fraction may lead to another label.
    if (timecode.IsValid()) {
        // The label is turned into ticks, the fraction is added, and the label is made anew. With
        // a period of 2000, a fraction of 1.25 adds 2500 ticks: one whole frame and 500 ticks of
        // the next. A label that is not valid skips this step and is returned as it was built, so
        // its fraction has no effect.
        const std::uint32_t period = TimecodeStandardFramePeriod(timecode.m_Standard);
        timecode.SetFromTime(timecode.ToTime() + ToTicks(fraction, period));
    }
    return timecode;
}

// Points

std::vector<int> PyFenraBase::points() const {
    return ToInts(m_DataManager->GetPointIds());
}

std::vector<int> PyFenraBase::brim_points() const {
    // Brim and face points are told apart by their motion group; `points` does not look at the
    // groups.
    return ToInts(m_DataManager->GetPointsOfMotionGroup(m_DataManager->GetBrimMotionGroup()));
}

std::vector<int> PyFenraBase::face_points() const {
    return ToInts(m_DataManager->GetPointsOfMotionGroup(m_DataManager->GetFaceMotionGroup()));
}

std::string PyFenraBase::point_name(int pointId) const {
    return m_DataManager->GetPointName(PointId(pointId), /*makeDefault=*/false);
}

std::optional<TVector3> PyFenraBase::point_position(int pointId, int frameIndex) const {
    const auto frame = FindGlobalFrame(*m_DataManager, frameIndex);
    TVector3 position;
    // The frame is tested first because the call dereferences it. `position` is returned only if
    // that call succeeds.
    if (!frame ||
        !m_DataManager->GetPoint3D(GlobalStructureId, *frame, PointId(pointId), position)) {
        return std::nullopt;
    }
    return position;
}

std::optional<std::map<int, TVector3>> PyFenraBase::points_and_3d_for_frame(int frameIndex) const {
    const auto frame = FindGlobalFrame(*m_DataManager, frameIndex);
    if (!frame) return std::nullopt;
    std::map<PointId, TVector3> positions;
    // The head bar is included here, whereas `IsTracked` in PyFenraBase.cpp leaves it out when it
    // looks for face points.
    m_DataManager->GetPointPositionsForFrame(GlobalStructureId, *frame, positions,
                                             /*withHeadBar=*/true);
    std::map<int, TVector3> byId;
    for (const auto& [point, position] : positions) byId[ToInt(point)] = position;
    return byId;
}

std::optional<std::map<int, TVector3>> PyFenraBase::frames_and_3d_for_point(int pointId) const {
    // There is no single frame to check here, so only the structure is tested. A point for which
    // no positions are found gives an empty map, not an empty optional.
    if (!m_DataManager->IsValidStructureId(GlobalStructureId)) return std::nullopt;
    std::map<FrameId, TVector3> positions;
    m_DataManager->GetPointPositionsOverFrames(GlobalStructureId, PointId(pointId), positions);
    std::map<int, TVector3> byIndex;
    for (const auto& [frame, position] : positions) {
        // The data manager keys the positions by frame id, but scripts work with indices. A frame
        // whose id has no index is left out of the result.
        if (const auto index = m_DataManager->FrameIndexFromId(frame)) {
            byIndex[static_cast<int>(*index)] = position;
        }
    }
    return byIndex;
}

PyFenraBase::TPose PyFenraBase::stabilization_transform(int frameIndex) const {
    const auto frame = FindGlobalFrame(*m_DataManager, frameIndex);
    if (!frame) return {};
    const VTransformPose pose = m_DataManager->GetStabilizationPose(GlobalStructureId, *frame);
    // The rotation is converted in the same way as in `camera_pose`, so a script can combine the
    // two without changing the order of the parts.
    return {QuaternionFromMatrix(pose.R), pose.t};
}

std::optional<std::map<int, int>> PyFenraBase::track_data(int cameraIndex, int frameIndex) const {
    const auto image = FindImage(*m_DataManager, cameraIndex, frameIndex);
    if (!image) return std::nullopt;
    std::map<int, int> tracks;
    for (const auto& [point, detection] :
         m_DataManager->GetTrackDataListForImage(image->Frame, image->Sensor)) {
        // Maps the point's id to the local index of its detection, which is a key of the map from
        // `detections` for the same image.
        tracks[ToInt(point)] = ToInt(detection);
    }
    return tracks;
}

std::optional<std::map<int, PyFenraBase::TEllipse>> PyFenraBase::detections(int cameraIndex,
                                                                            int frameIndex) const {
    const auto image = FindImage(*m_DataManager, cameraIndex, frameIndex);
    if (!image) return std::nullopt;
    std::map<int, TEllipse> ellipses;
    for (const auto& [index, blob] :
         m_DataManager->GetDetectionsForImage(image->Frame, image->Sensor)) {
        // Scripts read these by position, so the order x, y, width, height, angle must stay.
        ellipses[ToInt(index)] = {blob.x, blob.y, blob.width, blob.height, blob.angle};
    }
    return ellipses;
}

}  // namespace Fenra
