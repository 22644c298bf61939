#include "libs/numerics/least_squares/tnl_levenberg_marquardt.h"

#include <algorithm>
#include <cmath>
#include <unsupported/Eigen/NonLinearOptimization>

namespace {

constexpr int kEvaluationsPerUnknown = 400;
/// An unknown that is zero but for rounding gets the step of one this small beside the largest.
constexpr double kLeastRelativeSize = 1e-2;

/// A function in the form that Eigen's minimiser calls.
struct differenced_function {
    tnl_least_squares_function& function;
    double relative_step;
    /// The latest residuals. Derivatives are asked for at the same place: where the search begins,
    /// or where an accepted step has just led.
    tnl_vector here = {};

    int values() const { return function.n_residuals(); }

    int operator()(const tnl_vector& x, tnl_vector& residuals) {
        function.f(x, residuals);
        here = residuals;
        return 0;
    }

    /// Returns the evaluations to count, or a negative number to stop.
    int df(const tnl_vector& x, Eigen::MatrixXd& jacobian) {
        if (function.df(x, jacobian)) return 0;
        tnl_vector there(values()), moved = x;
        const double least_size = kLeastRelativeSize * x.cwiseAbs().maxCoeff();
        for (Eigen::Index k = 0; k < x.size(); ++k) {
            const double size = std::max(std::abs(x[k]), least_size);
            const double step = relative_step * (size > 0 ? size : 1);
            moved[k] += step;
            function.f(moved, there);
            jacobian.col(k) = (there - here) / step;
            moved[k] = x[k];
        }
        return jacobian.allFinite() ? function.n_unknowns() : -1;
    }
};

}  // namespace

bool tnl_levenberg_marquardt::minimize(tnl_least_squares_function& function, tnl_vector& x) const {
    const int n = function.n_unknowns();
    if (n < 1 || x.size() != n || function.n_residuals() < n) return false;

    differenced_function differenced{function, std::sqrt(std::max(epsfcn, 0x1p-52))};
    Eigen::LevenbergMarquardt<differenced_function> minimiser(differenced);
    minimiser.parameters.ftol = ftol;
    minimiser.parameters.xtol = xtol;
    minimiser.parameters.gtol = gtol;
    minimiser.parameters.maxfev =
        max_evaluations > 0 ? max_evaluations : kEvaluationsPerUnknown * n;
    const auto status = minimiser.minimize(x);
    return status >= Eigen::LevenbergMarquardtSpace::RelativeReductionTooSmall &&
           status <= Eigen::LevenbergMarquardtSpace::CosinusTooSmall;
}
