#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>

#include "capture/data/DataManagerBase.h"

class tmv_progress_base;
class VVeskGopCacheQuarnel;
struct VVeskCaptureFileHeader;
struct VVeskFrameHeader;
struct VVeskProperty;

namespace CorePandrelTypesUtils {
class VRadialDistortion;
}

namespace Fenra {

class VDataManager;

/// The properties of a capture file: value texts by name.
using TPropertyTexts = std::map<std::string, std::string>;

/// A project's cameras, and static operations on its capture files.
///
/// A pose is the rotation R from the structure's axes to the camera's, and the camera's centre t in
/// the structure, so the camera projects by P = K [R | -Rt]. The getters that return a plain value
/// give zeros for a camera that lacks the rows.
class DataManagerUtils : public virtual VDataManagerBase {
public:
    explicit DataManagerUtils(std::shared_ptr<VDatabase> database)
        : VDataManagerBase(std::move(database)) {}

    // Lenses

    /// The calibration matrix K.
    bool GetCameraModel(SensorId sensor, TMatrix3& K) const;
    TMatrix3 GetCameraModel(SensorId sensor) const;

    VCameraIntrinsics GetCameraIntrinsics(SensorId sensor) const;
    std::optional<VCameraIntrinsics> GetCameraIntrinsicsIfAny(SensorId sensor) const;
    TVector2 GetRadialParams(SensorId sensor) const;
    bool SetCameraIntrinsics(SensorId sensor, double focalLength, const TVector2& principalPoint,
                             const TVector2& radialCentre, const TVector2& radialParams);

    bool GetSensorCalibration(SensorId sensor,
                              CorePandrelTypesUtils::VRadialDistortion& distortion) const;

    // Poses

    /// The pose stored for the frame, or else the one under `StaticPoseFrameId`.
    bool FindCameraPose(SensorId sensor, StructureId structure, FrameId frame, TMatrix3& R,
                        TVector3& t) const;
    bool HasCameraPose(SensorId sensor, StructureId structure, FrameId frame) const;
    bool HasStaticCameraPose(SensorId sensor, StructureId structure) const;
    bool SetCameraPose(SensorId sensor, StructureId structure, FrameId frame, const TMatrix3& R,
                       const TVector3& t);

    /// Stores the pose within `P`, of any scale, and leaves the intrinsics alone. False, with
    /// nothing stored, when `P` is no finite camera.
    bool SetCameraPoseFromMatrix(SensorId sensor, StructureId structure, FrameId frame,
                                 const TMatrix3x4& P);

    // Projections

    bool GetCameraAt(SensorId sensor, FrameId frame, StructureId structure, TMatrix3x4& P) const;
    TMatrix3x4 GetCameraAt(SensorId sensor, FrameId frame, StructureId structure) const;

    /// F with xB^T F xA = 0 for matching points; zero when the cameras share their centre.
    bool GetFundamentalMatrix(SensorId a, SensorId b, FrameId frame, StructureId structure,
                              TMatrix3& F) const;

    // Capture files

    /// False for a directory, and for whatever cannot be examined.
    static bool IsExistingFile(const std::string& path);

    /// The header of an unfinished capture is repaired, in memory only.
    static bool LoadCaptureFileHeader(const std::string& path, VVeskCaptureFileHeader& header);

    /// The top-left pixel of the frame number that the recorder burns into a channel's pictures.
    /// False when it burns none in, or when a coordinate is missing, which then reads -1.
    static bool ReadBurnInPosition(const std::string& path, int channel, int& x, int& y);
    static bool ReadBurnInPosition(const TPropertyTexts& properties, int channel, int& x, int& y);

    /// Reads the numbers burnt into `frameCount` frames from `firstFrame` on, and lists the missing
    /// frames as they would be numbered had none been dropped. A gap beside an unreadable number
    /// goes unnoticed. False when a frame cannot be decoded. Writes its findings to the console.
    static bool CheckFrameDrops(VVeskGopCacheQuarnel& cache, int burnInX, int burnInY,
                                int frameCount, int firstFrame, std::set<int>& dropped,
                                tmv_progress_base& progress);

    /// Points each camera to its capture file as `FindCapture` finds it, and warns where it does
    /// not. One undo step.
    static void ResolveImageFilePaths(const std::shared_ptr<VDatabase>& database,
                                      const std::string& projectFilePath);

    /// Refills a missing or incomplete timecode record from the first sensor's capture file. This
    /// cannot be undone.
    static bool RepairTimecode(const std::shared_ptr<VDataManager>& manager);

    /// False, with `record` untouched, when the properties state no frame rate.
    static bool ReadTimecodeData(const TPropertyTexts& properties,
                                 const VVeskFrameHeader& firstFrame, VTimecodeData& record);

    /// `fallback` stands in for anything but a whole decimal int without spaces.
    static int GetIntProperty(const TPropertyTexts& properties, const std::string& name,
                              int fallback);
    static int GetIntValue(const VVeskProperty& property, int fallback);
    static bool GetTextProperty(const TPropertyTexts& properties, const std::string& name,
                                std::string& value);

private:
    const VCameraPose* FindStoredPose(SensorId sensor, StructureId structure, FrameId frame) const;
};

}  // namespace Fenra
