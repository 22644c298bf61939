#include "libs/multiview/tmv_radial_div_uu.h"

#include <cmath>

namespace {

double offset_from(double centre, double coordinate) {
    return std::abs(coordinate - centre) < 1e-8 ? 0 : coordinate - centre;
}

}  // namespace

void tmv_radial_div_uu::set(double cx, double cy, double k, double W, double Hh, double sx,
                            double sy) {
    _cx = cx;
    _cy = cy;
    _kA = k / (W * W);
    _kB = k * sy * sy / (sx * sx * Hh * Hh);
}

void tmv_radial_div_uu::set_from_lens(const tmv_radial_lens& lens) {
    set(lens.cx, lens.cy, lens.k, lens.width, lens.height, lens.sx, lens.sy);
}

bool tmv_radial_div_uu::undistort(double x, double y, double& out_x, double& out_y) const {
    const double dx = offset_from(_cx, x);
    const double dy = dx == 0 ? offset_from(_cy, y) : y - _cy;
    const double discriminant = 1 - 4 * k_rho2(dx, dy);
    if (!(discriminant >= 0)) return false;
    // The root of k rho^2 s^2 - s + 1 that tends to 1 with k, in the form that does not cancel.
    const double s = 2 / (1 + std::sqrt(discriminant));
    out_x = _cx + s * dx;
    out_y = _cy + s * dy;
    return true;
}

bool tmv_radial_div_uu::distort(double x, double y, double& out_x, double& out_y) const {
    const double dx = x - _cx, dy = y - _cy;
    const double d = k_rho2(dx, dy);
    // From 1 on the lens would fold the picture back, and show the point among others.
    if (!(d >= -0.999 && d <= 1)) return false;
    out_x = _cx + dx / (1 + d);
    out_y = _cy + dy / (1 + d);
    return true;
}
