#pragma once

#include "libs/bundle/tbl_lens_model.h"

/// Radial distortion by division: the ideal point (u, v) is observed at
/// (u, v) / (1 + kappa (a u^2 + b v^2)). Its one parameter is kappa.
class tbl_lens_ravell : public tbl_lens_model {
public:
    tbl_lens_ravell(double a, double b, double kappa) : _weights(a, b), _kappa(kappa) {}

    double kappa() const { return _kappa; }

    tnl_vector_2 residual(const tnl_vector_3& point, const tnl_vector_2& observed) const override;
    tnl_matrix_fixed<2, 3> point_jacobian(const tnl_vector_3& point,
                                          const tnl_vector_2& observed) const override;
    void lens_jacobian(const tnl_vector_3& point, const tnl_vector_2& observed,
                       tnl_matrix& out) const override;

    int n_lens_parameters() const override { return 1; }
    void get_lens_parameters(tnl_vector_view x) const override;
    void set_lens_parameters(tnl_const_vector_view x) override;

private:
    double squared_radius(const tnl_vector_3& point) const;
    double divisor(const tnl_vector_3& point) const;

    tnl_vector_2 _weights;
    double _kappa;
};
