/*
 * Draws weighted samples around the mean of a state, passes each through pointOf and takes the
 * weighted mean and covariance of the points. The Cholesky factor of the state covariance shapes
 * the offsets, which are either random or a fixed set of 2n + 1 for n dimensions. One sample
 * without a finite point voids the whole result.
 */
#include "core/src/vision/georegistration/geometry/Propagation.h"

#include <vector>

#include "libs/numerics/linear/Cholesky.h"
#include "libs/numerics/tnl_sample_normal.h"

namespace quarnel::vision {
namespace {

constexpr double kLeastVariance = 1e-20;

struct Sample {
    tnl_vector offset;  ///< From the mean.
    double weight;
};

std::vector<Sample> randomSamples(const tnl_matrix& lowerFactor) {
    tnl_sample_normal normal;
    tnl_vector variates(lowerFactor.cols());
    std::vector<Sample> samples;
    for (unsigned int i = 0; i < GeometryUtilities::MONTE_CARLO_SAMPLES; ++i) {
        for (double& variate : variates) variate = normal();
        // Independent variates of variance 1, multiplied by the factor L, have the covariance L *
        // L^T, which is that of the state.
        samples.push_back({lowerFactor * variates, 1.0 / GeometryUtilities::MONTE_CARLO_SAMPLES});
    }
    return samples;
}

/// Those of Julier and Uhlmann's unscented transform, with kappa = 1.
std::vector<Sample> sigmaPoints(const tnl_matrix& lowerFactor) {
    // The weights add up to 1: with 6 dimensions the spread is 7, the centre weighs 1/7 and the 12
    // others 1/14 each.
    const double spread = static_cast<double>(lowerFactor.cols() + 1);
    std::vector<Sample> samples{{tnl_vector::Zero(lowerFactor.rows()), 1 / spread}};
    for (const auto& column : lowerFactor.colwise()) {
        for (const double sign : {1, -1}) {
            samples.push_back({sign * std::sqrt(spread) * column, 0.5 / spread});
        }
    }
    return samples;
}

}  // namespace

std::optional<UncertainPoint> propagate(const tnl_vector& mean, tnl_matrix covariance,
                                        GeometryUtilities::Method method,
                                        const PointOfState& pointOf) {
    // The factorisation needs a positive diagonal, so exactly known entries get a tiny variance.
    // The negated test also catches NaN.
    for (double& variance : covariance.diagonal()) {
        if (!(variance > 0)) variance = kLeastVariance;
    }
    const Cholesky cholesky(covariance);
    if (!cholesky.valid()) return std::nullopt;
    const tnl_matrix lowerFactor = cholesky.U().transpose();
    const std::vector<Sample> samples = method == GeometryUtilities::MONTE_CARLO
                                            ? randomSamples(lowerFactor)
                                            : sigmaPoints(lowerFactor);

    UncertainPoint result{tnl_vector_3::Zero(), tnl_matrix_3x3::Zero()};
    std::vector<tnl_vector_3> points;
    for (const Sample& sample : samples) {
        const std::optional<tnl_vector_3> point = pointOf(mean + sample.offset);
        if (!point || !point->allFinite()) return std::nullopt;
        points.push_back(*point);
        result.mean += sample.weight * *point;
    }
    // This needs a second pass, as deviations count from the finished mean.
    for (std::size_t i = 0; i < points.size(); ++i) {
        const tnl_vector_3 deviation = points[i] - result.mean;
        const tnl_matrix_3x3 square = deviation * deviation.transpose();
        result.covariance += samples[i].weight * square;
    }
    return result;
}

}  // namespace quarnel::vision
