/*
 * Projects a camera-space point (x, y, z) through a division distortion and differentiates the
 * result by the point and by kappa. With u = x / z and v = y / z, numerator and denominator are
 * multiplied by z^2, so there is no division by z itself.
 */
#include "libs/bundle/views/tbl_lens_ravell.h"

double tbl_lens_ravell::squared_radius(const tnl_vector_3& point) const {
    return _weights.dot(point.head<2>().cwiseAbs2());
}

double tbl_lens_ravell::divisor(const tnl_vector_3& point) const {
    return point.z() * point.z() + _kappa * squared_radius(point);
}

tnl_vector_2 tbl_lens_ravell::residual(const tnl_vector_3& point,
                                       const tnl_vector_2& observed) const {
    // For weights 1, 1 and kappa 0.5, the point (1, 0, 1) has divisor 1.5 and lands at 2/3. So
    // does (2, 0, 2), with 4 / 6.
    return point.head<2>() * point.z() / divisor(point) - observed;
}

tnl_matrix_fixed<2, 3> tbl_lens_ravell::point_jacobian(const tnl_vector_3& point,
                                                       const tnl_vector_2& /*observed*/) const {
    const double D = divisor(point);
    tnl_matrix_fixed<2, 3> of_numerator;
    of_numerator << point.z(), 0, point.x(), 0, point.z(), point.y();
    const tnl_vector_3 of_divisor =
        2 * tnl_vector_3(_kappa * _weights.x(), _kappa * _weights.y(), 1).cwiseProduct(point);
    const tnl_vector_2 distorted = point.head<2>() * point.z() / D;
    // The quotient rule, with the distorted position standing for numerator over divisor.
    return (of_numerator - distorted * of_divisor.transpose()) / D;
}

void tbl_lens_ravell::lens_jacobian(const tnl_vector_3& point, const tnl_vector_2& /*observed*/,
                                    tnl_matrix& out) const {
    const double D = divisor(point);
    // Kappa occurs only in the divisor, whose derivative by it is the squared radius.
    out = point.head<2>() * (-point.z() * squared_radius(point) / (D * D));
}

void tbl_lens_ravell::get_lens_parameters(tnl_vector_view x) const {
    tnl_require(x.size() == 1);
    x[0] = _kappa;
}

void tbl_lens_ravell::set_lens_parameters(tnl_const_vector_view x) {
    tnl_require(x.size() == 1);
    _kappa = x[0];
}
