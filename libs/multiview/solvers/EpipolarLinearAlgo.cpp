/*
 * Solves for F by least squares in conditioned coordinates, lowers it to rank 2 there, and then
 * maps it back.
 */
#include "libs/multiview/solvers/EpipolarLinearAlgo.h"

#include "libs/checks/Check.h"
#include "libs/multiview/geometry/ConditioningUtils.h"
#include "libs/multiview/solvers/DesignMatrix.h"

tnl_matrix_3x3 EpipolarLinearAlgo::ComputeF(tmv_points_2d x0, tmv_points_2d x1) {
    const bool paired = QUARNEL_CHECK(x0.size() == x1.size());
    QUARNEL_CHECK(x0.size() >= 8);
    if (!paired) return tnl_not_a_number<tnl_matrix_3x3>();

    const tnl_matrix_3x3 T0 = ConditioningUtils::ConditionerFromPoints(x0);
    const tnl_matrix_3x3 T1 = ConditioningUtils::ConditionerFromPoints(x1);
    DesignMatrix A;
    for (std::size_t i = 0; i < x0.size(); ++i) {
        A.addEpipolar(T0 * tmv_homogenize(x0[i]), T1 * tmv_homogenize(x1[i]));
    }
    const tnl_matrix_3x3 conditioned = A.nullVector();
    if (!conditioned.allFinite()) return conditioned;
    // The equations hold for T0 x0 and T1 x1, so T1^T F T0 is the matrix for the points as given.
    return (T1.transpose() * WithRank2(conditioned) * T0).normalized();
}
