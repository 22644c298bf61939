/*
 * Checks decompositions, LAPACK wrappers, a root finder, composed operators, trust-region
 * minimisation, timers and atomics, against NumPy or against answers worked out by hand. The tests
 * of the Newton minimiser share one cost, Barrier, whose offset and unit shift and stretch a
 * single curve until rounding or scale gets in the way. In them x carries the point from one call
 * of step() to the next, while the minimiser object holds the radius and the status; step()
 * returns true once it is finished.
 */
#include <gmock/gmock.h>

#include <cmath>

#include "libs/numerics/timing/Timer.h"
#include "libs/numerics/timing/tsl_atomic.h"
#include "libs/numerics/timing/tsl_timer.h"
#include "libs/numerics/tnl_dfzero.h"
#include "libs/numerics/tnl_implicit_operators.h"
#include "libs/numerics/tnl_lapack.h"
#include "libs/numerics/tnl_pseudo_inverse.h"
#include "libs/numerics/tnl_svd.h"
#include "libs/numerics/tnl_symmetric_eigensystem.h"
#include "libs/numerics/tnl_trust.h"
#include "libs/numerics/tnl_trust_region_newton.h"
#include "tests/support/numerics/Reference.h"

namespace quarnel::test {
namespace {

TEST(Decompositions, EqualNumPys) {
    // One wide and one tall matrix, as the two shapes put the surplus singular vectors on
    // different sides.
    for (const auto& [rows, cols] : {std::pair{3, 4}, {7, 3}}) {
        const tnl_matrix M = tnl_matrix::Random(rows, cols);
        const auto expected = reference("svd", {M});
        const tnl_svd<double> svd(M);
        EXPECT_LT(difference(svd.W(), expected.at(0)), 1e-9);
        EXPECT_LT(difference(svd.inverse(), expected.at(1)), 1e-9);
        const tnl_vector y = tnl_vector::Random(rows);
        EXPECT_LT(difference(svd.solve(y), expected.at(1) * y), 1e-9);
        EXPECT_LT(difference(svd.recompose(), M), 1e-9);
    }
    const tnl_matrix A{{4, 1, -2}, {1, 3, 0.5}, {-2, 0.5, 6}};
    const tnl_symmetric_eigensystem_fixed<double, 3> eigen(A, true);
    EXPECT_LT(difference(eigen.D, reference("eigenvalues", {A}).at(0)), 1e-9);
    // A is positive definite, with leading minors 4, 11 and 51, so it has a real square root.
    EXPECT_LT(difference(eigen.square_root() * eigen.square_root(), A), 1e-9);
    // The tolerance -0.7 acts as 0.7 of the largest singular value: 0.7 * 3 = 2.1 exceeds the
    // other value, 2, so only one counts towards the rank.
    EXPECT_EQ((tnl_svd_fixed<double, 2>(tnl_matrix_2x2{{3, 0}, {0, 2}}, false, false, -0.7).rank()),
              1);
    EXPECT_THROW(tnl_svd<double>(A * std::nan("")).nullvector(), tnl_exception);
}

TEST(Decompositions, PseudoInversesOfEveryRankEqualNumPys) {
    std::vector<tnl_matrix> matrices;
    for (const int n : {2, 3, 4, 6}) {
        for (int rank = 0; rank <= n; ++rank) {
            // B times its transpose is symmetric, n by n and of the chosen rank. Rank 0 gives a B
            // without columns and so a zero matrix.
            const tnl_matrix B = tnl_matrix::Random(n, rank);
            matrices.push_back(B.lazyProduct(B.transpose()));
        }
    }
    const auto expected = reference("pseudo_inverses", matrices);
    for (std::size_t i = 0; i < matrices.size(); ++i) {
        tnl_matrix inverse = matrices[i];
        tnl_symmetric_pseudo_inverse(matrices[i], inverse);
        // The comparison admits equality because for rank 0 the expected norm, and with it the
        // bound, is zero.
        EXPECT_LE(difference(inverse, expected.at(i)), 1e-9 * expected[i].norm()) << i;
    }
}

TEST(Lapack, CholeskyLdlAndQrSolveOneSystem) {
    const Eigen::Matrix3d A{{4, 1, -2}, {1, 3, 0.5}, {-2, 0.5, 6}};
    const tnl_vector_3 solution(1, -2, 3);
    Eigen::Matrix3d factors;
    tnl_vector_3 x;
    double work[64], scalars[3];
    int pivots[3], info = 0;
    // The factorisations overwrite the matrix and the solves overwrite the right-hand side, so
    // each method begins with fresh copies.
    const auto restart = [&] {
        factors = A;
        x = A * solution;
    };
    // The inversions write the upper triangle only, so the lower one is mirrored from it before
    // the product is formed.
    const auto expectInverse = [&] {
        const Eigen::Matrix3d inverse = factors.selfadjointView<Eigen::Upper>();
        EXPECT_LT(difference(inverse * A, Eigen::Matrix3d::Identity()), 1e-12);
    };

    restart();
    tnl_lapack_dpotrf('U', 3, factors.data(), 3, &info);
    tnl_lapack_dpotrs('U', 3, 1, factors.data(), 3, x.data(), 3, &info);
    EXPECT_LT(difference(x, solution), 1e-12);
    // This needs the factor that dpotrf left in place, hence no restart in between.
    tnl_lapack_dpotri('U', 3, factors.data(), 3, &info);
    expectInverse();

    restart();
    tnl_lapack_dsytrf('U', 3, factors.data(), 3, pivots, work, 64, &info);
    tnl_lapack_dsytrs('U', 3, 1, factors.data(), 3, pivots, x.data(), 3, &info);
    EXPECT_LT(difference(x, solution), 1e-12);
    tnl_lapack_dsytri('U', 3, factors.data(), 3, pivots, work, &info);
    expectInverse();

    restart();
    tnl_lapack_dgeqrf(3, 3, factors.data(), 3, scalars, work, 64, &info);
    // With A = QR, this turns x into Q^T x, and the next call solves R x = Q^T b. The reflectors
    // stored below the diagonal do no harm there, as 'U' makes it read the upper triangle alone.
    tnl_lapack_dormqr('L', 'T', 3, 1, 3, factors.data(), 3, scalars, x.data(), 3, work, 64, &info);
    tnl_lapack_dtrtrs('U', 'N', 'N', 3, 1, factors.data(), 3, x.data(), 3, &info);
    EXPECT_LT(difference(x, solution), 1e-12);

    // The first pivot is 1 and the second is 1 - 2 * 2 = -3, so the factorisation stops at order
    // 2, which info reports.
    float indefinite[] = {1, 2, 2, 1};
    tnl_lapack_spotrf('U', 2, indefinite, 2, &info);
    EXPECT_EQ(info, 2);
}

TEST(RootFinder, TellsAZeroFromAPoleAndFromNoSignChange) {
    struct Case : tnl_dfzero_function {
        Case(double (*function)(double), int status) : f(function), expected(status) {}
        double evaluate(double x) override { return f(x); }
        double (*f)(double);
        int expected;
    } cases[] = {
        {[](double x) { return x * x - 2; }, tnl_dfzero_converged},
        {[](double x) { return 1 / (x * x - 2); }, tnl_dfzero_near_singularity},
        {[](double x) { return x * x + 2; }, tnl_dfzero_no_sign_change},
        {[](double x) { return x - 1.5; }, tnl_dfzero_exact_zero},
    };
    for (Case& function : cases) {
        // Between 0 and 3 the first function runs from -2 to 7. The second also changes sign, from
        // -1/2 to 1/7, but through its pole; the third stays positive; the last is zero exactly
        // halfway.
        double b = 0, c = 3;
        int status = 0;
        const bool found = tnl_dfzero(function, b, c, 1e-8, status);
        EXPECT_EQ(status, function.expected);
        // An exact zero shows in the status and not in the result: were found true for x - 1.5, b
        // = 1.5 would fail this comparison.
        if (found) {
            EXPECT_NEAR(b, std::sqrt(2), 2e-8);
        }
    }

    // Within the tolerance, an exact zero is as good as any.
    Case line{[](double x) { return x - 1; }, tnl_dfzero_converged};
    // The bracket is 1e-9 wide, within the tolerance of 1e-8 from the start, although b sits
    // exactly on the zero.
    double b = 1, c = 1 - 1e-9;
    int status = 0;
    EXPECT_TRUE(tnl_dfzero(line, b, c, 1e-8, status));
    EXPECT_EQ(status, line.expected);
}

TEST(Operators, Compose) {
    const tnl_implicit_matrix<double> D =
        std::make_shared<tnl_implicit_matrix_diag_impl<double>>(tnl_vector_2(2, 3));
    // The two vectors give the diagonal and the off-diagonal of a symmetric weight W = [[1, 1],
    // [1, 2]] between the factors, so D W D = [[4, 6], [6, 18]].
    tnl_implicit_matrix<double> A = std::make_shared<tnl_implicit_matrix_AtA_impl<double>>(
        D, tnl_vector_2(1, 2), tnl_vector::Ones(1));
    A += 2.0 * (D * D);
    tnl_vector y(2), tooLong(3);
    A->transpose_mult(tnl_vector_2(1, 10), y);
    // The added 2 D D is diag(8, 18), so x = (1, 10) gives 4 + 60 + 8 = 72 and 6 + 180 + 180 =
    // 366.
    EXPECT_EQ(y, tnl_vector_2(4 + 60 + 8, 6 + 180 + 180));
    EXPECT_THROW(A->mult(y, tooLong), tnl_exception);
}

TEST(TrustRegion, SolvesTheSubproblem) {
    bool onBoundary = true;
    const tnl_matrix convex{{2, 0}, {0, 3}}, saddle{{-1, 0}, {0, 2}};
    // The free minimum solves H s = -g, which gives (1, 1). Its length of 1.41 fits within radius
    // 10 but not within radius 1, where the step must end on the boundary.
    EXPECT_LT(difference(tnl_trust_solve(convex, tnl_vector_2(-2, -3), 10, onBoundary),
                         tnl_vector_2(1, 1)),
              1e-12);
    EXPECT_FALSE(onBoundary);
    EXPECT_NEAR(tnl_trust_solve(convex, tnl_vector_2(-2, -3), 1, onBoundary).norm(), 1, 1e-7);
    EXPECT_LT(difference(tnl_trust_solve(saddle, tnl_vector_2(1, 0), 0.5, onBoundary),
                         tnl_vector_2(-0.5, 0)),
              1e-7);
    EXPECT_TRUE(onBoundary);
    // No slope leads off this saddle's ridge, yet the least value lies on the boundary.
    EXPECT_LT(difference(tnl_trust_solve(saddle, tnl_vector_2(0, -1), 1, onBoundary),
                         tnl_vector_2(std::sqrt(8) / 3, 1.0 / 3)),
              1e-3);
    // Shifting the Hessian by 1, which cancels its eigenvalue of -1, gives y = 1 / (2 + 1) = 1/3,
    // and the unit radius leaves x = sqrt(1 - 1/9) = sqrt(8) / 3. The opposite x would cost the
    // same; the test pins the positive one.
    EXPECT_TRUE(onBoundary);
    EXPECT_THROW(tnl_trust_solve(0 * saddle, tnl_vector_2(1, 0), 1, onBoundary), tnl_exception);
    // One factor on both Hessian and gradient leaves the minimiser where it is, so thresholds
    // inside the solver have to be relative.
    for (const double unit : {1e-12, 1e12}) {
        EXPECT_LT(
            difference(tnl_trust_solve(unit * saddle, unit * tnl_vector_2(1, 0), 0.5, onBoundary),
                       tnl_vector_2(-0.5, 0)),
            1e-7);
    }
}

/// u - log u + offset for u = x / unit, which is not a number where a full Newton step from 3
/// lands.
struct Barrier : tnl_cost_function<double> {
    // With one unknown the matrix is the number h, so the preconditioner is its exact inverse and
    // the block diagonal is the whole matrix.
    struct Hessian : tnl_hessian_impl<double> {
        explicit Hessian(double value) : h(value) {}
        void mult(tnl_const_vector_view x, tnl_vector_view y) override { y = h * x; }
        void precondition(tnl_const_vector_view x, tnl_vector_view y) override { y = x / h; }
        void block_diag_mult(tnl_const_vector_view x, tnl_vector_view y) override { mult(x, y); }
        double h;
    };
    int n_unknowns() const override { return 1; }
    // The least value is 1 + offset, at x = unit. At u = 3 the slope is 2/3 and the curvature 1/9,
    // so a full Newton step of -6 lands on u = -3, where the logarithm is NaN.
    void compute_f(const tnl_vector& x, double& f) override {
        f = x[0] / unit - std::log(x[0] / unit) + offset;
    }
    // Calling the virtual compute_f() lets a derived cost change the value here and in
    // compute_f_g_H() as well. The caller must have given g its one element.
    void compute_f_g(const tnl_vector& x, double& f, tnl_vector& g) override {
        compute_f(x, f);
        g[0] = 1 / unit - 1 / x[0];
    }
    void compute_f_g_H(const tnl_vector& x, double& f, tnl_vector& g,
                       tnl_hessian<double>& H) override {
        compute_f_g(x, f, g);
        H = std::make_shared<Hessian>(1 / (x[0] * x[0]));
    }
    // Moves the cost but not its minimum or its derivatives; a large one drowns small gains in
    // rounding.
    double offset = 0;
    // Places the minimum at x = unit and scales the gradient by 1 / unit.
    double unit = 1;
};

TEST(TrustRegion, RejectsATrialWhoseCostIsNotANumber) {
    Barrier cost;
    tnl_trust_region_newton minimiser;
    // A radius of 100 does not shorten the first step of 6, so the trial really reaches the NaN,
    // which must lead to a shorter step instead of being accepted.
    minimiser.trust_radius = 100;
    tnl_vector x = tnl_vector::Constant(1, 3);
    while (!minimiser.step(cost, x)) {
    }
    EXPECT_NEAR(x[0], 1, 1e-6);
}

TEST(TrustRegion, TakesTheNewtonStepWhereTheCostsCurvatureRoundsToZero) {
    Barrier cost;
    // The curvature of 1/9 at the start is only about 1e-8 of a cost near 1e7, yet the Newton step
    // still has to be taken.
    cost.offset = 1e7;
    tnl_trust_region_newton minimiser;
    tnl_vector x = tnl_vector::Constant(1, 3);
    while (!minimiser.step(cost, x)) {
    }
    EXPECT_NEAR(x[0], 1, 1e-3);
}

TEST(TrustRegion, GoesOnWhileShortStepsLowerTheCost) {
    Barrier cost;
    cost.unit = 1e-6;
    tnl_trust_region_newton minimiser;
    // Newton's step maps u to 2u - u * u, here 0.0125 to 0.0248, so the first steps about double
    // u. In x they are only some 1e-8 long, which must not pass for a lack of progress.
    tnl_vector x = tnl_vector::Constant(1, 0.0125 * cost.unit);
    while (!minimiser.step(cost, x)) {
    }
    EXPECT_NEAR(x[0] / cost.unit, 1, 1e-3);
    EXPECT_NE(minimiser.status, tnl_no_progress);
}

TEST(TrustRegion, GoesOnWhereLargeUnitsMakeTheGradientSmall) {
    Barrier cost;
    // At the start the gradient is 1e-9 - 1 / 3e9, about 7e-10, which is small because of the unit
    // and not because the minimum is near.
    cost.unit = 1e9;
    tnl_trust_region_newton minimiser(tnl_step_metric::block_diagonal);
    tnl_vector x = tnl_vector::Constant(1, 3 * cost.unit);
    while (!minimiser.step(cost, x)) {
    }
    EXPECT_NEAR(x[0] / cost.unit, 1, 1e-3);
}

TEST(TrustRegion, ConvergesWhereTheGainIsLostInTheCostsRounding) {
    struct CoarseBarrier : Barrier {
        void compute_f(const tnl_vector& x, double& f) override {
            Barrier::compute_f(x, f);
            f = static_cast<float>(f);
        }
    } cost;
    // The start is 3e-4 from the minimum, so the radius of 1 admits the whole step, while 1e-4
    // cuts it short.
    for (const double radius : {1.0, 1e-4}) {
        tnl_trust_region_newton minimiser;
        minimiser.trust_radius = radius;
        // The gain still to be had is about 3e-4 squared over 2, or 4.5e-8. Floats just above 1
        // are 1.2e-7 apart, so both costs round to 1 and the measured gain is zero.
        tnl_vector x = tnl_vector::Constant(1, 1 + 3e-4);
        EXPECT_TRUE(minimiser.step(cost, x));
        EXPECT_EQ(minimiser.status, tnl_converged_ftol);
    }
}

TEST(TrustRegion, ConvergesThoughTheLastStepGainsLessThanPromised) {
    Barrier cost;
    cost.unit = 1e-8;
    cost.offset = 1e8;
    tnl_trust_region_newton minimiser;
    // From u = 1.6 the Newton step reaches 0.64. The quadratic model promises a gain of 0.18 and
    // the cost falls by 0.044, a quarter of it, but against a cost of 1e8 either is negligible.
    tnl_vector x = tnl_vector::Constant(1, 1.6 * cost.unit);
    EXPECT_TRUE(minimiser.step(cost, x));
    EXPECT_EQ(minimiser.status, tnl_converged_ftol);
}

TEST(TrustRegion, GoesOnWhereTheCostIsNotPositive) {
    const double start = 3;
    // The cost is negative throughout, negative from a start near -0.1, or exactly zero at the
    // start; a convergence test relative to the cost has to cope with all three.
    for (const double offset : {-1e3, -2.0, std::log(start) - start}) {
        Barrier cost;
        cost.offset = offset;
        tnl_trust_region_newton minimiser;
        tnl_vector x = tnl_vector::Constant(1, start);
        while (!minimiser.step(cost, x)) {
        }
        EXPECT_NEAR(x[0], 1, 1e-3) << offset;
        EXPECT_NE(minimiser.status, tnl_no_progress);
    }
}

template <class Stopwatch>
void expectStretchesToAddUp() {
    Stopwatch timer(true);
    // Spins for 100 microseconds before stopping, so that a running timer has a measurable stretch
    // to add.
    const auto tickAndStop = [&] {
        for (const double start = Timer::now_us(); Timer::now_us() < start + 100;) {
        }
        timer.stop();
        return timer.elapsed_us();
    };
    const float first = tickAndStop();
    EXPECT_GT(first, 0);
    // The timer is still stopped, so the second wait must add nothing.
    EXPECT_EQ(tickAndStop(), first);
    timer.resume();
    EXPECT_GT(tickAndStop(), first);
    timer.reset();
    EXPECT_EQ(timer.elapsed_ms(), 0);
}

TEST(Timing, StoppedTimersHoldAndAtomicsTakeTheNewValueFirst) {
    expectStretchesToAddUp<Timer>();
    expectStretchesToAddUp<tsl_timer>();

    std::int32_t word = -1;
    EXPECT_EQ(tsl_atomic_increment(word), 0);
    // The new value comes before the expected one: this would store 0 if the word were 5, but it
    // is 0. The next call expects 0 and stores 5.
    EXPECT_FALSE(tsl_atomic_compare_exchange(word, 0, 5));
    EXPECT_TRUE(tsl_atomic_compare_exchange(word, 5, 0));
}

}  // namespace
}  // namespace quarnel::test
