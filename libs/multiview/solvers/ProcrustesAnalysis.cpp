#include "libs/multiview/solvers/ProcrustesAnalysis.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "libs/checks/Check.h"
#include "libs/numerics/linear/SVD.h"

namespace ProcrustesAnalysis {
namespace {

tnl_vector_3 Centroid(tmv_points_3d points) {
    return std::accumulate(points.begin(), points.end(), tnl_vector_3(0, 0, 0)) /
           static_cast<double>(points.size());
}

/// The squared distances of the points from the line along `axis` through their centroid.
double SquaresAcross(tmv_points_3d points, const tnl_vector_3& centroid, const tnl_vector_3& axis) {
    double sum = 0;
    for (const tnl_vector_3& X : points) {
        const tnl_vector_3 offset = X - centroid;
        sum += (offset - axis.dot(offset) * axis).squaredNorm();
    }
    return sum;
}

/// The standard deviation, in radians, of the turn about the line that the points lie nearest to,
/// by how well their offsets from it correspond.
double UncertaintyOfTurn(double corresponding, double acrossA, double acrossB, std::size_t size) {
    const double r2 = corresponding * corresponding / (acrossA * acrossB);
    return std::sqrt(std::max(1 - r2, 0.0) / (2 * r2 * static_cast<double>(size - 3)));
}

/// The same for three points, whose offsets always correspond: by how far the similarity misses
/// them, which leaves two of their nine coordinates open.
double UncertaintyOfTurnOfThree(double squaredMisses, double acrossB) {
    return std::sqrt(std::max(squaredMisses, 0.0) / 2 / acrossB);
}

}  // namespace

bool ComputeSimilarity(tmv_points_3d xA, tmv_points_3d xB, double& scale, tnl_matrix_3x3& R,
                       tnl_vector_3& centroidA, tnl_vector_3& centroidB) {
    scale = 1;
    R.setIdentity();
    centroidA.setZero();
    centroidB.setZero();
    const bool paired = QUARNEL_CHECK(xA.size() == xB.size());
    if (!QUARNEL_CHECK(xA.size() >= 3) || !paired) return false;

    centroidA = Centroid(xA);
    centroidB = Centroid(xB);
    tnl_matrix_3x3 M = tnl_matrix_3x3::Zero();
    double spreadA = 0, spreadB = 0;
    for (std::size_t i = 0; i < xA.size(); ++i) {
        M += (xB[i] - centroidB) * (xA[i] - centroidA).transpose();
        spreadA += (xA[i] - centroidA).squaredNorm();
        spreadB += (xB[i] - centroidB).squaredNorm();
    }

    const FixedSizeSVD<3, 3> svd(M);
    if (!(svd.singularValue(1) / svd.singularValue(0) >= 1e-8)) return false;
    const tnl_matrix_3x3 nearest = NearestRotation(svd);
    const double common = M.cwiseProduct(nearest).sum();

    // Nor do points determine a rotation when only their errors take them off a line.
    constexpr double kMostUncertainty = 0.15;
    const double acrossB = SquaresAcross(xB, centroidB, svd.U().col(0));
    const double uncertainty =
        xA.size() == 3
            ? UncertaintyOfTurnOfThree(spreadB - common * common / spreadA, acrossB)
            : UncertaintyOfTurn(svd.singularValue(1) + svd.singularValue(2),
                                SquaresAcross(xA, centroidA, svd.Vt().row(0)), acrossB, xA.size());
    if (!(uncertainty < kMostUncertainty)) return false;
    R = nearest;
    scale = common / spreadA;
    return true;
}

bool RigidTransform(tmv_points_3d xA, tmv_points_3d xB, tnl_matrix_3x3& R, tnl_vector_3& t) {
    double scale = 1;
    tnl_vector_3 centroidA, centroidB;
    if (!ComputeSimilarity(xA, xB, scale, R, centroidA, centroidB)) return false;
    t = centroidB - R * centroidA;
    return true;
}

bool SimilarityTransform(tmv_points_3d xA, tmv_points_3d xB, double& scale, tnl_matrix_3x3& R,
                         tnl_vector_3& t) {
    tnl_vector_3 centroidA, centroidB;
    if (!ComputeSimilarity(xA, xB, scale, R, centroidA, centroidB)) return false;
    t = centroidB - scale * R * centroidA;
    return true;
}

}  // namespace ProcrustesAnalysis
