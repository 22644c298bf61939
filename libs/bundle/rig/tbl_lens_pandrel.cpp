/*
 * Computes the residuals of radially distorted lenses and their derivatives by the point and by
 * the lens parameters. Each correction is built from the observation alone, so it is a constant
 * when the point moves, and the point derivative is that of a plain pinhole. The pixel lenses keep
 * five values in a fixed order; their full Jacobian has a column for each, and the shared base
 * class picks the columns that are free.
 */
#include "libs/bundle/rig/tbl_lens_pandrel.h"

#include <algorithm>

namespace {

/// The radial correction at an offset from the centre of distortion.
struct correction {
    // For the offset (0.6, 0.8), k1 = 0.1 and k2 = 0.01, radius2 is 1, the factor 1.11 and the
    // slope 0.12. The slope is the derivative of the factor by radius2.
    correction(const tnl_vector_2& from_centre, double k1, double k2)
        : offset(from_centre),
          radius2(offset.squaredNorm()),
          factor(1 + (k1 + k2 * radius2) * radius2),
          slope(k1 + 2 * k2 * radius2) {}

    /// The derivative of the factor by cx, cy, k1 and k2.
    tnl_matrix_fixed<1, 4> gradient() const {
        // Moving the centre by +1 moves the offset by -1, hence the minus signs.
        return {-2 * slope * offset.x(), -2 * slope * offset.y(), radius2, radius2 * radius2};
    }

    // The initialisers read the members above their own, so this order of declaration must stay.
    tnl_vector_2 offset;
    double radius2;
    double factor;
    double slope;
};

/// The pinhole projection, times `focal` and over `divisor`.
tnl_vector_2 project(const tnl_vector_3& point, const tnl_vector_2& focal, double divisor) {
    return focal.cwiseProduct(point.head<2>()) / (divisor * point.z());
}

// The derivative of project by the point, with the divisor held constant. The last column comes
// from the depth in the denominator.
tnl_matrix_fixed<2, 3> project_jacobian(const tnl_vector_3& point, const tnl_vector_2& focal,
                                        double divisor) {
    const tnl_vector_2 scale = focal / (divisor * point.z());
    const tnl_vector_2 by_depth = -scale.cwiseProduct(point.head<2>()) / point.z();
    tnl_matrix_fixed<2, 3> jacobian;
    jacobian << scale.x(), 0, by_depth.x(), 0, scale.y(), by_depth.y();
    return jacobian;
}

}  // namespace

tnl_vector_2 tbl_lens_pandrel::residual(const tnl_vector_3& point,
                                        const tnl_vector_2& observed) const {
    return project(point, {1, 1}, correction(observed, _k1, _k2).factor) - observed;
}

tnl_matrix_fixed<2, 3> tbl_lens_pandrel::point_jacobian(const tnl_vector_3& point,
                                                        const tnl_vector_2& observed) const {
    return project_jacobian(point, {1, 1}, correction(observed, _k1, _k2).factor);
}

void tbl_lens_pandrel::lens_jacobian(const tnl_vector_3& point, const tnl_vector_2& observed,
                                     tnl_matrix& out) const {
    const correction s(observed, _k1, _k2);
    // The derivative of 1 / s is -1 / s^2 times that of s, so projecting with s squared as the
    // divisor gives the first factor. The tail drops the centre, which is not a parameter here.
    out = -project(point, {1, 1}, s.factor * s.factor) * s.gradient().tail<2>();
}

void tbl_lens_pandrel::get_lens_parameters(tnl_vector_view x) const {
    if (_fixed) return;
    tnl_require(x.size() >= 2);
    x[0] = _k1;
    x[1] = _k2;
}

void tbl_lens_pandrel::set_lens_parameters(tnl_const_vector_view x) {
    if (_fixed) return;
    tnl_require(x.size() >= 2);
    _k1 = x[0];
    _k2 = x[1];
}

// The scale of K cancels in the aspect and is divided out of the rest. A fixed lens returns early,
// so it has no free values and no surplus, whatever n_radial is.
tbl_lens_pandrel_pixels::tbl_lens_pandrel_pixels(const tnl_matrix_3x3& K, double k1, double k2,
                                                 bool fixed, int n_radial,
                                                 bool free_principal_point, bool free_focal_length)
    : _K(K / K(2, 2)), _aspect(K(1, 1) / K(0, 0)), _values(_K(0, 0), _K(0, 2), _K(1, 2), k1, k2) {
    if (fixed) return;
    // The order of these insertions is the order of the parameter vector. A free focal length with
    // n_radial = 1 gives {focal, radial_1}, so x[1] is k1.
    if (free_focal_length) _free.push_back(focal);
    if (free_principal_point) _free.insert(_free.end(), {centre_x, centre_y});
    if (n_radial >= 1) _free.push_back(radial_1);
    if (n_radial >= 2) _free.push_back(radial_2);
    // With n_radial = 4 the surplus is 2, which n_lens_parameters counts and the functions that
    // use the parameters refuse.
    _surplus = std::max(n_radial, 2) - 2;
}

