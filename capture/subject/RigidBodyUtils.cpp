/*
 * Decides whether a subject counts as a rigid body, and packs or unpacks the flat state and
 * covariance vectors of an `ERigidBody` target. Recognition goes from marker and segment counts to
 * the joints and then the targets, and stops at the first broken rule. Reading and writing use one
 * set of layout offsets, so a change to the layout has to suit both. The two public writers share
 * one template, which fills the state with numbers or with expression texts.
 */
#include <set>

#include "capture/subject/RigidBodyDetail.h"
#include "capture/subject/SubjectParametrisedConverter.h"

namespace CorePandrelTypesUtils::RigidBodyUtils {
namespace {

constexpr const char* kTooFewMarkers = "A rigid body must have at least 3 markers!";
constexpr const char* kWrongTargets =
    "In a rigid body there must be either one target of RigidBody type or several targets "
    "parented to the root segment!";

// The 5 is a variance, so the standard deviation is about 2.24 on each axis, and the axes are
// uncorrelated.
constexpr TMatrix3 kDefaultMarkerCovariance = {5, 0, 0, 0, 5, 0, 0, 0, 5};

// A lone target is judged by its type only; its marker count and vector sizes are tested when it
// is read. Several targets must each place exactly one marker on segment 0, the root.
bool HasRigidTargets(const std::vector<VSubject::VTarget>& targets) {
    if (targets.size() == 1) return targets[0].m_Type == ERigidBody || Deny(kWrongTargets);
    if (targets.size() < kMinimumMarkers) return false;

    // Several targets may place the same marker, so distinct markers are counted: targets for
    // markers 4, 4 and 5 give only 2, which is too few.
    std::set<std::uint32_t> markers;
    for (const VSubject::VTarget& target : targets) {
        if (target.m_ParentSegments.size() != 1) return false;
        if (target.m_ParentSegments[0] != 0) return Deny(kWrongTargets);
        if (!IsSingleMarker(target.m_Type) || target.m_MarkerIndices.size() != 1) return false;
        markers.insert(target.m_MarkerIndices[0]);
    }
    return markers.size() >= kMinimumMarkers || Deny(kTooFewMarkers);
}

// `TTriple` is three numbers for a plain target and three texts for a parametrised one, while
// covariances and view normals are numbers in both. Every test comes before the first assignment,
// so a refused write leaves the target as it was.
template <class TTarget, class TTriple>
bool Write(TTarget& target, const TTriple& translation, const TTriple& rotation,
           const std::vector<TTriple>& positions, const std::vector<TMatrix3>& covariances,
           const std::vector<TVector3>& viewNormals) {
    if (target.m_Type != ERigidBody) {
        return Refuse("Cannot write rigid body information, this target is not a rigid body!");
    }
    if (positions.size() != covariances.size()) {
        return Refuse(
            "Cannot write rigid body information, different number of marker positions and "
            "covariances!");
    }
    if (positions.size() < kMinimumMarkers) {
        return Refuse(
            "Cannot write rigid body information, the rigid body does not define a sufficient "
            "number of markers!");
    }

    auto& state = StateOf(target);
    // Four markers need 6 + 12 = 18 state entries and 36 + 36 = 72 covariance entries. Resizing
    // keeps the leading entries, which is how the pose covariance in the first 36 survives; if the
    // covariance was empty, that block becomes zero.
    state.resize(StateSize(positions.size()));
    target.m_Covariance.resize(CovarianceSize(positions.size()));
    std::ranges::copy(rotation, &state[kRotationAt]);
    std::ranges::copy(translation, &state[kTranslationAt]);
    for (std::size_t marker = 0; marker < positions.size(); ++marker) {
        std::ranges::copy(positions[marker], &state[PositionAt(marker)]);
        std::ranges::copy(covariances[marker], &target.m_Covariance[CovarianceAt(marker)]);
    }
    target.m_ViewNormals = viewNormals;
    return true;
}

}  // namespace

bool IsRigidBody(const VSubject& i_rSubject) {
    const auto& segments = i_rSubject.m_Segments;
    if (i_rSubject.m_Markers.size() < kMinimumMarkers) return Deny(kTooFewMarkers);
    if (segments.empty()) return Deny("A rigid body must have at least 1 segment!");
    if (segments[0].m_Joint.m_JointType != EFree) {
        return Deny("A rigid body must have a free joint as root!");
    }
    const auto moves = [](const auto& segment) { return segment.m_Joint.m_JointType != EDummy; };
    // Starting at the second segment is valid because an empty list was turned away above. With
    // the root alone the range is empty and the rule holds.
    if (std::any_of(segments.begin() + 1, segments.end(), moves)) {
        return Deny("All but the root segment must be of dummy type!");
    }
    return HasRigidTargets(i_rSubject.m_Targets);
}

bool IsRigidBody(const VSubjectParametrised& i_rSubject) {
    VSubject plain;
    ConvertSubject(i_rSubject, plain);  // the rules judge as much as could be converted
    return IsRigidBody(plain);
}

// Takes the number of markers from the marker indices and requires the state and covariance to fit
// it. The outputs are meaningful only when the result is true.
bool ReadRigidBodyInformation(const VSubject::VTarget& i_rTarget, TVector3& o_rTranslation,
                              TVector3& o_rRotation, TPoseCovariance& o_rPoseCovariance,
                              std::vector<TVector3>& o_rLocalPositions,
                              std::vector<TMatrix3>& o_rMarkerCovariances) {
    const std::size_t markers = i_rTarget.m_MarkerIndices.size();
    const std::vector<double>& state = i_rTarget.m_State;
    if (i_rTarget.m_Type != ERigidBody) {
        return Refuse("Cannot read rigid body information, this target is not a rigid body!");
    }
    if (markers < kMinimumMarkers) {
        return Refuse(
            "Cannot read rigid body information, the rigid body does not define a sufficient "
            "number of markers!");
    }
    // The slices below rely on this exact size. With 4 markers it is 18, and marker 2 lies at 6 +
    // 3 * 2 = 12, in entries 12 to 14.
    if (state.size() != StateSize(markers)) {
        return Refuse("Cannot read rigid body information, Incorrect state size!");
    }

    o_rRotation = Slice<3>(state, kRotationAt);
    o_rTranslation = Slice<3>(state, kTranslationAt);
    o_rLocalPositions.resize(markers);
    o_rMarkerCovariances.resize(markers);
    for (std::size_t i = 0; i < markers; ++i) o_rLocalPositions[i] = Slice<3>(state, PositionAt(i));

    // Works on a copy because the target is const and an absent covariance has to be filled in.
    // The zeros then yield a zero pose covariance and send every marker to the default below.
    std::vector<double> covariance = i_rTarget.m_Covariance;
    if (covariance.empty()) covariance.resize(CovarianceSize(markers));
    if (covariance.size() != CovarianceSize(markers)) {
        return Refuse("Cannot read rigid body information, Incorrect covariance size!");
    }
    o_rPoseCovariance = Slice<kPoseSize * kPoseSize>(covariance, 0);
    for (std::size_t i = 0; i < markers; ++i) {
        o_rMarkerCovariances[i] = Slice<9>(covariance, CovarianceAt(i));
        // Only a block whose nine entries are all zero counts as missing; a single nonzero entry
        // keeps the block as it stands.
        if (o_rMarkerCovariances[i] != TMatrix3{}) continue;
        VANTRACE_WARN("RigidBodyUtils",
                      "Zero covariance on rigid body marker, filling up with default!");
        o_rMarkerCovariances[i] = kDefaultMarkerCovariance;
    }
    return true;
}

// Runs the full read with all its tests and drops the rotation and the pose covariance.
bool ReadRigidBodyMarkers(const VSubject::VTarget& i_rTarget, TVector3& o_rTranslation,
                          std::vector<TVector3>& o_rLocalPositions,
                          std::vector<TMatrix3>& o_rMarkerCovariances) {
    TVector3 rotation;
    TPoseCovariance poseCovariance;
    return ReadRigidBodyInformation(i_rTarget, o_rTranslation, rotation, poseCovariance,
                                    o_rLocalPositions, o_rMarkerCovariances);
}

bool WriteRigidBodyInformation(VSubject::VTarget& io_rTarget, const TVector3& i_rTranslation,
                               const TVector3& i_rRotation,
                               const std::vector<TVector3>& i_rLocalPositions,
                               const std::vector<TMatrix3>& i_rMarkerCovariances,
                               const std::vector<TVector3>& i_rViewNormals) {
    return Write(io_rTarget, i_rTranslation, i_rRotation, i_rLocalPositions, i_rMarkerCovariances,
                 i_rViewNormals);
}

bool WriteRigidBodyInformation(
    VSubjectParametrised::VTarget& io_rTarget, const TVector3& i_rTranslation,
    const TVector3& i_rRotation,
    const std::vector<VSubjectParametrised::TExpressions3>& i_rLocalPositions,
    const std::vector<TMatrix3>& i_rMarkerCovariances,
    const std::vector<TVector3>& i_rViewNormals) {
    // The template needs the pose and the positions in the same form, so the numeric pose is
    // turned into texts while the positions already are expressions.
    return Write(io_rTarget, ToExpressionTexts(i_rTranslation), ToExpressionTexts(i_rRotation),
                 i_rLocalPositions, i_rMarkerCovariances, i_rViewNormals);
}

}  // namespace CorePandrelTypesUtils::RigidBodyUtils
