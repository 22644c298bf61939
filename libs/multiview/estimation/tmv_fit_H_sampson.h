#pragma once

#include "libs/multiview/tmv_sampson_metrics.h"
#include "libs/numerics/least_squares/tnl_levenberg_marquardt.h"

/// Minimises the summed Sampson error of `points2` ~ H `points1`, starting from `H`. False, with
/// `H` unchanged, for unequal lists and when the minimiser does not converge.
bool tmv_fit_H_sampson(tmv_homogeneous_points points1, tmv_homogeneous_points points2,
                       tnl_matrix_3x3& H);
/// The same, with the caller's conditioning of either list.
bool tmv_fit_H_sampson_conditioned(tmv_homogeneous_points points1, tmv_homogeneous_points points2,
                                   const tnl_matrix_3x3& T1, const tnl_matrix_3x3& T2,
                                   tnl_matrix_3x3& H);

/// A homography as the nine entries of T2 H T1^-1, row by row.
class tmv_H_parameterization {
public:
    /// Throws tnl_exception unless both are finite.
    tmv_H_parameterization(const tnl_matrix_3x3& T1, const tnl_matrix_3x3& T2);
    virtual ~tmv_H_parameterization() = default;

    /// `x` gets unit length.
    virtual void to_parameters(const tnl_matrix_3x3& H, tnl_vector& x) const;
    virtual void from_parameters(const tnl_vector& x, tnl_matrix_3x3& H) const;
    virtual int parameter_count() const { return 9; }

private:
    tnl_matrix_3x3 _T1;
    tnl_matrix_3x3 _T2;
    tnl_matrix_3x3 _T1_inverse;
    tnl_matrix_3x3 _T2_inverse;
};

/// The metric's correction of each correspondence, and last |x| - 1, which fixes the scale.
template <class Metric>
class tmv_H_cost_function : public tnl_least_squares_function {
public:
    /// All three are borrowed. Throws tnl_exception for unequal lists.
    tmv_H_cost_function(tmv_homogeneous_points points1, tmv_homogeneous_points points2,
                        const tmv_H_parameterization& parameterization)
        : tnl_least_squares_function(parameterization.parameter_count(),
                                     4 * static_cast<int>(points1.size()) + 1),
          _points1(points1),
          _points2(points2),
          _parameterization(parameterization) {
        tnl_require(points1.size() == points2.size());
    }

    void f(const tnl_vector& x, tnl_vector& residuals) override {
        tnl_matrix_3x3 H;
        _parameterization.from_parameters(x, H);
        const Metric metric(H);
        for (std::size_t i = 0; i < _points1.size(); ++i) {
            residuals.segment<4>(4 * i) = metric.correction(_points1[i], _points2[i]);
        }
        residuals[n_residuals() - 1] = x.norm() - 1;
    }

private:
    tmv_homogeneous_points _points1;
    tmv_homogeneous_points _points2;
    const tmv_H_parameterization& _parameterization;
};
