/*
 * Moves a point by a weighted sum of the displacements of known points. The sources are centred
 * and scaled, the axes they span are found, and the spline's symmetric matrix is solved against
 * the basis evaluated at the point. The matrix and the basis must list kernel, constant and axis
 * terms in the same order.
 */
#include "capture/tracking/reconstruction/ThinPlateSpline.h"

#include <Eigen/Eigenvalues>
#include <Eigen/LU>
#include <Eigen/QR>
#include <cmath>

#include "capture/project/EigenViews.h"

namespace Fenra {
namespace {

// Half of r^2 ln r^2 is r^2 ln r without a square root: for r = 2 both are about 2.77. At zero the
// product would not be a number, so its limit 0 is used.
double Kernel(double squaredDistance) {
    return squaredDistance > 0 ? 0.5 * squaredDistance * std::log(squaredDistance) : 0;
}

/// As columns, the directions in which centred points of unit spread extend.
Eigen::Matrix3Xd SpannedAxes(const Eigen::Matrix3Xd& points) {
    constexpr double kLeastVariance = 1e-10;
    const Eigen::Matrix3d covariance = points.lazyProduct(points.transpose()) / points.cols();
    const Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> solver(covariance);
    // Eigenvalues come in ascending order, so the spanned directions are the last columns: two for
    // points in a plane, none for coincident points.
    return solver.eigenvectors().rightCols((solver.eigenvalues().array() > kLeastVariance).count());
}

/// The symmetric matrix [K P; P^T 0] of kernel values K and affine terms P.
Eigen::MatrixXd InterpolationMatrix(const Eigen::Matrix3Xd& sources, const Eigen::Matrix3Xd& axes) {
    const Eigen::Index count = sources.cols();
    const Eigen::Index size = count + 1 + axes.cols();
    // Only the lower triangle is filled, since the view at the end mirrors it. The diagonal stays
    // at the kernel's value for distance zero.
    Eigen::MatrixXd lower = Eigen::MatrixXd::Zero(size, size);
    for (Eigen::Index column = 0; column < count; ++column) {
        for (Eigen::Index row = column + 1; row < count; ++row) {
            lower(row, column) = Kernel((sources.col(row) - sources.col(column)).squaredNorm());
        }
    }
    lower.row(count).head(count).setOnes();
    lower.bottomLeftCorner(axes.cols(), count) = axes.transpose().lazyProduct(sources);
    return lower.selfadjointView<Eigen::Lower>();
}

Eigen::VectorXd Solve(const Eigen::MatrixXd& matrix, const Eigen::VectorXd& right) {
    constexpr double kLeastPivotRatio = 1e-12;
    const Eigen::PartialPivLU<Eigen::MatrixXd> lu(matrix);
    const Eigen::VectorXd pivots = lu.matrixLU().diagonal().cwiseAbs();
    // A relatively tiny pivot means a nearly singular matrix, as coincident sources give; the
    // slower decomposition then yields the least-squares solution of least norm.
    if (pivots.minCoeff() > kLeastPivotRatio * pivots.maxCoeff()) return lu.solve(right);
    return matrix.completeOrthogonalDecomposition().solve(right);
}

}  // namespace

TVector3 WarpByThinPlateSpline(std::span<const VCorrespondence> correspondences,
                               const TVector3& point) {
    const auto count = std::ssize(correspondences);
    if (count == 0) return point;

    Eigen::Matrix3Xd sources(3, count);
    Eigen::Matrix3Xd displacements(3, count);
    for (Eigen::Index i = 0; i < count; ++i) {
        sources.col(i) = AsEigen(correspondences[i].m_Source);
        displacements.col(i) = AsEigen(correspondences[i].m_Destination) - sources.col(i);
    }
    if (!displacements.allFinite()) return point;

    // The spline does not depend on origin or scale, but the condition of its equations does.
    const Eigen::Vector3d centre = sources.rowwise().mean();
    sources.colwise() -= centre;
    const double spread = std::sqrt(sources.squaredNorm() / static_cast<double>(count));
    const double scale = spread > 0 ? 1 / spread : 1;
    sources *= scale;
    const Eigen::Vector3d query = (AsEigen(point) - centre) * scale;
    const Eigen::Matrix3Xd axes = SpannedAxes(sources);

    // As the matrix is symmetric, one solve gives each source's share in all three coordinates.
    Eigen::VectorXd basis(count + 1 + axes.cols());
    for (Eigen::Index i = 0; i < count; ++i) {
        basis[i] = Kernel((sources.col(i) - query).squaredNorm());
    }
    basis[count] = 1;
    basis.tail(axes.cols()) = axes.transpose().lazyProduct(query);
    const Eigen::VectorXd shares = Solve(InterpolationMatrix(sources, axes), basis);
    // The spline's equations have zeros below the displacements, so the remaining shares drop out.
    // A single source has share 1, and the point moves by exactly its displacement.
    return ToArray(AsEigen(point) + displacements.lazyProduct(shares.head(count)));
}

}  // namespace Fenra
