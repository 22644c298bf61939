/*
 * Projects a point given in camera coordinates by dividing x and y by z, subtracts the
 * observation, and gives the 2x3 derivative of that difference.
 */
#pragma once

#include "libs/bundle/tbl_lens_model.h"

/// No distortion and no parameters. A point with z = 0 gives non-finite results.
class tbl_lens_pinhole final : public tbl_lens_model {
public:
    tnl_vector_2 residual(const tnl_vector_3& point, const tnl_vector_2& observed) const override {
        return point.head<2>() / point.z() - observed;
    }

    tnl_matrix_fixed<2, 3> point_jacobian(const tnl_vector_3& point,
                                          const tnl_vector_2& /*observed*/) const override {
        // By the quotient rule x / z changes by -x / z^2 along z: the point (2, 4, 2) gives rows
        // (0.5, 0, -0.5) and (0, 0.5, -1).
        const double s = 1 / point.z();
        tnl_matrix_fixed<2, 3> jacobian;
        jacobian << s, 0, -point.x() * s * s, 0, s, -point.y() * s * s;
        return jacobian;
    }

    void lens_jacobian(const tnl_vector_3&, const tnl_vector_2&, tnl_matrix&) const override {}
    int n_lens_parameters() const override { return 0; }
    void get_lens_parameters(tnl_vector_view) const override {}
    void set_lens_parameters(tnl_const_vector_view) override {}
};