tnl_matrix_3x3 tbl_lens_pandrel_pixels::K() const {
    // Starting from the stored matrix keeps the entries that are no parameters, such as the skew.
    tnl_matrix_3x3 current = _K;
    current.diagonal().head<2>() = f() * aspect();
    // This takes cx and cy together, which relies on their being neighbours in the enum.
    current.col(2).head<2>() = _values.segment<2>(centre_x);
    return current;
}

void tbl_lens_pandrel_pixels::lens_jacobian(const tnl_vector_3& point, const tnl_vector_2& observed,
                                            tnl_matrix& out) const {
    tnl_require(_surplus == 0);
    // With nothing free, the output keeps its former size and contents.
    if (_free.empty()) return;
    const tnl_matrix_fixed<2, 5> full = full_jacobian(point, observed);
    out.resize(2, n_lens_parameters());
    for (int k = 0; k < out.cols(); ++k) out.col(k) = full.col(_free[k]);
}

void tbl_lens_pandrel_pixels::get_lens_parameters(tnl_vector_view x) const {
    tnl_require(_surplus == 0 && x.size() == n_lens_parameters());
    for (int k = 0; k < x.size(); ++k) x[k] = _values[_free[k]];
}

void tbl_lens_pandrel_pixels::set_lens_parameters(tnl_const_vector_view x) {
    tnl_require(_surplus == 0 && x.size() == n_lens_parameters());
    for (int k = 0; k < x.size(); ++k) _values[_free[k]] = x[k];
}

tnl_vector_2 tbl_lens_pandrel_K::residual(const tnl_vector_3& point,
                                          const tnl_vector_2& observed) const {
    const correction s(centred(observed), k1(), k2());
    // The principal point is subtracted on both sides, so neither the projection nor the offset
    // contains it.
    return project(point, f() * aspect(), s.factor) - s.offset;
}

tnl_matrix_fixed<2, 3> tbl_lens_pandrel_K::point_jacobian(const tnl_vector_3& point,
                                                          const tnl_vector_2& observed) const {
    const correction s(centred(observed), k1(), k2());
    return project_jacobian(point, f() * aspect(), s.factor);
}

tnl_matrix_fixed<2, 5> tbl_lens_pandrel_K::full_jacobian(const tnl_vector_3& point,
                                                         const tnl_vector_2& observed) const {
    const correction s(centred(observed), k1(), k2());
    const tnl_vector_2 by_focal = project(point, aspect(), s.factor);
    tnl_matrix_fixed<2, 5> jacobian;
    // The projection is linear in f, so its derivative by f is the projection at f = 1. The other
    // columns follow from its being proportional to 1 / s.
    jacobian << by_focal, -f() / s.factor * by_focal * s.gradient();
    // The residual subtracts the offset, which itself subtracts the centre, so the centre also
    // enters directly with +1.
    jacobian.middleCols<2>(1) += tnl_matrix_2x2::Identity();
    return jacobian;
}

tnl_vector_2 tbl_lens_pandrel_K_raw_rescaling::residual(const tnl_vector_3& point,
                                                        const tnl_vector_2& observed) const {
    const correction s(centred(observed), k1(), k2());
    return project(point, {f(), f()}, 1) - s.factor * s.offset;
}

tnl_matrix_fixed<2, 3> tbl_lens_pandrel_K_raw_rescaling::point_jacobian(
    const tnl_vector_3& point, const tnl_vector_2& /*observed*/) const {
    // The correction scales only the observed side, so the point derivative needs no observation.
    return project_jacobian(point, {f(), f()}, 1);
}

tnl_matrix_fixed<2, 5> tbl_lens_pandrel_K_raw_rescaling::full_jacobian(
    const tnl_vector_3& point, const tnl_vector_2& observed) const {
    const correction s(centred(observed), k1(), k2());
    tnl_matrix_fixed<2, 5> jacobian;
    jacobian << project(point, {1, 1}, 1), -s.offset * s.gradient();
    // By the product rule, the centre acts through s in the line above and through the offset
    // here, where s multiplies it.
    jacobian.middleCols<2>(1) += s.factor * tnl_matrix_2x2::Identity();
    return jacobian;
}
