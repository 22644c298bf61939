/*
 * Switches a rigid body between one target for each marker and one target for the whole body, and
 * builds such bodies from positions or from a target of a larger subject. ConvertToRigidBodyTarget
 * gathers the marker targets under a zero pose and then raises small variances. SplitTarget goes
 * the other way by applying the pose to positions, covariances and normals, and serves both
 * ConvertToMarkerTargets and ExtractRigidBody. CreateRigidBody fills a parametrised subject, from
 * which the numeric form is converted.
 */
#include <numeric>

#include "capture/subject/RigidBodyDetail.h"
#include "capture/subject/SubjectParametrisedConverter.h"
#include "capture/subject/geometry/EigenViews.h"

namespace CorePandrelTypesUtils::RigidBodyUtils {
namespace {

constexpr const char* kNotARigidBody = "Invalid input, subject %1% is not a rigid body!";

std::vector<double> PoseDiagonal(double rotation, double translation) {
    std::vector<double> matrix(kPoseSize * kPoseSize);
    for (std::size_t i = 0; i < kPoseSize; ++i) {
        // Steps of kPoseSize + 1 walk the diagonal: 0, 7, 14 and so on for a pose of six values.
        // The rotation comes first, and entries off the diagonal stay zero.
        matrix[i * (kPoseSize + 1)] = i < kTranslationAt ? rotation : translation;
    }
    return matrix;
}

/// Replaces a rigid body's single-marker targets by one target with a zero pose.
template <class TSubject>
bool GatherTargets(TSubject& subject) {
    typename TSubject::VTarget body;
    body.m_Type = ERigidBody;
    body.m_ParentSegments = {0};

    // One target with a normal is enough to fill the list for all, so `normals` is either empty or
    // as long as `positions`.
    const bool hasNormals = std::ranges::any_of(
        subject.m_Targets, [](const auto& target) { return !target.m_ViewNormals.empty(); });
    // Holds numbers for a VSubject and expression texts for a VSubjectParametrised.
    std::vector<decltype(Slice<3>(StateOf(body), 0))> positions;
    std::vector<TMatrix3> covariances;
    std::vector<TVector3> normals;
    for (auto& rTgt : subject.m_Targets) {
        const std::vector<double>& covariance = rTgt.m_Covariance;
        if (StateOf(rTgt).size() != 3 || (!covariance.empty() && covariance.size() != 9)) {
            return false;
        }
        if (rTgt.m_MarkerIndices[0] >= subject.m_Markers.size()) return false;

        body.m_MarkerIndices.push_back(rTgt.m_MarkerIndices[0]);
        positions.push_back(Slice<3>(StateOf(rTgt), 0));
        covariances.push_back(covariance.empty() ? TMatrix3{} : Slice<9>(covariance, 0));
        if (hasNormals) {
            VANTRACE_CHECK(rTgt.m_ViewNormals.size() == 1);
            normals.push_back(rTgt.m_ViewNormals.empty() ? TVector3{} : rTgt.m_ViewNormals[0]);
        }
    }
    // Under a zero pose the positions can be taken over as they are. The subject's targets are
    // replaced only once the write has succeeded.
    if (!WriteRigidBodyInformation(body, {}, {}, positions, covariances, normals)) return false;
    subject.m_Targets = {body};
    return true;
}

// Lifts the variances on the diagonal of each marker's 3 by 3 block to at least `floor` and leaves
// the covariances between axes alone. A target whose covariance has another size than its markers
// call for is not changed.
void RaiseMarkerVariances(auto& target, double floor) {
    const std::size_t markers = target.m_MarkerIndices.size();
    if (target.m_Covariance.size() != CovarianceSize(markers)) return;
    for (std::size_t marker = 0; marker < markers; ++marker) {
        for (const std::size_t diagonal : {0, 4, 8}) {
            double& variance = target.m_Covariance[CovarianceAt(marker) + diagonal];
            variance = std::max(variance, floor);
        }
    }
}

bool ConvertToOneTarget(double minimumDeviation, auto& subject) {
    if (!IsRigidBody(subject)) return Refuse(kNotARigidBody, subject.m_Name);
    if (subject.m_Targets[0].m_Type != ERigidBody && !GatherTargets(subject)) {
        return Refuse("Cannot write marker position and covariances to the rigid body target!");
    }
    // The floor is a variance, hence the square: a deviation of 0.5 lifts 0.1 to 0.25 and leaves
    // 0.4. It also applies to a body that came with a rigid body target and skipped the gathering.
    RaiseMarkerVariances(subject.m_Targets[0], minimumDeviation * minimumDeviation);
    return true;
}

/// One target for each marker of `body`, whose pose they take in. Its subject has `markerCount`.
bool SplitTarget(const VSubject::VTarget& body, std::size_t markerCount,
                 std::vector<VSubject::VTarget>& targets) {
    for (const std::uint32_t marker : body.m_MarkerIndices) {
        if (marker >= markerCount) return Refuse("Out of range marker index %1%", marker);
    }

    TVector3 translation, rotation;
    TPoseCovariance poseCovariance;
    std::vector<TVector3> positions;
    std::vector<TMatrix3> covariances;
    // The pose covariance is read along but does not enter the new targets, which get each
    // marker's own covariance, turned.
    if (!ReadRigidBodyInformation(body, translation, rotation, poseCovariance, positions,
                                  covariances)) {
        return false;
    }
    const std::vector<TVector3>& normals = body.m_ViewNormals;
    if (!normals.empty() && normals.size() != positions.size()) {
        return Refuse("Invalid target view normals");
    }

    TMatrix3 matrix;
    RotationMatrixFromRotationVector(rotation, matrix);
    const Eigen::Matrix3d turn = AsMatrix3(matrix.data());
    for (std::size_t i = 0; i < positions.size(); ++i) {
        // State and covariance get their full size here, because the views below write into
        // existing storage.
        VSubject::VTarget& target =
            targets.emplace_back(VSubject::VTarget{.m_Type = ELocalPointToWorldPoint,
                                                   .m_Weight = body.m_Weight,
                                                   .m_MarkerIndices = {body.m_MarkerIndices[i]},
                                                   .m_ParentSegments = body.m_ParentSegments,
                                                   .m_State = std::vector<double>(3),
                                                   .m_Covariance = std::vector<double>(9)});
        // Turned first, then moved: with a half turn about z and a translation of (5, 0, 1),
        // position (2, 0, 0) becomes (3, 0, 1).
        AsVector3(target.m_State.data()) =
            AsVector3(translation.data()) + turn * AsVector3(positions[i].data());
        AsMatrix3(target.m_Covariance.data()) =
            turn * AsMatrix3(covariances[i].data()) * turn.transpose();
        if (normals.empty()) continue;
        // A normal is a direction, so the translation does not apply to it.
        AsVector3(target.m_ViewNormals.emplace_back().data()) = turn * AsVector3(normals[i].data());
    }
    return true;
}

// A free joint at the zero pose, with variances so large that they hardly favour any pose.
VSubject::VSegment UnconstrainedRoot() {
    constexpr double kAnywhere = 1e12;
    return {.m_Name = "Root",
            .m_Joint = {.m_Name = "RootJoint",
                        .m_JointType = EFree,
                        .m_Covariance = PoseDiagonal(kAnywhere, kAnywhere),
                        .m_Mean = std::vector<double>(kPoseSize),
                        .m_RangeCenteringState = std::vector<double>(kPoseSize),
                        .m_RangeMatrix = PoseDiagonal(kAnywhere, kAnywhere)}};
}

// Turns whatever joint the segment had into a free one at the zero pose. The joint is moved out
// first because the assignment at the end replaces the whole segment; what is not set here, such
// as a range of fitting size, survives in it.
void MakeFreeRoot(VSubjectParametrised::VSegment& segment) {
    VSubjectParametrised::VJoint joint = std::move(segment.m_Joint);
    joint.m_JointType = EFree;
    joint.m_Mean.assign(kPoseSize, 0);
    joint.m_Covariance = PoseDiagonal(10, 100000);
    // The range of a former joint with fewer freedoms does not fit a free one.
    if (joint.m_RangeCenteringState.size() != kPoseSize) {
        joint.m_RangeCenteringState.clear();
        joint.m_RangeMatrix.clear();
    }
    segment = {.m_Name = "Root",
               .m_Joint = std::move(joint),
               .m_PreRotation = {},
               .m_PreTranslation = {},
               .m_Bounds = {}};
}

// Entry i of the target refers to marker i of the subject, so the caller has to provide as many
// markers as positions. Each marker gets a unit covariance and a zero view normal.
void MakeRigidTarget(VSubjectParametrised::VTarget& target,
                     const std::vector<TVector3>& positions) {
    constexpr TMatrix3 kIdentity = {1, 0, 0, 0, 1, 0, 0, 0, 1};
    const std::size_t markers = positions.size();
    target = {.m_Covariance = std::vector<double>(CovarianceSize(markers)),
              .m_MarkerIndices = std::vector<std::uint32_t>(markers),
              .m_ParentSegments = {0},
              .m_StateExpressions = std::vector<std::string>(StateSize(markers)),
              .m_ViewNormals = std::vector<TVector3>(markers),
              .m_Type = ERigidBody};
    std::iota(target.m_MarkerIndices.begin(), target.m_MarkerIndices.end(), 0u);
    for (std::size_t i = 0; i < markers; ++i) {
        std::ranges::copy(ToExpressionTexts(positions[i]),
                          &target.m_StateExpressions[PositionAt(i)]);
        std::ranges::copy(kIdentity, &target.m_Covariance[CovarianceAt(i)]);
    }
}

}  // namespace

bool ConvertToRigidBodyTarget(double i_MinimumDeviation, VSubject& io_rSubject) {
    return ConvertToOneTarget(i_MinimumDeviation, io_rSubject);
}

bool ConvertToRigidBodyTarget(double i_MinimumDeviation, VSubjectParametrised& io_rSubject) {
    return ConvertToOneTarget(i_MinimumDeviation, io_rSubject);
}

bool ConvertToMarkerTargets(VSubject& io_rSubject) {
    if (!IsRigidBody(io_rSubject)) return Refuse(kNotARigidBody, io_rSubject.m_Name);
    // More than one target means that the body is taken to be in marker form already, which counts
    // as success.
    if (io_rSubject.m_Targets.size() > 1) {
        VANTRACE_WARN("RigidBodyUtils", "No conversion needed for subject %1%!",
                      io_rSubject.m_Name);
        return true;
    }
    std::vector<VSubject::VTarget> targets;
    if (!SplitTarget(io_rSubject.m_Targets[0], io_rSubject.m_Markers.size(), targets)) return false;
    io_rSubject.m_Targets = std::move(targets);
    return true;
}

// Copies one rigid body target out as a subject of its own. The target's pose is worked into the
// marker positions, which stay relative to the segment it hung on. o_rRigidBody is written last,
// so a failure leaves it as it was.
bool ExtractRigidBody(const VSubject& i_rSource, unsigned i_TargetIndex, int i_SubjectValue,
                      VSubject& o_rRigidBody) {
    if (i_TargetIndex >= i_rSource.m_Targets.size()) {
        return Refuse("Out-of-range target index %1%", i_TargetIndex);
    }
    const VSubject::VTarget& source = i_rSource.m_Targets[i_TargetIndex];
    VSubject body{.m_Name = i_rSource.m_Name + "_" + std::to_string(i_TargetIndex),
                  .m_SubjectValue = i_SubjectValue,
                  .m_Segments = {UnconstrainedRoot()}};
    if (source.m_Type != ERigidBody) return false;
    if (!SplitTarget(source, i_rSource.m_Markers.size(), body.m_Targets)) return false;

    for (std::uint32_t i = 0; i < body.m_Targets.size(); ++i) {
        // SplitTarget keeps the order of the marker indices and has checked their range. Source
        // markers 7 and 4 become markers 0 and 1, with ids to match.
        body.m_Markers.emplace_back(i_rSource.m_Markers[source.m_MarkerIndices[i]]).m_Id = i;
        VSubject::VTarget& target = body.m_Targets[i];
        target.m_MarkerIndices = {i};
        target.m_ParentSegments = {0};
    }
    o_rRigidBody = std::move(body);
    return true;
}

// Turns the subject into a body with one target and one marker for each position. Too few
// positions return before any change. A subject already in use keeps what is not reset here, such
// as its name.
bool CreateRigidBody(VSubjectParametrised& o_rSubject, const std::vector<TVector3>& i_rPositions) {
    constexpr double kMarkerValue = 10;
    if (i_rPositions.size() < kMinimumMarkers) return false;

    o_rSubject.m_StaticParameters.clear();
    o_rSubject.m_DynamicParameters.clear();
    o_rSubject.m_DofValues.clear();
    o_rSubject.m_TextA.clear();
    o_rSubject.m_Segments.resize(1);
    MakeFreeRoot(o_rSubject.m_Segments[0]);
    o_rSubject.m_Targets.resize(1);
    MakeRigidTarget(o_rSubject.m_Targets[0], i_rPositions);
    o_rSubject.m_Markers.resize(i_rPositions.size());
    for (std::uint32_t i = 0; i < i_rPositions.size(); ++i) {
        VSubjectParametrised::VMarker& marker = o_rSubject.m_Markers[i];
        marker.m_Id = i;
        marker.m_Name = "Marker" + std::to_string(i);
        marker.m_Value = kMarkerValue;
    }
    return IsRigidBody(o_rSubject);
}

bool CreateRigidBody(VSubject& o_rSubject, const std::vector<TVector3>& i_rPositions) {
    VSubjectParametrised parametrised;
    // The && keeps o_rSubject untouched when the parametrised body could not be created.
    return CreateRigidBody(parametrised, i_rPositions) && ConvertSubject(parametrised, o_rSubject);
}

}  // namespace CorePandrelTypesUtils::RigidBodyUtils
