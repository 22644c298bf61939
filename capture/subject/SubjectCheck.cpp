/*
 * Checks that a subject's counts, indices, matrices and tree links agree with each other, and logs
 * the rules that are broken. For targets, a table keyed by type states the expected sizes, and one
 * set of generic checks compares the vectors with it. Joints are measured against their degrees of
 * freedom, and segments against their position in the list. Matrix checks end in one eigenvalue
 * routine, whose NaN result makes bad input fail every comparison. Sizes are tested before
 * contents, because the matrix code reads through raw pointers.
 */
#include "capture/subject/SubjectCheck.h"

#include <Eigen/Eigenvalues>
#include <algorithm>
#include <optional>
#include <set>

#include "capture/subject/RigidBodyLayout.h"
#include "capture/subject/geometry/EigenViews.h"
#include "libs/diagnostics/Log.h"

namespace CorePandrelTypesUtils {
namespace {

using VTarget = VSubject::VTarget;

constexpr double kSymmetryTolerance = 1e-12;
constexpr double kUnitLengthTolerance = 1e-6;
/// Rounding moves an eigenvalue by less than this share of the matrix.
constexpr double kEigenvalueRounding = 1e-14;

/// Logs the message unless the rule holds, and tells whether it does.
bool Require(bool holds, const char* message, const auto&... arguments) {
    // Returning the condition lets callers choose: chained with && they stop at the first broken
    // rule, gathered with &= they go on and log the rest.
    if (!holds) VANTRACE_ERROR("SubjectCheck", message, arguments...);
    return holds;
}

/// NaN, which fails every comparison, unless the matrix is finite and symmetric.
double SmallestEigenvalue(const double* values, Eigen::Index size, double tolerance) {
    const Eigen::MatrixXd matrix = Eigen::Map<const TRowMajor<Eigen::Dynamic>>(values, size, size);
    // The scale never drops below 1, so entries up to 1 may differ by the plain tolerance, while a
    // largest entry of 4 allows four times as much.
    const double scale = std::max(1.0, matrix.cwiseAbs().maxCoeff());
    const double asymmetry = (matrix - matrix.transpose()).cwiseAbs().maxCoeff();
    // The finite test is needed on its own, since a NaN asymmetry would compare as not greater and
    // slip through.
    if (!matrix.allFinite() || asymmetry > tolerance * scale) {
        return std::numeric_limits<double>::quiet_NaN();
    }
    // The solver reads only one triangle, which is why symmetry is settled first. It sorts
    // eigenvalues in increasing order, so the first is the smallest.
    return Eigen::SelfAdjointEigenSolver<Eigen::MatrixXd>(matrix, Eigen::EigenvaluesOnly)
        .eigenvalues()[0];
}

// An expected size together with the formula that explains it in a log message. The two are
// written separately, so they have to be changed together.
struct VSize {
    std::size_t m_Count;
    const char* m_Formula;  ///< As messages state it.
};

/// What a target's type asks of its vectors.
struct VShape {
    const char* m_TypeName;
    bool m_HasManyMarkers;
    VSize m_State;
    std::optional<VSize> m_Covariance;   ///< Absent where any size will do.
    std::size_t m_FirstMarkerBlock = 0;  ///< The covariance is 3 x 3 blocks from here on.
};

// The table of rules for each target type. Sizes that depend on the marker count are worked out
// from this target's own indices. A new type needs an entry here, or `CheckShape` rejects it as
// unknown.
std::optional<VShape> ShapeOf(const VTarget& target) {
    using namespace RigidBodyLayout;
    const std::size_t markers = target.m_MarkerIndices.size();
    // Widened before adding 1, so that the sum is not done in 32 bits, where the largest count
    // would wrap to 0.
    const std::size_t components = std::size_t{target.m_DynamicParameterCount} + 1;
    switch (target.m_Type) {
        case VTarget::ELocalPointToWorldPoint:
            return VShape{"ELocalPointToWorldPoint", false, {3, "3"}};
        case VTarget::ELocalPointToWorldPointGaussian:
            return VShape{"ELocalPointToWorldPointGaussian", false, {3, "3"}, VSize{9, "9"}};
        case VTarget::ELocalPlaneToWorldPoint:
            return VShape{"ELocalPlaneToWorldPoint", false, {6, "6"}};
        case VTarget::ELocalPlaneToWorldPointGaussian:
            // An expected size of 0 means the covariance has to be empty, unlike an absent size,
            // which accepts any.
            return VShape{"ELocalPlaneToWorldPointGaussian", false, {6, "6"}, VSize{0, "0"}};
        case VTarget::ELocalLineToWorldPoint:
            return VShape{"ELocalLineToWorldPoint", false, {6, "6"}};
        case VTarget::ELocalLineToWorldPointGaussian:
            return VShape{"ELocalLineToWorldPointGaussian", false, {6, "6"}, VSize{0, "0"}};
        case VTarget::ERigidBody:
            // With 3 markers the state has 15 entries and the covariance 63. The marker blocks
            // start at 36, 45 and 54, behind the 6 x 6 pose block.
            return VShape{"ERigidBody",
                          true,
                          {StateSize(markers), "3*(MarkerCount+2)"},
                          VSize{CovarianceSize(markers), "36 + 9*MarkerCount"},
                          CovarianceAt(0)};
        case VTarget::EPCA:
            // With 4 markers and 2 dynamic parameters there are 3 components, so the state has 3 *
            // (4 * 3 + 1) = 39 entries and the covariance 36.
            return VShape{
                "EPCA",
                true,
                {3 * (markers * components + 1), "3*( (DynamicParameters+1)*MarkerCount+1)"},
                VSize{9 * markers, "9*MarkerCount"}};
        default: return std::nullopt;
    }
}

bool CheckCovariance(const std::vector<double>& covariance, const VShape& shape) {
    if (!shape.m_Covariance) return true;
    if (!Require(covariance.size() == shape.m_Covariance->m_Count,
                 "Incorrect covariance size, %1% type expects size %2%", shape.m_TypeName,
                 shape.m_Covariance->m_Formula)) {
        return false;
    }
    bool valid = true;
    // The size matched above, so what follows the first block's offset divides into whole groups
    // of nine and no block reads past the end. An empty covariance skips the loop and is valid.
    for (std::size_t block = shape.m_FirstMarkerBlock; block < covariance.size(); block += 9) {
        valid &= IsValidCovariance3x3(&covariance[block], kSymmetryTolerance);
    }
    return Require(valid, "Invalid target covariance matrix");
}

bool CheckShape(const VTarget& target) {
    // This type has no entry in the table and is exempt from the shape rules; `CheckTarget` still
    // tests its indices and view normals.
    if (target.m_Type == VTarget::ETargetType9) return true;
    const std::optional<VShape> shape = ShapeOf(target);
    if (!Require(shape.has_value(), "Unknown target type")) return false;

    const std::size_t markers = target.m_MarkerIndices.size();
    const bool many = shape->m_HasManyMarkers;
    // The marker count comes first because the expected state and covariance sizes are derived
    // from it. The chain logs only the first mismatch.
    return Require(many ? markers >= 3 : markers == 1,
                   "Incorrect number of markers, %1% type expects %2%", shape->m_TypeName,
                   many ? "at least 3 markers" : "1 marker") &&
           Require(target.m_ParentSegments.size() == 1,
                   "Incorrect number of parent segments, %1% type expects 1 segment",
                   shape->m_TypeName) &&
           Require(target.m_State.size() == shape->m_State.m_Count,
                   "Incorrect state size, %1% type expects size %2%", shape->m_TypeName,
                   shape->m_State.m_Formula) &&
           CheckCovariance(target.m_Covariance, *shape);
}

// Logs the first index out of range and stops there. An empty list passes.
bool CheckIndices(const std::vector<std::uint32_t>& indices, std::size_t count,
                  const char* message) {
    return std::ranges::all_of(
        indices, [&](std::uint32_t index) { return Require(index < count, message, index); });
}

// Zero must be exact, and a NaN component fails both comparisons.
bool IsZeroOrUnit(const VSubject::TVector3& normal) {
    const double square = AsVector3(normal.data()).squaredNorm();
    return square == 0 || std::abs(1 - square) <= kUnitLengthTolerance;
}

// A joint without freedoms needs an empty matrix and skips the eigenvalue test, which requires at
// least one column.
bool CheckJointMatrix(const std::vector<double>& matrix, std::size_t freedoms,
                      const char* wrongSize, const char* invalid) {
    return Require(matrix.size() == freedoms * freedoms, wrongSize) &&
           Require(
               freedoms == 0 || IsSymmetricPositiveDefinite(matrix, freedoms, kSymmetryTolerance),
               invalid);
}

// Expects to be called in list order, so that the parent's own depth has been confirmed before a
// child is measured against it.
bool CheckPlaceInTree(const std::vector<VSubject::VSegment>& segments, std::size_t index) {
    const VSubject::VSegment& segment = segments[index];
    const std::uint32_t parent = segment.m_ParentIndex;
    if (!Require(segment.m_Index == index, "Inconsistent segment index.")) return false;
    if (index == 0) {
        return Require(parent == VSubject::kNoParent,
                       "The parent segment of the root segment must not be set.") &&
               Require(segment.m_TreeDepth == 0, "The tree depth of the root must be equal to 0.");
    }
    // The order matters: the parent index is known to be below this segment's before it is used to
    // look up the depth. Having each parent earlier in the list also rules out cycles. A child of
    // a segment at depth 2 must have depth 3.
    return Require(parent != VSubject::kNoParent,
                   "The parent segment of a child segment must be set.") &&
           Require(parent < segments.size(), "Out-of-range parent segment index.") &&
           Require(parent < index, "The segments are not in depth-first order.") &&
           Require(segment.m_TreeDepth == segments[parent].m_TreeDepth + 1,
                   "The tree depth of a child must be equal to the parent depth + 1");
}

}  // namespace

bool CheckSubject(const VSubject& i_rSubject) {
    if (!CheckMarkers(i_rSubject.m_Markers)) return false;
    for (std::size_t index = 0; index < i_rSubject.m_Targets.size(); ++index) {
        if (!CheckTarget(i_rSubject, index)) return false;
    }
    const auto& segments = i_rSubject.m_Segments;
    for (std::size_t index = 0; index < segments.size(); ++index) {
        if (!CheckJoint(segments[index].m_Joint) || !CheckPlaceInTree(segments, index)) {
            return false;
        }
    }
    return true;
}

bool CheckMarkers(const std::vector<VSubject::VMarker>& i_rMarkers) {
    std::set<std::uint32_t> ids;
    // The views point into the caller's markers, which outlive the set, so no names are copied.
    std::set<std::string_view> names;
    bool unique = true;
    for (const VSubject::VMarker& marker : i_rMarkers) {
        // The insertion sits on the right of &=, which always evaluates it, so one duplicate does
        // not hide later ones. An id used three times is logged twice.
        unique &= Require(ids.insert(marker.m_Id).second, "Marker duplicate id: %1%", marker.m_Id);
        unique &= Require(names.insert(marker.m_Name).second, "Marker duplicate name: %1%",
                          marker.m_Name);
    }
    return unique;
}

// Tests the index itself because the function can be called directly. View normals must match the
// marker indices one to one, so even a marker without a normal needs a zero entry.
bool CheckTarget(const VSubject& i_rSubject, std::size_t i_TargetIndex) {
    if (!Require(i_TargetIndex < i_rSubject.m_Targets.size(), "Out-of-range target index %1%",
                 i_TargetIndex)) {
        return false;
    }
    const VTarget& target = i_rSubject.m_Targets[i_TargetIndex];
    return CheckShape(target) &&
           CheckIndices(target.m_MarkerIndices, i_rSubject.m_Markers.size(),
                        "Out of range marker index %1%") &&
           CheckIndices(target.m_ParentSegments, i_rSubject.m_Segments.size(),
                        "Out of range segment index %1%") &&
           Require(target.m_ViewNormals.size() == target.m_MarkerIndices.size() &&
                       std::ranges::all_of(target.m_ViewNormals, IsZeroOrUnit),
                   "Invalid target view normals");
}

bool CheckJoint(const VSubject::VJoint& i_rJoint) {
    // A free joint has 6, hence a mean of 6 and a covariance of 36 values. A dummy joint has 0, so
    // all its vectors must be empty.
    const std::size_t freedoms = CorePandrelTypes::JointDegreesOfFreedom(i_rJoint.m_JointType);
    const std::vector<double>& centre = i_rJoint.m_RangeCenteringState;
    const std::vector<double>& range = i_rJoint.m_RangeMatrix;

    bool valid = Require(i_rJoint.m_Mean.size() == freedoms, "Incorrent 'Mean' vector size.");
    valid &=
        CheckJointMatrix(i_rJoint.m_Covariance, freedoms, "Incorrect 'Covariance' vector size.",
                         "Invalid joint covariance matrix");
    valid &= Require(centre.empty() || centre.size() == freedoms,
                     "Incorrect 'RangeCenteringState' vector size.");
    valid &= range.empty() || CheckJointMatrix(range, freedoms, "Incorrect 'RangeMatrix' size.",
                                               "Invalid joint range matrix");
    // The range is optional, but its centre and matrix must be given together or both left out.
    valid &= Require(centre.empty() == range.empty(), "Inconsistent range information.");
    return valid;
}

bool IsValidCovariance3x3(const double* i_pValues, double i_Tolerance) {
    // Not raised to 1 here, so the allowance for negative eigenvalues shrinks with the matrix: a
    // largest entry of 100 tolerates -1e-12. A matrix of zeros passes, as do other singular ones.
    const double scale = Eigen::Map<const Eigen::Array3Xd>(i_pValues, 3, 3).abs().maxCoeff();
    return SmallestEigenvalue(i_pValues, 3, i_Tolerance) >= -kEigenvalueRounding * scale;
}

bool IsSymmetricPositiveDefinite(std::span<const double> i_Values, std::size_t i_Columns,
                                 double i_Tolerance) {
    // The size is tested before the values are read. The comparison is strict and allows no
    // rounding, so a singular matrix is turned down here although it may pass as a marker
    // covariance.
    return i_Columns > 0 && i_Values.size() == i_Columns * i_Columns &&
           SmallestEigenvalue(i_Values.data(), i_Columns, i_Tolerance) > 0;
}

}  // namespace CorePandrelTypesUtils
