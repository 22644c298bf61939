#pragma once

#include "libs/numerics/tnl_matrix.h"

/// Compares a point in camera coordinates with the place where it was observed.
class tbl_lens_model {
public:
    virtual ~tbl_lens_model() = default;

    virtual tnl_vector_2 residual(const tnl_vector_3& point,
                                  const tnl_vector_2& observed) const = 0;
    /// The derivative of the residual by the point.
    virtual tnl_matrix_fixed<2, 3> point_jacobian(const tnl_vector_3& point,
                                                  const tnl_vector_2& observed) const = 0;
    /// The derivative by the free parameters. The lens sizes `out`; a fixed one may leave it alone.
    virtual void lens_jacobian(const tnl_vector_3& point, const tnl_vector_2& observed,
                               tnl_matrix& out) const = 0;

    virtual int n_lens_parameters() const = 0;
    /// Both throw tnl_exception for a vector of the wrong length.
    virtual void get_lens_parameters(tnl_vector_view x) const = 0;
    virtual void set_lens_parameters(tnl_const_vector_view x) = 0;

    /// Lenses have no serial form.
    virtual void serialize() const {}
};
