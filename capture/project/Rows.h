#pragma once

/// The rows of a project's tables. They are plain values, laid out as the project file stores them;
/// EigenViews.h lets code compute with their vectors and matrices in place.

#include <array>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "capture/project/Blob.h"
#include "capture/project/Keys.h"

namespace Fenra {

using TVector2 = std::array<double, 2>;
using TVector3 = std::array<double, 3>;
using TVector4 = std::array<double, 4>;
using TMatrix3 = std::array<TVector3, 3>;    ///< row by row
using TMatrix3x4 = std::array<TVector4, 3>;  ///< row by row
using TMatrix4 = std::array<TVector4, 4>;    ///< row by row

struct VSensorData {
    std::string Name;
    double AspectRatio = 0;
    std::uint32_t Width = 0;  ///< in pixels
    std::uint32_t Height = 0;

    bool operator==(const VSensorData&) const = default;
};

/// Where a camera's capture is.
struct VImageFileSpec {
    std::string FileSpec;
    bool MultiFile = false;
    std::int32_t StartFrame = 0;
    /// Tells the file from others of its name; 0 when it is not known.
    std::uint32_t CaptureId = 0;
    /// The working folder from which a relative `FileSpec` was imported, since that may change.
    std::string Folder;

    /// `FileSpec`, seen from any working folder. The project file holds this.
    std::string GetPath() const;

    bool operator==(const VImageFileSpec&) const = default;
};

struct VCameraIntrinsics {
    double FocalLength = 0;
    TVector2 PrincipalPoint{};
    TVector2 RadialCentre{};
    TVector2 RadialParams{};  ///< the distortion coefficients k0 and k1

    bool operator==(const VCameraIntrinsics&) const = default;
};

/// A rotation and a translation; the identity when built without values.
struct VPose {
    TMatrix3 R{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};
    TVector3 t{};

    /// The homogeneous matrix [R t; 0 1].
    TMatrix4 GetRt() const;
    bool SetRt(const TMatrix4& matrix);

    /// The homogeneous matrix [R -Rt; 0 1], which reads `t` as the position of the frame's origin.
    TMatrix4 GetRtWithCentre() const;

    /// Divides the last column by its last entry; false, with the pose unchanged, when that is 0.
    bool SetRtWithCentre(const TMatrix4& matrix);

    /// Multiplies [R t] from the right by [rotation translation].
    void Compose(const TMatrix3& rotation, const TVector3& translation);

    /// Exact, except that a NaN equals anything.
    bool operator==(const VPose& other) const;
};

using VCameraPose = VPose;
using VTransformPose = VPose;

struct VPointIdProperties {
    TVector3 Color{};  ///< red, green and blue in [0, 1]

    /// 1 where the point is not to be tracked on the i-th sensor, by ascending id.
    std::array<std::uint32_t, 4> BannedSensors{};
    double Score = 0.5;

    bool operator==(const VPointIdProperties&) const = default;
};

struct VMotionGroupData {
    enum EType : std::int32_t { ERigid, ENonRigid };

    std::string Name;
    std::int32_t Type = ERigid;

    bool operator==(const VMotionGroupData&) const = default;
};

struct VTransform {
    std::string Name;
    std::int32_t Animated = 0;  ///< non-zero when the transform changes from frame to frame
    std::int32_t Parent = -1;

    bool operator==(const VTransform&) const = default;
};

struct VStickData {
    PointId PointA;
    PointId PointB;
    TVector4 Color{};

    bool operator==(const VStickData&) const = default;
};

/// The two rectangles of a target-tracking key.
struct VTargetTrackKeyData {
    std::array<std::int32_t, 4> Search{};
    std::array<std::int32_t, 4> Patch{};

    bool operator==(const VTargetTrackKeyData&) const = default;
};

/// Measures of a point's quality in one frame.
struct VTimelyMetrics {
    float m_AspectRatioConsistency = 0;
    float m_DistanceFromRest = 0;
    float m_Ellipseness = 0;
    float m_ReconstructionQuality = 0;

    bool operator==(const VTimelyMetrics&) const = default;
};

struct VPoint3DData {
    TVector3 Point{};       ///< in the structure's coordinates
    std::int32_t Type = 0;  ///< how it was obtained: 2 predicted, 3 a point of the head bar
    VTimelyMetrics TimelyMetrics;
    TVector2 Transient{-1, -1};  ///< for the tracker's use; the project file does not keep them

    bool operator==(const VPoint3DData&) const = default;
};

using TGrid = std::map<std::int32_t, std::map<std::int32_t, Point2DIndex>>;

/// For head-bar positions: within 1e-12.
bool IsNearlyEqual(const TVector3& a, const TVector3& b);

/// The rotation within 1e-8 and the translation within 1e-6.
bool IsNearlyEqual(const VPose& a, const VPose& b);

/// The position within 1e-6, and the same type.
bool IsNearlyEqual(const VPoint3DData& a, const VPoint3DData& b);

using ::IsNearlyEqual;

void tdb_add_columns(const VSensorData& sensor, tdb_columns& columns);
void tdb_add_columns(const VImageFileSpec& file, tdb_columns& columns);
void tdb_add_columns(const VCameraIntrinsics& intrinsics, tdb_columns& columns);
void tdb_add_columns(const VPose& pose, tdb_columns& columns);
void tdb_add_columns(const VPointIdProperties& properties, tdb_columns& columns);
void tdb_add_columns(const VMotionGroupData& group, tdb_columns& columns);
void tdb_add_columns(const VTransform& transform, tdb_columns& columns);
void tdb_add_columns(const VPoint3DData& point, tdb_columns& columns);
void tdb_add_columns(const std::vector<FrameId>& frames, tdb_columns& columns);

}  // namespace Fenra

void tdb_add_columns(const Fenra::TVector3& position, tdb_columns& columns);
