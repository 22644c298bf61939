/*
 * Checks numerics against outside answers: reference() exchanges matrices with a Python script as
 * text, difference() measures the gap between two results, and centralDifferences() approximates
 * derivatives to compare with analytic ones.
 */
#include "tests/support/numerics/Reference.h"

#include <limits>
#include <sstream>

#include "tests/support/Process.h"

namespace quarnel::test {

std::vector<tnl_matrix> reference(const std::string& function,
                                  const std::vector<tnl_matrix>& arguments) {
    std::ostringstream input;
    // 17 significant digits bring a double back unchanged from its decimal text.
    input.precision(17);
    for (const tnl_matrix& M : arguments) {
        input << M.rows() << ' ' << M.cols();
        for (Eigen::Index k = 0; k < M.size(); ++k) input << ' ' << M(k);
        input << '\n';
    }
    std::istringstream output(
        runPython("tests/support/numerics/reference.py", {function}, input.str()));
    std::vector<tnl_matrix> results;
    // Each result is its shape followed by its entries; reading stops when no further shape can be
    // read.
    for (int rows = 0, cols = 0; output >> rows >> cols;) {
        tnl_matrix& M = results.emplace_back(rows, cols);
        for (Eigen::Index k = 0; k < M.size(); ++k) output >> M(k);
    }
    return results;
}

double difference(const tnl_matrix& a, const tnl_matrix& b) {
    if (a.rows() != b.rows() || a.cols() != b.cols()) {
        // Infinity exceeds whatever finite tolerance a test applies, so a wrong shape fails like a
        // wrong value.
        return std::numeric_limits<double>::infinity();
    }
    return (a - b).cwiseAbs().maxCoeff<Eigen::PropagateNaN>();
}

tnl_matrix centralDifferences(const std::function<tnl_vector(const tnl_vector&)>& f,
                              const tnl_vector& x, double step) {
    // The first call of `f` only gives the number of rows; each column then costs two more.
    tnl_matrix jacobian(f(x).size(), x.size());
    for (Eigen::Index k = 0; k < x.size(); ++k) {
        const tnl_vector offset = step * tnl_vector::Unit(x.size(), k);
        jacobian.col(k) = (f(x + offset) - f(x - offset)) / (2 * step);
    }
    return jacobian;
}

}  // namespace quarnel::test
