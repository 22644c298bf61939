#include "libs/numerics/tnl_polynomial.h"

#include "libs/numerics/tnl_lapack.h"

tnl_vector tnl_polynomial_product(const tnl_vector& p, const tnl_vector& q) {
    tnl_require(p.size() > 0 && q.size() > 0);
    tnl_vector product = tnl_vector::Zero(p.size() + q.size() - 1);
    for (Eigen::Index power = 0; power < p.size(); ++power) {
        product.segment(power, q.size()) += p[power] * q;
    }
    return product;
}

std::vector<std::complex<double>> tnl_polynomial_roots(const tnl_vector& p) {
    const int degree = static_cast<int>(p.size()) - 1;
    tnl_require(degree >= 0 && p[degree] != 0);
    if (degree == 0) return {};

    Eigen::MatrixXd companion = Eigen::MatrixXd::Zero(degree, degree);
    companion.bottomLeftCorner(degree - 1, degree - 1).setIdentity();
    companion.row(0) = -p.head(degree).reverse() / p[degree];
    tnl_require(companion.allFinite());

    tnl_vector real(degree), imaginary(degree), work(4 * degree);
    int info = 0;
    tnl_lapack<double>::geev('N', 'N', degree, companion.data(), degree, real.data(),
                             imaginary.data(), nullptr, 1, nullptr, 1, work.data(), 4 * degree,
                             &info);
    tnl_require(info == 0);

    std::vector<std::complex<double>> roots;
    for (int i = 0; i < degree; ++i) roots.emplace_back(real[i], imaginary[i]);
    return roots;
}
