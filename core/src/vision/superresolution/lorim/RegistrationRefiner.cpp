/*
 * Improves the map from the model to the observed image by a few Gauss-Newton steps. Each step
 * linearises the model's brightness around the current sampling positions, solves for a small
 * change of the inverse map, and measures again. The positions and residuals are shared between
 * measuring and solving, so they have to be renewed whenever the map changes.
 */
#include "core/src/vision/superresolution/lorim/RegistrationRefiner.h"

#include <Eigen/LU>

#include "core/src/vision/superresolution/lorim/SparseBicubicImageModel.h"
#include "libs/checks/Check.h"
#include "libs/numerics/tnl_svd.h"

namespace Lorim {
namespace {

constexpr int kSteps = 5;
constexpr int kBorder = 8;

// Keeps 8 pixels away from the border: a width of 100 gives 8 to 92. Below a width of 16 the two
// limits would swap, and the minimum and maximum keep them in order: a width of 10 gives 2 to 8.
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
        // Outliers have no say in the step. The negated comparison drops NaN as well.
        if (!(std::abs(residuals[i]) < threshold)) continue;
        const double x = xs[i], y = ys[i], gx = gradients(i, 0), gy = gradients(i, 1);
        // The derivatives of the model's value by the six entries: the first three move the
        // sampling position in x, the others in y.
        const tnl_vector_fixed<6> row{x * gx, y * gx, gx, x * gy, y * gy, gy};
        normal.noalias() += row * row.transpose();
        pull += row * residuals[i];
    }
    const tnl_vector step = tnl_svd<double>(normal, -kRelativeNoise).solve(pull);
    return tnl_matrix_fixed<2, 3>(step.data());
}

}  // namespace

void RegistrationRefiner::Refine() {
    _initialRms = _finalRms = _inlierPercent = 0;
    if (!QUARNEL_CHECK_AS(_mask.empty() || _mask.bounds() == _observed.bounds(),
                          "m_Mask.empty() || m_Mask.bounds() == m_Observed.bounds()")) {
        return;
    }
    std::vector<int> xs, ys;
    // Chosen once, with the initial map, so that the errors before and after refer to the same
    // pixels.
    SampleLocations(InnerBox(_model), ClosedBox::Of(_observed), _p, _fieldMode, xs, ys);
    if (!_mask.empty()) KeepUsableLocations(_mask, xs, ys);
    if (xs.empty() || _model.empty()) return;

    const tnl_vector model = ModelValues(_model);
    const tnl_vector observed = ObservedValues(_observed, xs, ys);
    std::vector<double> X, Y;
    SparseMatrixRowStorage sampling;
    tnl_vector residuals(observed.size());
    const auto measure = [&] {
        MapLocations(_p, xs, ys, X, Y);
        BicubicSamplingMatrix(_model.width(), _model.height(), X, Y, sampling);
        sampling.mult(model, residuals);
        residuals = observed - residuals;
        // In grey levels. An outlier counts as the threshold at most: with 0.1, residuals of 0.02
        // and 0.5 give 255 * sqrt((0.0004 + 0.01) / 2), about 18.4.
        return 255 * std::sqrt(residuals.array().abs().min(_outlierThreshold).square().mean());
    };

    _finalRms = _initialRms = measure();
    tnl_matrix gradients;
    for (int step = 0; step < kSteps; ++step) {
        BicubicGradients(_model.width(), _model.height(), model, X, Y, gradients);
        tnl_matrix_3x3 toModel = _p.inverse();
        // The change applies to the inverse, since that is the map that places the samples in the
        // model. Its third row stays as it is.
        toModel.topRows<2>() += SolveStep(xs, ys, gradients, residuals, _outlierThreshold);
        const tnl_matrix_3x3 refined = toModel.inverse();
        // Stops with the last invertible map, to which the residuals and `_finalRms` still belong.
        if (!refined.allFinite()) break;
        _p = refined;
        _finalRms = measure();
    }
    _inlierPercent =
        100.0 * (residuals.array().abs() < _outlierThreshold).count() / residuals.size();
}

}  // namespace Lorim
