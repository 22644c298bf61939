/*
 * Works out where a rigid body's markers are, how uncertain they are in the world, and whether two
 * bodies have the same shape. GetWorldMarkers applies a target's pose to its local positions and
 * leaves the covariance of all markers to PropagateRigidBodyCovariance. HaveSameGeometry brings
 * two subjects, or a subject and a target, down to lists of local positions, which HaveSameShape
 * centres, fits onto each other and compares. Points correspond by their place in the lists, so
 * the order of the markers matters.
 */
#include <Eigen/Eigenvalues>
#include <Eigen/SVD>

#include "capture/subject/RigidBodyDetail.h"
#include "capture/subject/geometry/EigenViews.h"

namespace CorePandrelTypesUtils::RigidBodyUtils {
namespace {

using Eigen::Matrix3d;
using Eigen::Vector3d;

// The return type makes a copy, since AsMatrix3 is only a view of the local array.
Matrix3d RotationMatrix(const TVector3& rotation) {
    TMatrix3 matrix;
    RotationMatrixFromRotationVector(rotation, matrix);
    return AsMatrix3(matrix.data());
}

/// The local position of each of a target's markers; false when its state is too short.
bool ReadLocalPositions(const VSubject::VTarget& target, std::vector<TVector3>& positions) {
    // The state of a rigid body target opens with its pose, so the positions start behind it. The
    // pose itself is not applied.
    const std::size_t first = target.m_Type == ERigidBody ? PositionAt(0) : 0;
    positions.resize(target.m_MarkerIndices.size());
    if (target.m_State.size() < first + 3 * positions.size()) return false;
    for (std::size_t i = 0; i < positions.size(); ++i) {
        positions[i] = Slice<3>(target.m_State, first + 3 * i);
    }
    return true;
}

/// Moves the points' mean to the origin.
void Centre(std::vector<TVector3>& points) {
    Vector3d sum = Vector3d::Zero();
    for (const TVector3& point : points) sum += AsVector3(point.data());
    for (TVector3& point : points) AsVector3(point.data()) -= sum / points.size();
}

/// The sum of b a^T over corresponding points.
Matrix3d SummedProducts(const std::vector<TVector3>& b, const std::vector<TVector3>& a) {
    Matrix3d sum = Matrix3d::Zero();
    for (std::size_t i = 0; i < a.size(); ++i) {
        sum += AsVector3(b[i].data()) * AsVector3(a[i].data()).transpose();
    }
    return sum;
}

double SummedDistance(const std::vector<TVector3>& a, const Matrix3d& aToB,
                      const std::vector<TVector3>& b) {
    double sum = 0;
    for (std::size_t i = 0; i < a.size(); ++i) {
        sum += (AsVector3(b[i].data()) - aToB * AsVector3(a[i].data())).norm();
    }
    return sum;
}

}  // namespace

// Tells whether the markers form a chain of straight pieces. It needs one target for each marker,
// so a body gathered into a single target gets a no, as does one with a missing or zero normal.
bool IsPolylineRigidBody(const VSubject& i_rSubject) {
    constexpr std::size_t kMarkers = 19;
    constexpr double kCosineTolerance = 0.1;
    const auto& targets = i_rSubject.m_Targets;
    if (!IsRigidBody(i_rSubject)) return false;
    if (i_rSubject.m_Markers.size() != kMarkers || targets.size() != kMarkers) return false;

    const auto isPlacedAndOriented = [](const VSubject::VTarget& target) {
        return target.m_State.size() >= 3 && !target.m_ViewNormals.empty() &&
               AsVector3(target.m_ViewNormals[0].data()).squaredNorm() != 0;
    };
    if (!std::ranges::all_of(targets, isPlacedAndOriented)) return false;

    const auto position = [&](std::size_t i) { return AsVector3(targets[i].m_State.data()); };
    // Looks at markers 0, 1, 2, then 2, 3, 4, up to 16, 17, 18. Neighbouring triples share an end,
    // where the chain may bend freely.
    for (std::size_t middle = 1; middle < kMarkers; middle += 2) {
        const Vector3d before = (position(middle - 1) - position(middle)).normalized();
        const Vector3d after = (position(middle) - position(middle + 1)).normalized();
        // Both unit vectors point back along the chain, so their dot product is 1 on a straight
        // line. From 0.9 up it passes, a bend of about 26 degrees at most. Coinciding markers give
        // a zero vector and fail.
        const bool isStraight = std::abs(before.dot(after) - 1) <= kCosineTolerance;
        if (!isStraight) return false;
    }
    return true;
}

bool GetWorldMarkers(const VSubject::VTarget& i_rTarget, TVector3& o_rTranslation,
                     TVector3& o_rRotation, std::vector<TVector3>& o_rWorldPositions,
                     std::vector<double>& o_rCovariance) {
    TPoseCovariance poseCovariance;
    std::vector<TVector3> local;
    std::vector<TMatrix3> markerCovariances;
    if (!ReadRigidBodyInformation(i_rTarget, o_rTranslation, o_rRotation, poseCovariance, local,
                                  markerCovariances)) {
        return false;
    }

    const Matrix3d rotation = RotationMatrix(o_rRotation);
    o_rWorldPositions.resize(local.size());
    for (std::size_t i = 0; i < local.size(); ++i) {
        AsVector3(o_rWorldPositions[i].data()) =
            rotation * AsVector3(local[i].data()) + AsVector3(o_rTranslation.data());
    }
    PropagateRigidBodyCovariance(poseCovariance, markerCovariances, o_rRotation, local,
                                 o_rCovariance);
    return true;
}

// Fills a 3n by 3n matrix for n markers by first-order propagation. An error in the pose moves the
// markers together and so also fills the blocks between different markers; a marker's own
// covariance is added on the diagonal only.
void PropagateRigidBodyCovariance(const TPoseCovariance& i_rPoseCovariance,
                                  const std::vector<TMatrix3>& i_rMarkerCovariance,
                                  const TVector3& i_rRotation,
                                  const std::vector<TVector3>& i_rLocalPositions,
                                  std::vector<double>& o_rCovariance) {
    VANTRACE_CHECK(i_rLocalPositions.size() == i_rMarkerCovariance.size());
    const std::size_t markers = i_rLocalPositions.size();

    std::array<double, 27> derivatives;
    RotationMatrixDerivatives(i_rRotation, derivatives);
    std::vector<Eigen::Matrix<double, 3, kPoseSize>> jacobians(markers);
    for (std::size_t i = 0; i < markers; ++i) {
        for (int k = 0; k < 3; ++k) {
            // Columns 0 to 2 hold the change of the turned position with each rotation component.
            // The last three are the identity, as a translation moves the point one to one. The
            // pose covariance has to use the same order, rotation first.
            jacobians[i].col(k) =
                AsMatrix3(&derivatives[9 * k]) * AsVector3(i_rLocalPositions[i].data());
        }
        jacobians[i].rightCols<3>().setIdentity();
    }

    // The map below writes straight into this vector, so it needs its final size first: 36 values
    // for 2 markers.
    o_rCovariance.resize(9 * markers * markers);
    Eigen::Map<TRowMajor<Eigen::Dynamic>> world(o_rCovariance.data(), 3 * markers, 3 * markers);
    const Eigen::Map<const TRowMajor<kPoseSize>> pose(i_rPoseCovariance.data());
    const Matrix3d rotation = RotationMatrix(i_rRotation);
    for (std::size_t i = 0; i < markers; ++i) {
        for (std::size_t j = 0; j < markers; ++j) {
            world.block<3, 3>(3 * i, 3 * j) = jacobians[i] * pose * jacobians[j].transpose();
        }
        if (i >= i_rMarkerCovariance.size()) continue;
        world.block<3, 3>(3 * i, 3 * i) +=
            rotation * AsMatrix3(i_rMarkerCovariance[i].data()) * rotation.transpose();
    }
}

// Yields one position for each marker, in the order of the subject's markers, as the weighted mean
// over the targets that mention it. o_rPositions changes only on success.
bool CalculateGeometry(const VSubject& i_rSubject, std::vector<TVector3>& o_rPositions) {
    if (!IsRigidBody(i_rSubject)) return false;

    std::vector<TVector3> sums(i_rSubject.m_Markers.size());
    std::vector<double> weights(sums.size());
    for (const VSubject::VTarget& target : i_rSubject.m_Targets) {
        std::vector<TVector3> positions;
        if (!ReadLocalPositions(target, positions)) {
            return Refuse("Cannot calculate the geometry, Incorrect state size!");
        }
        for (std::size_t i = 0; i < positions.size(); ++i) {
            const std::uint32_t marker = target.m_MarkerIndices[i];
            if (marker >= sums.size()) return Refuse("Out of range marker index %1%", marker);
            // Weight 1 at x = 2 and weight 3 at x = 6 add up to 20, which the division by 4 below
            // turns into 5.
            AsVector3(sums[marker].data()) += target.m_Weight * AsVector3(positions[i].data());
            weights[marker] += target.m_Weight;
        }
    }

    for (std::size_t marker = 0; marker < sums.size(); ++marker) {
        // Catches a marker that no target mentions, and keeps a zero from becoming the divisor.
        if (weights[marker] == 0) return Deny("A marker of the rigid body has no position!");
        AsVector3(sums[marker].data()) /= weights[marker];
    }
    o_rPositions = std::move(sums);
    return true;
}

// Both lists come back centred, so the caller's positions are changed unless the sizes differ.
bool HaveSameShape(std::vector<TVector3>& io_rA, std::vector<TVector3>& io_rB, double i_Tolerance) {
    if (io_rA.size() != io_rB.size()) return false;
    Centre(io_rA);
    Centre(io_rB);
    const Eigen::SelfAdjointEigenSolver<Matrix3d> moments(SummedProducts(io_rA, io_rA),
                                                          Eigen::EigenvaluesOnly);

    // The closest fit of all rotations and mirrorings. Matching the principal axes instead would
    // fail for bodies that have none of their own, such as a square.
    const Eigen::JacobiSVD<Matrix3d> svd(SummedProducts(io_rB, io_rA),
                                         Eigen::ComputeFullU | Eigen::ComputeFullV);
    const Matrix3d aToB = svd.matrixU() * svd.matrixV().transpose();
    // Eigenvalues come in increasing order, so [2] is the spread of A along its longest axis.
    // Points at x = -1 and x = 1 give 2, and a tolerance of 0.01 then allows a summed distance
    // below 0.02. The comparison is strict, so two empty lists do not match.
    return SummedDistance(io_rA, aToB, io_rB) < std::abs(moments.eigenvalues()[2] * i_Tolerance);
}

bool HaveSameGeometry(const VSubject& i_rA, const VSubject& i_rB, double i_Tolerance) {
    std::vector<TVector3> a, b;
    return i_rA.m_Markers.size() == i_rB.m_Markers.size() && CalculateGeometry(i_rA, a) &&
           CalculateGeometry(i_rB, b) && HaveSameShape(a, b, i_Tolerance);
}

// The target's positions come in the order of its marker indices and the subject's in the order of
// its markers, so both orders have to agree for a match.
bool HaveSameGeometry(const VSubject& i_rSubject, const VSubject::VTarget& i_rTarget,
                      double i_Tolerance) {
    std::vector<TVector3> a, b;
    return i_rTarget.m_Type == ERigidBody &&
           i_rTarget.m_MarkerIndices.size() == i_rSubject.m_Markers.size() &&
           ReadLocalPositions(i_rTarget, b) && CalculateGeometry(i_rSubject, a) &&
           HaveSameShape(a, b, i_Tolerance);
}

}  // namespace CorePandrelTypesUtils::RigidBodyUtils
