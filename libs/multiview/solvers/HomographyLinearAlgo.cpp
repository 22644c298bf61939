#include "libs/multiview/solvers/HomographyLinearAlgo.h"

#include <Eigen/LU>

#include "libs/checks/Check.h"
#include "libs/multiview/geometry/ConditioningUtils.h"
#include "libs/multiview/solvers/DesignMatrix.h"

tnl_matrix_3x3 HomographyLinearAlgo::ComputeDLT(tmv_points_2d x0, tmv_points_2d x1) {
    const bool paired = QUARNEL_CHECK(x0.size() == x1.size());
    if (!QUARNEL_CHECK(x0.size() >= 4) || !paired) return tnl_not_a_number<tnl_matrix_3x3>();

    const tnl_matrix_3x3 C0 = ConditioningUtils::ConditionerFromPoints(x0);
    const tnl_matrix_3x3 C1 = ConditioningUtils::ConditionerFromPoints(x1);
    DesignMatrix A;
    for (std::size_t i = 0; i < x0.size(); ++i) {
        const tnl_vector_3 from = (C0 * tmv_homogenize(x0[i])).normalized();
        const tnl_vector_3 to = C1 * tmv_homogenize(x1[i]);
        A.add(tnl_vector_3(1, 0, -to.x()).normalized() * from.transpose());
        A.add(tnl_vector_3(0, 1, -to.y()).normalized() * from.transpose());
    }
    const tnl_matrix_3x3 H = C1.inverse() * A.nullVector() * C0;
    return H / (H(2, 2) < 0 ? -H.norm() : H.norm());
}
