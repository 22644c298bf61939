/*
 * Brings camera calibrations from an XCP file into a project. ReadCameras checks the file against
 * the project's sensors and returns either a complete map or nothing, so both commands open their
 * edit only once the data is known to fit. ImportXCP then adds structures, lenses and poses to a
 * project without calibration. ImportXCPOverwriteIntrinsics replaces the lenses alone and leaves
 * the poses as they are.
 */
#include "capture/commands/ImportXCPCommand.h"

#include <bit>
#include <utility>

#include "capture/data/DataManager.h"
#include "capture/formats/xcp/XcpCalibration.h"
#include "libs/diagnostics/Log.h"
#include "libs/numerics/rotations/Rotations.h"

namespace Fenra {
namespace {

using TCameras = std::map<SensorId, XcpCameraCalibration>;

/// A lens is given in pixels, and so holds for one size of picture.
void WarnOfOtherSize(const VDataManager& project, SensorId sensor, const XcpSensorInfo& calibrated,
                     const char* title) {
    const auto [width, height] = project.GetImageSize(sensor);
    const bool isSizeGiven = calibrated.sensorWidth > 0 && calibrated.sensorHeight > 0;
    // A size of 0 counts as not given and is not compared. cmp_equal compares by value even if one
    // side is signed and the other is not.
    if (!isSizeGiven || (std::cmp_equal(calibrated.sensorWidth, width) &&
                         std::cmp_equal(calibrated.sensorHeight, height))) {
        return;
    }
    VANTRACE_WARN("Fenra",
                  "%s | Camera [%s] was calibrated for pictures of %d x %d, but those of [%s] have "
                  "%d x %d. Its lens will be wrong.",
                  title, calibrated.urn, calibrated.sensorWidth, calibrated.sensorHeight,
                  project.GetSensorName(sensor), width, height);
}

/// A camera for each sensor, or nothing.
std::optional<TCameras> ReadCameras(const VDataManager& project, const std::string& fileName,
                                    const char* title) {
    const std::vector<SensorId> sensors = project.GetSensorIds();
    if (sensors.empty()) {
        VANTRACE_ERROR("Fenra", "%s | Please import .vesk files first.", title);
        return std::nullopt;
    }
    if (!DataManagerUtils::IsExistingFile(fileName)) {
        VANTRACE_ERROR("Fenra", "%s | There is no file [%s].", title, fileName);
        return std::nullopt;
    }

    std::vector<XcpSensorInfo> infos;
    std::vector<XcpCameraCalibration> calibrations;
    std::vector<XcpThresholdGrid> grids;
    if (!read_xcp_file(fileName, infos, calibrations, grids)) {
        VANTRACE_ERROR("Fenra", "%s | Couldn't read XCP file.", title);
        return std::nullopt;
    }
    // Cameras are matched by position below, so the counts must agree exactly.
    if (calibrations.size() != sensors.size()) {
        VANTRACE_ERROR("Fenra", "%s | XCP file contains %d sensors, but there are %d vesk files.",
                       title, calibrations.size(), sensors.size());
        return std::nullopt;
    }

    TCameras cameras;
    for (std::size_t i = 0; i < sensors.size(); ++i) {
        // A focal length of 0 marks a camera that got none from the file. One such camera refuses
        // the whole file, so the project never gets part of a set.
        if (calibrations[i].focalLength == 0) {
            VANTRACE_ERROR("Fenra", "%s | Camera [%s] has no key frame with a focal length.", title,
                           calibrations[i].urn);
            return std::nullopt;
        }
        // The camera at place i goes to the sensor at place i. Nothing compares their names, so
        // the file must list its cameras in the order of the project's sensors.
        cameras[sensors[i]] = calibrations[i];
    }
    // A loop of its own, so that warnings about size appear only once every camera has been
    // accepted.
    for (std::size_t i = 0; i < sensors.size(); ++i) {
        WarnOfOtherSize(project, sensors[i], infos[i], title);
    }
    return cameras;
}

VCameraIntrinsics LensOf(const XcpCameraCalibration& camera) {
    return {.FocalLength = camera.focalLength,
            .PrincipalPoint = camera.principalPoint,
            .RadialCentre = camera.principalPoint,
            .RadialParams = camera.radial};
}

VCameraPose PoseOf(const XcpCameraCalibration& camera) {
    std::array<double, 9> rotation;
    CorePandrelTypesUtils::RotationMatrixFromRotationVector(camera.rotation, rotation);
    // Nine doubles are taken over as they lie in memory, so both types must have the same size and
    // the same order of elements.
    return {.R = std::bit_cast<TMatrix3>(rotation), .t = camera.position};
}

void AddStructures(const std::shared_ptr<VDataManager>& project) {
    const VScopedCompoundEdit edit(project, "Add structures");
    VDatabase& database = *project->GetDatabase();
    // The global structure may exist already and is then kept.
    if (!project->IsValidStructureId(GlobalStructureId)) {
        database.GetStructures().add(GlobalStructureId, "Global");
    }
    for (const SensorId sensor : project->GetSensorIds()) {
        database.GetCaddyStructures().add(sensor, GlobalStructureId);
    }
}

void AddCameras(const std::shared_ptr<VDataManager>& project, const TCameras& cameras) {
    const VScopedCompoundEdit edit(project, "Add cameras");
    VDatabase& database = *project->GetDatabase();
    std::vector<FrameId> frames = project->GetFrameIds();
    // The static pose is stored as a frame of its own, next to the real ones.
    frames.insert(frames.begin(), StaticPoseFrameId);
    for (const auto& [sensor, camera] : cameras) {
        database.GetCameraIntrinsics().add(sensor, LensOf(camera));
        const VCameraPose pose = PoseOf(camera);
        // The cameras do not move, so each frame gets the same pose. With 4 cameras and 10 frames
        // that makes 4 lenses and 4 * 11 = 44 poses.
        for (const FrameId frame : frames) {
            database.GetCameraExtrinsics().add({{frame, sensor}, GlobalStructureId}, pose);
        }
    }
}

}  // namespace

bool ImportXCP(const std::shared_ptr<VDataManager>& project, const std::string& fileName) {
    constexpr const char* kTitle = "Import XCP";
    // The first sensor stands for all of them: a lens on another sensor alone is not noticed here.
    if (project->GetCameraIntrinsicsIfAny(project->SensorIdFromIndex(0))) {
        VANTRACE_ERROR("Fenra", "%s | Camera intrinsics have already been defined.", kTitle);
        return false;
    }
    const auto cameras = ReadCameras(*project, fileName, kTitle);
    if (!cameras) return false;

    // Encloses the edits that AddStructures and AddCameras open, so that the whole import is one
    // undo step.
    const VScopedCompoundEdit edit(project, kTitle);
    // Comes before AddCameras, which adds poses that refer to this frame.
    project->GetDatabase()->GetFrames().add(StaticPoseFrameId);
    AddStructures(project);
    AddCameras(project, *cameras);
    VANTRACE_INFO("Fenra", "%s | Import [%s] succeeded.", kTitle, fileName);
    return true;
}

bool ImportXCPOverwriteIntrinsics(const std::shared_ptr<VDataManager>& project,
                                  const std::string& fileName) {
    constexpr const char* kTitle = "Overwrite Intrinsics";
    const auto cameras = ReadCameras(*project, fileName, kTitle);
    if (!cameras) return false;

    const VScopedCompoundEdit edit(project, kTitle);
    const VScopedCompoundEdit step(project, "Add cameras");
    for (const auto& [sensor, camera] : *cameras) {
        // Unlike in AddCameras, a sensor may have a lens here already, so an existing entry is
        // changed and a missing one added.
        project->GetDatabase()->GetCameraIntrinsics().add_or_edit(sensor, LensOf(camera));
    }
    VANTRACE_INFO("Fenra", "%s | Import [%s] succeeded.", kTitle, fileName);
    return true;
}

}  // namespace Fenra
