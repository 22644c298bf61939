#include "libs/multiview/tmv_optimal_correction.h"

#include <Eigen/Geometry>
#include <cmath>
#include <limits>

#include "libs/multiview/tmv_epipolar.h"
#include "libs/numerics/tnl_polynomial.h"

namespace {

constexpr double kNoCost = std::numeric_limits<double>::max();

double square(double value) {
    return value * value;
}

/// Image coordinates in which the observation is the origin and the epipole is (1, 0, f).
struct local_frame {
    local_frame(const tnl_vector_3& observed, const tnl_vector_3& epipole) {
        const tnl_vector_2 origin = observed.hnormalized();
        const tnl_vector_2 towards = epipole.head<2>() - origin * epipole.z();
        const tnl_vector_2 axis = towards / towards.norm();
        f = epipole.z() / towards.norm();
        to_image << axis.x(), -axis.y(), origin.x(), axis.y(), axis.x(), origin.y(), 0, 0, 1;
    }

    /// The image point on `line` that is nearest to the observation.
    tnl_vector_3 nearest_on(const tnl_vector_3& line) const {
        return to_image * tnl_vector_3(-line.x() * line.z(), -line.y() * line.z(),
                                       line.head<2>().squaredNorm());
    }

    double f;
    tnl_matrix_3x3 to_image;
};

/// The pairs of corresponding epipolar lines, in the two local frames.
struct pencil {
    double f1, f2, a, b, c, d;

    double cost(double t) const { return tmv_optimal_correction_cost(f1, f2, a, b, c, d, t); }

    /// The polynomial in t / `unit` whose roots are the stationary points of the cost.
    tnl_vector stationary_points(double unit) const {
        const auto times = tnl_polynomial_product;
        const tnl_vector first = tnl_vector_2(b, a * unit);
        const tnl_vector second = tnl_vector_2(d, c * unit);
        const tnl_vector norm1 = tnl_vector_3(1, 0, square(f1 * unit));
        const tnl_vector norm2 = times(first, first) + square(f2) * times(second, second);
        tnl_vector g = -(a * d - b * c) * times(times(norm1, norm1), times(first, second));
        g.segment(1, 5) += unit * times(norm2, norm2);
        return g;
    }
};

/// Without the leading coefficients that are negligible beside the largest; empty when degenerate.
tnl_vector significant_part(const tnl_vector& g) {
    if (!g.allFinite()) return {};
    const double negligible = 1e-14 * g.cwiseAbs().maxCoeff();
    Eigen::Index size = g.size();
    while (size > 0 && std::abs(g[size - 1]) <= negligible) --size;
    return g.head(size);
}

}  // namespace

tmv_epipolar_geometry::tmv_epipolar_geometry(const tnl_matrix_3x3& fundamental) : F(fundamental) {
    const double total = F.cwiseAbs().sum();
    if (total > 0) F /= total;
    tmv_epipoles(F, e1, e2);
}

double tmv_optimal_correction(const tmv_epipolar_geometry& geometry, const tnl_vector_3& x1,
                              const tnl_vector_3& x2, tnl_vector_3& corrected1,
                              tnl_vector_3& corrected2) {
    const local_frame first(x1, geometry.e1);
    const local_frame second(x2, geometry.e2);
    const tnl_matrix_3x3 F = second.to_image.transpose() * geometry.F * first.to_image;
    const pencil lines{first.f, second.f, F(1, 1), F(1, 2), F(2, 1), F(2, 2)};

    // Measuring t in the pair's own epipolar error makes the polynomial free of the image's scale.
    const double error = std::sqrt(lines.cost(0));
    const double unit = std::isnormal(error) ? error : 1.0;
    const tnl_vector g = significant_part(lines.stationary_points(unit));
    if (g.size() == 0) {
        corrected1 = x1;
        corrected2 = x2;
        return kNoCost;
    }

    // The parameter is the ratio of `best`, so that (1, 0) stands for infinity. Any real t is a
    // fair candidate, which spares us a threshold on the imaginary parts.
    tnl_vector_2 best(1, 0);
    double least = tmv_optimal_correction_cost_at_infinity(lines.f1, lines.f2, lines.a, lines.c);
    if (std::isnan(least)) least = kNoCost;
    auto roots = tnl_polynomial_roots(g);
    roots.emplace_back(0.0);
    for (const auto& root : roots) {
        const double t = unit * root.real();
        if (lines.cost(t) < least) {
            least = lines.cost(t);
            best = {t, 1};
        }
    }

    const tnl_vector_2 mapped = F.bottomRightCorner<2, 2>() * best;
    corrected1 = first.nearest_on({best.x() * lines.f1, best.y(), -best.x()});
    corrected2 = second.nearest_on({-lines.f2 * mapped.y(), mapped.x(), mapped.y()});
    return least;
}

double tmv_optimal_correction(const tnl_matrix_3x3& F, tnl_vector_3& x1, tnl_vector_3& x2) {
    return tmv_optimal_correction(tmv_epipolar_geometry(F), x1, x2, x1, x2);
}

double tmv_optimal_correction_cost(double f1, double f2, double a, double b, double c, double d,
                                   double t) {
    return square(t) / (1 + square(f1 * t)) +
           square(c * t + d) / (square(a * t + b) + square(f2 * (c * t + d)));
}

double tmv_optimal_correction_cost_at_infinity(double f1, double f2, double a, double c) {
    if (std::abs(f1) < 1e-8) return kNoCost;
    return 1 / square(f1) + square(c) / (square(a) + square(f2 * c));
}
