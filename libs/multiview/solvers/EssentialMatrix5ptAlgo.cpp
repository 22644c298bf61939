#include "libs/multiview/solvers/EssentialMatrix5ptAlgo.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <array>
#include <boost/container/static_vector.hpp>
#include <cmath>
#include <functional>
#include <numbers>
#include <optional>
#include <string_view>

#include "libs/checks/Check.h"
#include "libs/multiview/geometry/CameraUtils.h"
#include "libs/multiview/solvers/DesignMatrix.h"
#include "libs/numerics/linear/SVD.h"
#include "libs/numerics/tnl_lapack.h"
#include "libs/numerics/tnl_solve_3x3.h"

namespace EssentialMatrix5ptAlgo {
namespace {

/// X, Y, Z and W of E = x X + y Y + z Z + W.
using Basis = std::array<tnl_matrix_3x3, 4>;
using Constraints = tnl_matrix_fixed<10, 20>;

/// The monomials of the constraints' columns.
constexpr std::array<std::string_view, 20> kConstraintOrder = {
    "xxx", "yyy", "xxy", "xyy", "xxz", "xx1", "yyz", "yy1", "xyz", "xy1",
    "xzz", "xz1", "x11", "yzz", "yz1", "y11", "zzz", "zz1", "z11", "111"};

/// The three factors of each column's monomial, with x, y, z and 1 numbered 0 to 3.
constexpr auto kVariablesOf = [] {
    std::array<std::array<std::size_t, 3>, 20> variables{};
    for (int column = 0; column < 20; ++column) {
        for (int i = 0; i < 3; ++i) {
            variables[column][i] = std::string_view("xyz1").find(kConstraintOrder[column][i]);
        }
    }
    return variables;
}();

/// The column of the product of three variables, in any order.
constexpr auto kColumnOf = [] {
    std::array<std::array<std::array<int, 4>, 4>, 4> columns{};
    for (int column = 0; column < 20; ++column) {
        auto v = kVariablesOf[column];
        do {
            columns[v[0]][v[1]][v[2]] = column;
        } while (std::next_permutation(v.begin(), v.end()));
    }
    return columns;
}();

/// The column of each monomial, in lexicographic order.
constexpr auto kProductOrder = [] {
    std::array<int, 20> columns{};
    auto next = columns.begin();
    for (int i = 0; i < 4; ++i) {
        for (int j = i; j < 4; ++j) {
            for (int k = j; k < 4; ++k) *next++ = kColumnOf[i][j][k];
        }
    }
    return columns;
}();

void Rotate(tnl_matrix_3x3& A, tnl_matrix_3x3& B, const tnl_vector_2& direction) {
    const tnl_vector_2 unit = direction.normalized();
    const tnl_matrix_3x3 turned = unit.x() * A - unit.y() * B;
    B = unit.x() * B + unit.y() * A;
    A = turned;
}

Basis LinearSolutions(tmv_points_2d x0, tmv_points_2d x1, const tnl_matrix_3x3& K0,
                      const tnl_matrix_3x3& K1) {
    const tnl_matrix_3x3 inverse0 = K0.inverse(), inverse1 = K1.inverse();
    DesignMatrix A;
    for (int i = 0; i < 5; ++i) {
        A.addEpipolar(inverse0 * tmv_homogenize(x0[i]), inverse1 * tmv_homogenize(x1[i]));
    }
    Basis basis;
    A.nullSpace(basis);
    // A solution without a share of W cannot be found, and simple motions would often have none.
    Rotate(basis[2], basis[3], {0.71, 0.7});
    Rotate(basis[1], basis[2], {0.25, 0.97});
    Rotate(basis[0], basis[1], {-0.98, 0.21});
    return basis;
}

/// 2 E E^T E - tr(E E^T) E = 0 and det E = 0, multiplied out over the basis.
Constraints CubicConstraints(const Basis& basis) {
    Constraints constraints = Constraints::Zero();
    for (int i = 0; i < 4; ++i) {
        for (int j = 0; j < 4; ++j) {
            const tnl_matrix_3x3 gram = basis[i] * basis[j].transpose();
            const tnl_vector_3 cofactors = basis[i].row(0).cross(basis[j].row(1));
            for (int k = 0; k < 4; ++k) {
                const tnl_matrix_3x3 term = 2 * gram * basis[k] - gram.trace() * basis[k];
                auto column = constraints.col(kColumnOf[i][j][k]);
                column.head<9>() += tnl_vector_fixed<9>::Map(term.data());
                column[9] += cofactors.dot(basis[k].row(2));
            }
        }
    }
    return constraints;
}

/// The columns of the monomials with a factor of 1, or of those without.
constexpr std::array<int, 10> ColumnsBelowDegreeThree(bool wanted) {
    std::array<int, 10> columns{};
    auto next = columns.begin();
    for (int column = 0; column < 20; ++column) {
        if ((kVariablesOf[column].back() == 3) == wanted) *next++ = column;
    }
    return columns;
}
constexpr std::array kLower = ColumnsBelowDegreeThree(true);
constexpr std::array kCubic = ColumnsBelowDegreeThree(false);

/// 10 when `column` is not among `columns`.
constexpr int PlaceAmong(const std::array<int, 10>& columns, int column) {
    return static_cast<int>(std::ranges::find(columns, column) - columns.begin());
}

using Solutions = boost::container::static_vector<tnl_vector_4, 10>;

/// All real (x, y, z, 1); none for degenerate constraints. Under these, multiplying by z maps the
/// lower monomials linearly onto themselves, and their values are its eigenvectors (Stewenius,
/// Engels and Nister, "Recent developments on direct relative orientation", 2006). Nister's
/// polynomial of the tenth degree would lose the solutions of short baselines in its rounding.
std::optional<Solutions> Solve(const Constraints& constraints) {
    using Square = tnl_matrix_fixed<10, 10>;
    const Square cubicByLower = -Eigen::PartialPivLU<Square>(constraints(Eigen::all, kCubic))
                                     .solve(constraints(Eigen::all, kLower));
    Eigen::Matrix<double, 10, 10> timesZ;
    for (int row = 0; row < 10; ++row) {
        const auto& variables = kVariablesOf[kLower[row]];
        const int product = kColumnOf[variables[0]][variables[1]][2];
        const int cubic = PlaceAmong(kCubic, product);
        if (cubic < 10) {
            timesZ.row(row) = cubicByLower.row(cubic);
        } else {
            timesZ.row(row) = tnl_vector_fixed<10>::Unit(PlaceAmong(kLower, product));
        }
    }
    if (!timesZ.allFinite()) return std::nullopt;

    tnl_vector_fixed<10> real, imaginary;
    Eigen::Matrix<double, 10, 10> values;
    std::array<double, 80> work;
    int info = 0;
    tnl_lapack<double>::geev('N', 'V', 10, timesZ.data(), 10, real.data(), imaginary.data(),
                             nullptr, 1, values.data(), 10, work.data(), work.size(), &info);
    if (info != 0) return std::nullopt;

    Solutions solutions;
    for (int i = 0; i < 10; ++i) {
        if (imaginary[i] != 0) continue;
        tnl_vector_4& v = solutions.emplace_back();
        for (int k = 0; k < 4; ++k) v[k] = values(PlaceAmong(kLower, kColumnOf[k][3][3]), i);
        v /= v.w();
    }
    return solutions;
}

/// Gauss-Newton steps on the constraints, for the digits that short baselines cost.
tnl_vector_4 Polished(tnl_vector_4 v, const Constraints& constraints) {
    tnl_vector_4 best = v;
    double leastMisfit = HUGE_VAL;
    for (int step = 0; step < 3; ++step) {
        tnl_matrix_fixed<20, 4> slopes = tnl_matrix_fixed<20, 4>::Zero();
        for (int column = 0; column < 20; ++column) {
            const auto [i, j, k] = kVariablesOf[column];
            slopes(column, i) += v[j] * v[k];
            slopes(column, j) += v[i] * v[k];
            slopes(column, k) += v[i] * v[j];
        }
        const tnl_matrix_fixed<10, 4> gradients = constraints.lazyProduct(slopes);
        const tnl_vector_fixed<10> misfit = gradients * v / 3;  // by Euler's theorem
        if (!(misfit.norm() < leastMisfit)) break;
        leastMisfit = misfit.norm();
        best = v;
        const auto J = gradients.leftCols<3>();
        v.head<3>() -= tnl_solve_3x3(J.transpose().lazyProduct(J), J.transpose() * misfit);
    }
    return best;
}

/// For the point on the ray of `x0` in [I | 0] that `P` sees closest to `x1`. One coordinate of
/// `x1` would not do: motion along the other leaves it the same at every depth.
bool IsInFrontOfBoth(const tmv_camera& P, const tnl_vector_2& x0, const tnl_vector_2& x1) {
    const tnl_vector_3 ray = tmv_homogenize(x0);
    const tnl_vector_3 seen = tmv_homogenize(x1);
    const tnl_vector_3 perDepth = seen.cross(P.leftCols<3>() * ray);
    const double depth = -perDepth.dot(seen.cross(P.col(3))) / perDepth.squaredNorm();
    return depth > 0 && CameraUtils::IsInFront(P, tmv_homogenize(tnl_vector_3(depth * ray)));
}

}  // namespace

bool ComputeE(tmv_points_2d x0, tmv_points_2d x1, const tnl_matrix_3x3& K0,
              const tnl_matrix_3x3& K1, std::vector<tnl_matrix_3x3>& solutions) {
    QUARNEL_CHECK(x0.size() == 5);
    QUARNEL_CHECK(x1.size() == 5);
    if (x0.size() < 5 || x1.size() < 5) return false;

    const Basis basis = LinearSolutions(x0, x1, K0, K1);
    const Constraints constraints = CubicConstraints(basis);
    const std::optional<Solutions> found = Solve(constraints);
    if (!found) return false;

    solutions.clear();
    for (const tnl_vector_4& estimate : *found) {
        const tnl_vector_4 v = Polished(estimate, constraints);
        tnl_matrix_3x3 E = v.x() * basis[0] + v.y() * basis[1] + v.z() * basis[2] + basis[3];
        E *= std::numbers::sqrt2 / E.norm();
        if (E.allFinite()) solutions.push_back(E);
    }
    return true;
}

bool CamerasFromE(const tnl_matrix_3x3& E, tmv_points_2d ideal1, tmv_points_2d ideal2,
                  tmv_camera& P0, tmv_camera& P1) {
    if (!QUARNEL_CHECK(ideal1.size() == ideal2.size())) return false;
    const FixedSizeSVD<3, 3> svd(E);
    const tnl_matrix_3x3& U = svd.U();
    tnl_matrix_3x3 Vt = svd.Vt();
    if (U.determinant() * Vt.determinant() < 0) Vt.row(2) *= -1;

    P0.setIdentity();
    for (const double turn : {1.0, -1.0}) {
        const tnl_matrix_3x3 W{{0, -turn, 0}, {turn, 0, 0}, {0, 0, 1}};
        for (const double direction : {1.0, -1.0}) {
            P1 = camera_matrix_compose(U * W * Vt, direction * U.col(2));
            const auto inFront = std::bind_front(IsInFrontOfBoth, std::cref(P1));
            if (P1.allFinite() && std::ranges::equal(ideal1, ideal2, inFront)) return true;
        }
    }
    return false;
}

void ForwardEliminate(Eigen::Ref<tnl_matrix> M) {
    for (Eigen::Index pivot = 0; pivot < std::min(M.rows(), M.cols()); ++pivot) {
        M.row(pivot) /= double{M(pivot, pivot)};
        for (Eigen::Index row = pivot + 1; row < M.rows(); ++row) {
            M.row(row) -= double{M(row, pivot)} * M.row(pivot);
        }
    }
}

Cubic ToConstraintOrder(const Cubic& inProductOrder) {
    Cubic result;
    result(kProductOrder) = inProductOrder;
    return result;
}

Cubic ToProductOrder(const Cubic& inConstraintOrder) {
    return inConstraintOrder(kProductOrder);
}

}  // namespace EssentialMatrix5ptAlgo
