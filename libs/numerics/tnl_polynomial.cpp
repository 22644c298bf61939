/*
 * Multiplies polynomials, and finds their complex roots as the eigenvalues of a companion matrix.
 * The throwing form of tnl_polynomial_roots sizes the result and leaves the work to the other,
 * which reports failure as false. That one takes its scratch space as a single block.
 */
#include "libs/numerics/tnl_polynomial.h"

#include <boost/container/small_vector.hpp>

#include "libs/numerics/tnl_lapack.h"

tnl_vector tnl_polynomial_product(const tnl_vector& p, const tnl_vector& q) {
    tnl_require(p.size() > 0 && q.size() > 0);
    tnl_vector product = tnl_vector::Zero(p.size() + q.size() - 1);
    for (Eigen::Index power = 0; power < p.size(); ++power) {
        // For {1, 2} and {3, 1} the passes leave {3, 1, 0} and then {3, 7, 2}.
        product.segment(power, q.size()) += p[power] * q;
    }
    return product;
}

std::vector<std::complex<double>> tnl_polynomial_roots(const tnl_vector& p) {
    tnl_require(p.size() > 0);
    std::vector<std::complex<double>> roots(p.size() - 1);
    tnl_require(tnl_polynomial_roots(p, roots));
    return roots;
}

bool tnl_polynomial_roots(tnl_const_vector_view p, std::span<std::complex<double>> roots) {
    const int degree = static_cast<int>(roots.size());
    if (p.size() != degree + 1 || p[degree] == 0) return false;
    if (degree == 0) return true;

    // The companion matrix, the two parts of its eigenvalues, and four columns for LAPACK.
    boost::container::small_vector<double, 10 * (10 + 6)> storage(degree * (degree + 6), 0.0);
    auto columns = Eigen::MatrixXd::Map(storage.data(), degree, degree + 6);
    auto companion = columns.leftCols(degree);
    auto real = columns.col(degree), imaginary = columns.col(degree + 1);
    companion.bottomLeftCorner(degree - 1, degree - 1).setIdentity();
    // For {6, -5, 1} this row is {5, -6}, above {1, 0}, and the eigenvalues are 2 and 3.
    companion.row(0) = -p.head(degree).reverse() / p[degree];
    // A leading coefficient that is NaN, or so small that the quotients overflow, is caught here.
    if (!companion.allFinite()) return false;

    int info = 0;
    tnl_lapack<double>::geev('N', 'N', degree, companion.data(), degree, real.data(),
                             imaginary.data(), nullptr, 1, nullptr, 1,
                             columns.col(degree + 2).data(), 4 * degree, &info);
    for (int i = 0; i < degree; ++i) roots[i] = {real[i], imaginary[i]};
    return info == 0;
}
