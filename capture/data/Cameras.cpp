/*
 * Stores and looks up each sensor's lens and its pose per frame, and combines them into camera
 * matrices. A pose is kept as a rotation R and the camera's centre t in world coordinates, not as
 * the translation of a matrix [R | T]; SetCameraPoseFromMatrix and GetCameraAt convert between the
 * two. Reads of a pose go through FindStoredPose, which falls back to the static pose. The getters
 * that return a bool leave their output alone when they return false.
 */
#include <Eigen/LU>

#include "capture/data/DataManagerUtils.h"
#include "capture/data/RowAccess.h"
#include "capture/project/EigenViews.h"
#include "capture/subject/geometry/RadialDistortion.h"
#include "libs/multiview/camera_matrix.h"

namespace Fenra {

bool DataManagerUtils::GetCameraModel(SensorId sensor, TMatrix3& K) const {
    const VSensorData* data = FindValue(m_Database->GetSensors(), sensor);
    const VCameraIntrinsics* lens = FindValue(m_Database->GetCameraIntrinsics(), sensor);
    if (!data || !lens) return false;
    // The focal length is stored in horizontal pixels and the vertical one follows from the
    // sensor's aspect ratio: 2000 with a ratio of 2 gives 1000. There is no skew.
    K = {{{lens->FocalLength, 0, lens->PrincipalPoint[0]},
          {0, lens->FocalLength / data->AspectRatio, lens->PrincipalPoint[1]},
          {0, 0, 1}}};
    return true;
}

// Gives an all-zero matrix if the sensor or its lens is missing, which callers must expect before
// they invert it.
TMatrix3 DataManagerUtils::GetCameraModel(SensorId sensor) const {
    TMatrix3 K{};
    GetCameraModel(sensor, K);
    return K;
}

// A sensor without a lens yields a default value that looks like any other;
// GetCameraIntrinsicsIfAny tells the two apart.
VCameraIntrinsics DataManagerUtils::GetCameraIntrinsics(SensorId sensor) const {
    return ValueOrDefault(m_Database->GetCameraIntrinsics(), sensor);
}

std::optional<VCameraIntrinsics> DataManagerUtils::GetCameraIntrinsicsIfAny(SensorId sensor) const {
    const VCameraIntrinsics* lens = FindValue(m_Database->GetCameraIntrinsics(), sensor);
    return lens ? std::optional(*lens) : std::nullopt;
}

TVector2 DataManagerUtils::GetRadialParams(SensorId sensor) const {
    return GetCameraIntrinsics(sensor).RadialParams;
}

// Takes no aspect ratio, because that belongs to the sensor's row and not to the lens.
bool DataManagerUtils::SetCameraIntrinsics(SensorId sensor, double focalLength,
                                           const TVector2& principalPoint,
                                           const TVector2& radialCentre,
                                           const TVector2& radialParams) {
    return m_Database->GetCameraIntrinsics().add_or_edit(
        sensor, {focalLength, principalPoint, radialCentre, radialParams});
}

// Needs the sensor's row as well as the lens, since the distortion includes the aspect ratio.
bool DataManagerUtils::GetSensorCalibration(
    SensorId sensor, CorePandrelTypesUtils::VRadialDistortion& distortion) const {
    const VSensorData* data = FindValue(m_Database->GetSensors(), sensor);
    const VCameraIntrinsics* lens = FindValue(m_Database->GetCameraIntrinsics(), sensor);
    if (!data || !lens) return false;
    distortion = {lens->RadialCentre[0], lens->RadialCentre[1], lens->RadialParams[0],
                  lens->RadialParams[1], data->AspectRatio};
    return true;
}

// A pose of the frame itself wins over the static one. If a camera has a static pose and one for
// frame 5, frame 5 gets its own and frame 6 the static one. The result points to the stored value
// or is null; the callers here copy from it or test it at once.
const VCameraPose* DataManagerUtils::FindStoredPose(SensorId sensor, StructureId structure,
                                                    FrameId frame) const {
    const TCameraExtrinsicsTable& poses = m_Database->GetCameraExtrinsics();
    const VCameraPose* own = FindValue(poses, {{frame, sensor}, structure});
    return own ? own : FindValue(poses, {{StaticPoseFrameId, sensor}, structure});
}

bool DataManagerUtils::FindCameraPose(SensorId sensor, StructureId structure, FrameId frame,
                                      TMatrix3& R, TVector3& t) const {
    const VCameraPose* pose = FindStoredPose(sensor, structure, frame);
    if (!pose) return false;
    R = pose->R;
    t = pose->t;
    return true;
}

// Also true where only the static pose exists, so it does not show that the frame has a pose of
// its own.
bool DataManagerUtils::HasCameraPose(SensorId sensor, StructureId structure, FrameId frame) const {
    return FindStoredPose(sensor, structure, frame) != nullptr;
}

// With the static id both lookups use the same key, so poses of single frames cannot answer.
bool DataManagerUtils::HasStaticCameraPose(SensorId sensor, StructureId structure) const {
    return HasCameraPose(sensor, structure, StaticPoseFrameId);
}

// With StaticPoseFrameId as the frame this sets the fallback; frames that have their own pose keep
// it.
bool DataManagerUtils::SetCameraPose(SensorId sensor, StructureId structure, FrameId frame,
                                     const TMatrix3& R, const TVector3& t) {
    return m_Database->GetCameraExtrinsics().add_or_edit({{frame, sensor}, structure}, {R, t});
}

// Keeps only the pose: the K that comes out of the split is dropped, and the stored lens stays as
// it is.
bool DataManagerUtils::SetCameraPoseFromMatrix(SensorId sensor, StructureId structure,
                                               FrameId frame, const TMatrix3x4& P) {
    // P and -P are one camera, but only one of them splits into a rotation and a positive K.
    const double determinant = AsEigen(P).leftCols<3>().determinant();
    // A zero determinant means that the camera has no finite centre. NaN passes that comparison,
    // so the second test has to catch it.
    if (determinant == 0 || !AsEigen(P).allFinite()) return false;
    // The cube root keeps the sign, so the left 3x3 block ends with determinant 1: for -8 the
    // matrix is divided by -2, which also turns -P into P.
    const tmv_camera camera = AsEigen(P) / std::cbrt(determinant);

    tnl_matrix_3x3 K;
    tmv_camera Rt;
    if (!camera_matrix_decompose_KRt(camera, K, Rt, /*normalise=*/true)) return false;
    const auto [R, translation] = camera_matrix_split_packed(Rt);
    // The centre C solves R * C + T = 0. Without rotation, a translation of (0, 0, 5) puts it at
    // (0, 0, -5).
    const tnl_vector_3 centre = -R.transpose() * translation;
    return SetCameraPose(sensor, structure, frame, ToArray(R), ToArray(centre));
}

bool DataManagerUtils::GetCameraAt(SensorId sensor, FrameId frame, StructureId structure,
                                   TMatrix3x4& P) const {
    TMatrix3 K;
    const VCameraPose* pose = FindStoredPose(sensor, structure, frame);
    if (!pose || !GetCameraModel(sensor, K)) return false;
    const auto R = AsEigen(pose->R);
    // Turns the stored centre back into a translation, -R * t. Radial distortion is not part of P
    // and must be applied separately.
    AsEigen(P) = AsEigen(K) * camera_matrix_compose(R, -R * AsEigen(pose->t));
    return true;
}

TMatrix3x4 DataManagerUtils::GetCameraAt(SensorId sensor, FrameId frame,
                                         StructureId structure) const {
    TMatrix3x4 P{};
    GetCameraAt(sensor, frame, structure, P);
    return P;
}

bool DataManagerUtils::GetFundamentalMatrix(SensorId a, SensorId b, FrameId frame,
                                            StructureId structure, TMatrix3& F) const {
    TMatrix3x4 first;
    TMatrix3x4 second;
    // GetCameraAt does not check its numbers, so a NaN or infinity in a stored lens or pose is
    // stopped here before it reaches F.
    if (!GetCameraAt(a, frame, structure, first) || !GetCameraAt(b, frame, structure, second) ||
        !AsEigen(first).allFinite() || !AsEigen(second).allFinite()) {
        return false;
    }
    AsEigen(F) = fundamental_matrix_from_cameras(AsEigen(first), AsEigen(second));
    return true;
}

}  // namespace Fenra
