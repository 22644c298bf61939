/*
 * Finds F among the combinations of two matrices that both satisfy all seven equations, by solving
 * the cubic that makes the determinant zero.
 */
#include "libs/multiview/solvers/Epipolar7ptAlgo.h"

#include <Eigen/LU>

#include "libs/checks/Check.h"
#include "libs/multiview/solvers/DesignMatrix.h"
#include "libs/multiview/solvers/PolynomialRoots.h"

namespace Epipolar7ptAlgo {
namespace {

/// The coefficient of t in det(A + t B).
double MixedDeterminant(const tnl_matrix_3x3& A, const tnl_matrix_3x3& B) {
    // The determinant is linear in each column, so the term in t is the sum over swapping one
    // column of A for that of B.
    double sum = 0;
    for (int column = 0; column < 3; ++column) {
        tnl_matrix_3x3 mixed = A;
        mixed.col(column) = B.col(column);
        sum += mixed.determinant();
    }
    return sum;
}

}  // namespace

void ComputeF(tmv_points_2d x0, tmv_points_2d x1, std::vector<tnl_matrix_3x3>& solutions) {
    solutions.clear();
    QUARNEL_CHECK(x0.size() == 7 && x1.size() == 7);
    if (x0.size() < 7 || x1.size() < 7) return;

    DesignMatrix A;
    for (int i = 0; i < 7; ++i) A.addEpipolar(tmv_homogenize(x0[i]), tmv_homogenize(x1[i]));
    std::array<tnl_matrix_3x3, 2> pencil;
    A.nullSpace(pencil);

    // With F = F2 + alpha D, det F is a cubic in alpha. Its coefficients run from alpha^3 down to
    // the constant det F2, and swapping the arguments of `MixedDeterminant` gives the two middle
    // ones.
    const tnl_matrix_3x3 F2 = pencil[1], D = pencil[0] - pencil[1];
    for (const double alpha : SolveCubic(D.determinant(), MixedDeterminant(D, F2),
                                         MixedDeterminant(F2, D), F2.determinant())) {
        const tnl_matrix_3x3 F = F2 + alpha * D;
        if (F.allFinite()) solutions.push_back(WithRank2(F));
    }
}

std::vector<tnl_matrix_3x3> ComputeF(tmv_points_2d x0, tmv_points_2d x1) {
    std::vector<tnl_matrix_3x3> solutions;
    ComputeF(x0, x1, solutions);
    return solutions;
}

}  // namespace Epipolar7ptAlgo
