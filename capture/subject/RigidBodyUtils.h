#pragma once

#include "capture/subject/SubjectParametrised.h"
#include "libs/numerics/rotations/Rotations.h"

/// A rigid body is a subject with one free root, no moving joint below it, and markers that are
/// either gathered in one `ERigidBody` target or carried by single-marker targets on the root.
///
/// Reasons for a false result are logged in "RigidBodyUtils". An edit that fails changes nothing.
namespace CorePandrelTypesUtils::RigidBodyUtils {

using CorePandrelTypes::VSubject;
using CorePandrelTypes::VSubjectParametrised;
using TPoseCovariance = std::array<double, 36>;  ///< Row-major; rotation, then translation.

// Recognising

bool IsRigidBody(const VSubject& i_rSubject);
bool IsRigidBody(const VSubjectParametrised& i_rSubject);

/// Whether it is a rigid body of 19 single-marker targets with view normals, laid out as nine
/// straight pieces of three markers that each share their last marker with the next.
bool IsPolylineRigidBody(const VSubject& i_rSubject);

// Reading and writing an `ERigidBody` target

/// A marker without a covariance gets the variance 5 on each axis, with a warning.
bool ReadRigidBodyInformation(const VSubject::VTarget& i_rTarget, TVector3& o_rTranslation,
                              TVector3& o_rRotation, TPoseCovariance& o_rPoseCovariance,
                              std::vector<TVector3>& o_rLocalPositions,
                              std::vector<TMatrix3>& o_rMarkerCovariances);
bool ReadRigidBodyMarkers(const VSubject::VTarget& i_rTarget, TVector3& o_rTranslation,
                          std::vector<TVector3>& o_rLocalPositions,
                          std::vector<TMatrix3>& o_rMarkerCovariances);

/// Leaves the pose covariance and the marker indices as they are; the caller keeps the indices
/// as many as the positions.
bool WriteRigidBodyInformation(VSubject::VTarget& io_rTarget, const TVector3& i_rTranslation,
                               const TVector3& i_rRotation,
                               const std::vector<TVector3>& i_rLocalPositions,
                               const std::vector<TMatrix3>& i_rMarkerCovariances,
                               const std::vector<TVector3>& i_rViewNormals);
bool WriteRigidBodyInformation(
    VSubjectParametrised::VTarget& io_rTarget, const TVector3& i_rTranslation,
    const TVector3& i_rRotation,
    const std::vector<VSubjectParametrised::TExpressions3>& i_rLocalPositions,
    const std::vector<TMatrix3>& i_rMarkerCovariances, const std::vector<TVector3>& i_rViewNormals);

// Geometry

/// The n markers under the target's pose, and their joint 3n x 3n covariance.
bool GetWorldMarkers(const VSubject::VTarget& i_rTarget, TVector3& o_rTranslation,
                     TVector3& o_rRotation, std::vector<TVector3>& o_rWorldPositions,
                     std::vector<double>& o_rCovariance);

/// The joint covariance of the world positions, to first order.
void PropagateRigidBodyCovariance(const TPoseCovariance& i_rPoseCovariance,
                                  const std::vector<TMatrix3>& i_rMarkerCovariance,
                                  const TVector3& i_rRotation,
                                  const std::vector<TVector3>& i_rLocalPositions,
                                  std::vector<double>& o_rCovariance);

/// One local position for each marker: the weighted mean over its targets. False when a marker
/// has none.
bool CalculateGeometry(const VSubject& i_rSubject, std::vector<TVector3>& o_rPositions);

/// Whether corresponding points match after a rigid motion or a mirroring, to a summed distance
/// below the tolerance times the largest second moment of `io_rA`. Centres both lists.
bool HaveSameShape(std::vector<TVector3>& io_rA, std::vector<TVector3>& io_rB, double i_Tolerance);

bool HaveSameGeometry(const VSubject& i_rA, const VSubject& i_rB, double i_Tolerance);
bool HaveSameGeometry(const VSubject& i_rSubject, const VSubject::VTarget& i_rTarget,
                      double i_Tolerance);

// Converting and creating

/// Gathers a rigid body's targets into one, and raises each marker's standard deviation to at
/// least the given one.
bool ConvertToRigidBodyTarget(double i_MinimumDeviation, VSubject& io_rSubject);
bool ConvertToRigidBodyTarget(double i_MinimumDeviation, VSubjectParametrised& io_rSubject);

/// The reverse, with each marker where the target's pose puts it.
bool ConvertToMarkerTargets(VSubject& io_rSubject);

/// Makes an `ERigidBody` target into a subject of its own, with single-marker targets.
bool ExtractRigidBody(const VSubject& i_rSource, unsigned i_TargetIndex, int i_SubjectValue,
                      VSubject& o_rRigidBody);

/// Needs three positions or more.
bool CreateRigidBody(VSubjectParametrised& o_rSubject, const std::vector<TVector3>& i_rPositions);
bool CreateRigidBody(VSubject& o_rSubject, const std::vector<TVector3>& i_rPositions);

// Attaching and removing

/// The segment to hang a rigid body under, and the statistics of the free joint between them.
struct VRigidBodyAttachment {
    std::string m_SegmentName;
    std::vector<double> m_Mean = std::vector<double>(6);
    std::vector<double> m_Covariance = std::vector<double>(36);
    std::vector<double> m_RangeCenteringState = std::vector<double>(6);
    std::vector<double> m_RangeMatrix = std::vector<double>(36);
};

/// Adds a segment named after the body, its target, and its markers as "body_marker". Of several
/// segments with the name, the last is taken.
bool AttachRigidBodyTarget(const VRigidBodyAttachment& i_rAttachment, const std::string& i_rName,
                           const VSubject::VTarget& i_rTarget,
                           const std::vector<VSubject::VMarker>& i_rMarkers, VSubject& io_rSubject);

/// Attaches the body with the statistics of its root joint, which must include a range.
bool AddRigidBody(const VSubject& i_rRigidBody, const std::string& i_rSegmentName,
                  double i_MinimumDeviation, VSubject& io_rSubject);

/// Takes the first segment of that name, and brings the body's parameters along under their own
/// names, which must be new to the subject.
bool AddRigidBody(const VSubjectParametrised& i_rRigidBody, const std::string& i_rSegmentName,
                  double i_MinimumDeviation, VSubjectParametrised& io_rSubject);

/// Removes an `ERigidBody` target from a subject that passes `CheckSubject`, with its markers and
/// its segment. The segment stays when it is the root or carries another target.
bool RemoveRigidBody(unsigned i_TargetIndex, VSubject& io_rSubject);
bool RemoveRigidBodies(VSubject& io_rSubject);

}  // namespace CorePandrelTypesUtils::RigidBodyUtils
