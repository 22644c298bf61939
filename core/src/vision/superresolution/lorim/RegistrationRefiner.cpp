#include "core/src/vision/superresolution/lorim/RegistrationRefiner.h"

#include <Eigen/LU>

#include "core/src/vision/superresolution/lorim/SparseBicubicImageModel.h"
#include "libs/checks/Check.h"
#include "libs/numerics/tnl_svd.h"

namespace Lorim {
namespace {

constexpr int kSteps = 5;
constexpr int kBorder = 8;

ClosedBox InnerBox(const tic_grey_image& model) {
    const int right = model.width() - kBorder, bottom = model.height() - kBorder;
    return {std::min(right, kBorder), std::min(bottom, kBorder), std::max(right, kBorder),
            std::max(bottom, kBorder)};
}

/// The least-squares change of the first two rows of the map from the observed image to the model.
tnl_matrix_fixed<2, 3> SolveStep(const std::vector<int>& xs, const std::vector<int>& ys,
                                 const tnl_matrix& gradients, const tnl_vector& residuals,
                                 double threshold) {
    // Directions that the texture does not determine hold rounding noise only, and do not move.
    constexpr double kRelativeNoise = 1e-13;
    tnl_matrix_fixed<6, 6> normal = tnl_matrix_fixed<6, 6>::Zero();
    tnl_vector_fixed<6> pull = tnl_vector_fixed<6>::Zero();
    for (int i = 0; i < residuals.size(); ++i) {
        if (!(std::abs(residuals[i]) < threshold)) continue;
        const double x = xs[i], y = ys[i], gx = gradients(i, 0), gy = gradients(i, 1);
        const tnl_vector_fixed<6> row{x * gx, y * gx, gx, x * gy, y * gy, gy};
        normal.noalias() += row * row.transpose();
        pull += row * residuals[i];
    }
    const tnl_vector step = tnl_svd<double>(normal, -kRelativeNoise).solve(pull);
    return tnl_matrix_fixed<2, 3>(step.data());
}

}  // namespace

void RegistrationRefiner::Refine() {
    m_InitialRms = m_FinalRms = m_InlierPercent = 0;
    if (!QUARNEL_CHECK(m_Mask.empty() || m_Mask.bounds() == m_Observed.bounds())) return;
    std::vector<int> xs, ys;
    SampleLocations(InnerBox(m_Model), ClosedBox::Of(m_Observed), m_P, m_FieldMode, xs, ys);
    if (!m_Mask.empty()) KeepUsableLocations(m_Mask, xs, ys);
    if (xs.empty() || m_Model.empty()) return;

    const tnl_vector model = ModelValues(m_Model);
    const tnl_vector observed = ObservedValues(m_Observed, xs, ys);
    std::vector<double> X, Y;
    SparseMatrixRowStorage sampling;
    tnl_vector residuals(observed.size());
    const auto measure = [&] {
        MapLocations(m_P, xs, ys, X, Y);
        BicubicSamplingMatrix(m_Model.width(), m_Model.height(), X, Y, sampling);
        sampling.mult(model, residuals);
        residuals = observed - residuals;
        return 255 * std::sqrt(residuals.array().abs().min(m_OutlierThreshold).square().mean());
    };

    m_FinalRms = m_InitialRms = measure();
    tnl_matrix gradients;
    for (int step = 0; step < kSteps; ++step) {
        BicubicGradients(m_Model.width(), m_Model.height(), model, X, Y, gradients);
        tnl_matrix_3x3 toModel = m_P.inverse();
        toModel.topRows<2>() += SolveStep(xs, ys, gradients, residuals, m_OutlierThreshold);
        const tnl_matrix_3x3 refined = toModel.inverse();
        if (!refined.allFinite()) break;
        m_P = refined;
        m_FinalRms = measure();
    }
    m_InlierPercent =
        100.0 * (residuals.array().abs() < m_OutlierThreshold).count() / residuals.size();
}

}  // namespace Lorim
