#pragma once

#include "libs/multiview/tmv_sampson_metrics.h"

// How well a fundamental matrix, x1^T F x0 = 0, fits a correspondence.
namespace MultiView {

/// The squared geometric distance from the constraint, to first order.
class EpipolarSampsonDistance {
public:
    explicit EpipolarSampsonDistance(const tnl_matrix_3x3& F) : m_metric(F) {}

    double operator()(const tnl_vector_2& x0, const tnl_vector_2& x1) const {
        return m_metric.error(tmv_homogenize(x0), tmv_homogenize(x1));
    }

private:
    tmv_F_sampson_metric m_metric;
};

/// As HomographyInlierThreshold, for this distance's one degree of freedom.
double EpipolarInlierThreshold(double confidenceFrac, double sigma);

}  // namespace MultiView
