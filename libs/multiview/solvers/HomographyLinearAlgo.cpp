#include "libs/multiview/solvers/HomographyLinearAlgo.h"

#include <Eigen/Cholesky>
#include <Eigen/LU>

#include "libs/checks/Check.h"
#include "libs/multiview/geometry/ConditioningUtils.h"
#include "libs/multiview/solvers/DesignMatrix.h"

namespace {

/// For equations of unit length.
tnl_matrix_2x2 UnitWeights(const tnl_vector_3& from, const tnl_vector_3& to) {
    const tnl_vector_2 lengths = (to.head<2>().array().square() + 1).sqrt();
    return (lengths * from.norm()).cwiseInverse().asDiagonal();
}

/// For equations whose errors are independent and of one size, when those of the points are.
tnl_matrix_2x2 WeightsUnder(const tnl_matrix_3x3& H, const tnl_vector_3& from,
                            const tnl_vector_3& to) {
    const double w = H.row(2).dot(from);
    const tnl_matrix_2x2 J = H.topLeftCorner<2, 2>() - to.head<2>() * H.block<1, 2>(2, 0);
    const tnl_matrix_2x2 covariance = J * J.transpose() + w * w * tnl_matrix_2x2::Identity();
    return covariance.llt().matrixL().solve(tnl_matrix_2x2::Identity());
}

}  // namespace

tnl_matrix_3x3 HomographyLinearAlgo::ComputeDLT(tmv_points_2d x0, tmv_points_2d x1) {
    const bool paired = QUARNEL_CHECK(x0.size() == x1.size());
    if (!QUARNEL_CHECK(x0.size() >= 4) || !paired) return tnl_not_a_number<tnl_matrix_3x3>();

    const tnl_matrix_3x3 C0 = ConditioningUtils::ConditionerFromPoints(x0);
    const tnl_matrix_3x3 C1 = ConditioningUtils::ConditionerFromPoints(x1);
    const auto fit = [&](const auto& weights) {
        DesignMatrix A;
        for (std::size_t i = 0; i < x0.size(); ++i) {
            const tnl_vector_3 from = C0 * tmv_homogenize(x0[i]), to = C1 * tmv_homogenize(x1[i]);
            const tnl_matrix_fixed<2, 3> equations =
                weights(from, to) * tnl_matrix_fixed<2, 3>{{1, 0, -to.x()}, {0, 1, -to.y()}};
            for (int row = 0; row < 2; ++row) {
                A.add(equations.row(row).transpose() * from.transpose());
            }
        }
        return A.nullVector();
    };
    tnl_matrix_3x3 conditioned = fit(UnitWeights);
    // Those weights count the points at the edge of the picture least, which say the most. Samples,
    // of up to seven, need speed instead.
    if (x0.size() > 7) {
        const tnl_matrix_3x3 refined = fit([&](const tnl_vector_3& from, const tnl_vector_3& to) {
            return WeightsUnder(conditioned, from, to);
        });
        if (refined.allFinite()) conditioned = refined;
    }
    const tnl_matrix_3x3 H = C1.inverse() * conditioned * C0;
    return H / (H(2, 2) < 0 ? -H.norm() : H.norm());
}
