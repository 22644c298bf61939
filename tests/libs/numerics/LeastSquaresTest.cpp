/*
 * Checks iterative and dense least-squares solvers against SciPy, against each other and against
 * systems built from a known answer. The iterative solvers meet a matrix only through its products
 * with vectors, so dense() wraps an explicit matrix as such an operator and stacked() joins
 * several of them by rows. The last two tests supply Hessians of their own, through which they set
 * the curvature, the preconditioner and the rounding that the conjugate-gradient solver sees.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <sstream>

#include "libs/numerics/tnl_implicit_operators.h"
#include "libs/numerics/tnl_lsqr.h"
#include "libs/numerics/tnl_pcg.h"
#include "libs/numerics/tnl_pcg_solver.h"
#include "libs/numerics/tnl_qr.h"
#include "libs/numerics/tnl_svd.h"
#include "tests/support/numerics/Reference.h"

namespace quarnel::test {
namespace {

using Operator = tnl_implicit_matrix<double>;

// The operator holds its own copy of M, so it may outlive a temporary such as A.topRows(25).
Operator dense(const tnl_matrix& M) {
    struct Dense : tnl_implicit_matrix_impl<double> {
        int rows() const override { return A.rows(); }
        int cols() const override { return A.cols(); }
        void do_mult(tnl_const_vector_view x, tnl_vector_view y) const override { y = A * x; }
        void do_transpose_mult(tnl_const_vector_view x, tnl_vector_view y) const override {
            y = A.transpose() * x;
        }
        tnl_matrix A;
    };
    const auto result = std::make_shared<Dense>();
    result->A = M;
    return result;
}

Operator stacked(std::vector<Operator> blocks) {
    return std::make_shared<tnl_implicit_matrix_stack_impl<double>>(std::move(blocks));
}

TEST(Lsqr, EqualsSciPysOnAStackOfOperators) {
    const tnl_matrix A = tnl_matrix::Random(60, 20);
    const tnl_vector b = tnl_vector::Random(60);
    // The blocks of 25 and 35 rows make up all 60 rows of A, so the stack must act as A itself.
    const Operator parts = stacked({dense(A.topRows(25)), dense(A.bottomRows(35))});
    // Zero tolerances leave it to the limit to end the run, so the iterate after 6 steps is
    // compared; with 1e-3 the tolerance can end it before 80.
    for (const auto& [damping, tolerance, limit] :
         {std::tuple{0.0, 0.0, 6}, {0.7, 0.0, 6}, {0.0, 1e-3, 80}, {0.7, 1e-3, 80}}) {
        tnl_lsqr solver(parts, b);
        solver.damping = damping;
        solver.atol = solver.btol = tolerance;
        solver.max_iterations = limit;
        tnl_vector x;
        solver.minimize(x);
        const auto expected = reference("lsqr", {A, b, tnl_vector_3(damping, tolerance, limit)});
        EXPECT_LT(difference(x, expected.at(0)), 1e-8);
        const tnl_vector outcome{{1.0 * solver.return_code, 1.0 * solver.iterations,
                                  solver.residual_norm, solver.condition_number,
                                  solver.solution_norm}};
        EXPECT_LT(difference(outcome, expected.at(1)), 1e-8);
    }
    // Blocks of 20 and of 3 columns cannot be applied to one x, and an empty stack has no column
    // count.
    EXPECT_THROW(stacked({dense(A), dense(A.leftCols(3))}), tnl_exception);
    EXPECT_THROW(stacked({}), tnl_exception);
}

TEST(Lsqr, RunsToPrecisionAndSaysWhy) {
    const tnl_matrix A = tnl_matrix::Random(30, 8);
    const tnl_vector b = tnl_vector::Random(30);
    tnl_vector x;
    tnl_lsqr inconsistent(dense(A), b);
    // Thirty random equations in eight unknowns have no exact solution, so the run must end with
    // the code for a least-squares answer.
    EXPECT_EQ(inconsistent.minimize(x), 5);
    EXPECT_LT(difference(x, tnl_svd<double>(A).solve(b)), 1e-12);
    // A * x lies in the range of A, so this second system can be solved exactly.
    tnl_lsqr consistent(dense(A), A * x);
    consistent.minimize(x);
    EXPECT_TRUE(consistent.is_compatible());
    EXPECT_EQ(tnl_lsqr(dense(A), 0 * b).minimize(x), 0);
    // The right-hand side is orthogonal to the only column, so x = 0 is the least-squares answer
    // although a residual of 1 remains.
    EXPECT_EQ(tnl_lsqr(dense(tnl_vector_2(1, 0)), tnl_vector_2(0, 1)).minimize(x), 2);
    EXPECT_THROW(tnl_lsqr(dense(A), NAN * b).minimize(x), tnl_exception);

    std::ostringstream text;
    inconsistent.diagnose_outcome(text);
    tnl_lsqr::translate_return_code(text, 8);
    EXPECT_THAT(text.str(), testing::HasSubstr("tnl_lsqr : The system A*x = b is probably not"));
    EXPECT_THAT(text.str(), testing::EndsWith("tnl_lsqr : Illegal return code : 8\n"));
}

TEST(DenseQr, SolvesOrRefuses) {
    tnl_matrix A = tnl_matrix::Random(7, 3);
    const tnl_vector b = tnl_vector::Random(7);
    // With full column rank, the least-squares solution is the pseudo-inverse times b.
    EXPECT_LT(difference(tnl_qr(A).solve(b), reference("svd", {A}).at(1) * b), 1e-12);
    // The column scales span 18 orders of magnitude, yet the small third column is independent of
    // the others and must not be taken for a rank defect.
    const tnl_matrix square = A.topRows(3) * tnl_vector_3(1e9, 1, 1e-9).asDiagonal();
    EXPECT_LT(difference(square * tnl_qr(square).inverse(), tnl_matrix::Identity(3, 3)), 1e-12);

    // Refused in turn: the inverse of a 7 by 3 matrix, 3 right-hand values for 7 rows, and 2
    // equations for 3 unknowns.
    EXPECT_THROW(tnl_qr(A).inverse(), tnl_exception);
    EXPECT_THROW(tnl_qr(A).solve(b.head(3)), tnl_exception);
    EXPECT_THROW(tnl_qr(A.topRows(2)).solve(b.head(2)), tnl_exception);
    // Factor 0 empties the third column and 0.3 makes it depend on the other two, so the rank is 2
    // in both cases; NaN spoils the column altogether.
    for (const double factor : {0.0, 0.3, double{NAN}}) {
        A.col(2) = factor * (A.col(0) + A.col(1));
        EXPECT_THROW(tnl_qr(A).solve(b), tnl_exception) << factor;
    }
}

TEST(PcgSolver, SolvesRegularisedNormalEquationsFromAnyStart) {
    const tnl_matrix A = tnl_matrix::Random(12, 5);
    Operator normal = std::make_shared<tnl_implicit_matrix_AtA_impl<double>>(dense(A));
    normal += std::make_shared<tnl_implicit_matrix_identity_impl<double>>(5, 0.5);
    const tnl_vector truth = tnl_vector::Random(5);
    // The right-hand side comes from the explicit matrix, which makes it an independent check of
    // the composed operator A^T A + 0.5 I.
    const tnl_vector b = A.transpose() * (A * truth) + 0.5 * truth;
    EXPECT_LT(difference(normal * truth, b), 1e-12);

    const tnl_pcg_solver solver(5);
    tnl_vector x = tnl_vector::Ones(5);
    // Whatever x holds after the single iteration allowed here is the start of the next solve.
    EXPECT_FALSE(solver.solve(normal, b, x, 1, 1e-12));
    EXPECT_TRUE(solver.solve(normal, b, x, 100, 1e-12));
    EXPECT_LT(difference(x, truth), 1e-10);
    // A zero operator has no curvature in any direction; the solve must fail and leave the
    // solution in x untouched.
    EXPECT_FALSE(solver.solve(0.0 * normal, b, x, 100, 1e-12));
    EXPECT_LT(difference(x, truth), 1e-10);
    EXPECT_THROW(tnl_pcg_solver(4).solve(normal, b, x, 1, 0), tnl_exception);
    x.setZero();
    // Scaling both sides by 1e-9 keeps the solution, so a stopping rule with an absolute threshold
    // would end too early here.
    EXPECT_TRUE(solver.solve(1e-9 * normal, 1e-9 * b, x, 100, 1e-12)) << "in other units";
    EXPECT_LT(difference(x, truth), 1e-10);
}

TEST(Decompositions, AWideFixedMatrixHasANullVector) {
    // Both rows vanish on (1, -1, 1): 1 - 2 + 1 = 0 and 3 - 4 + 1 = 0. A unit vector along it has
    // a product of sqrt(3) with it, and abs() admits either sign.
    const tnl_svd_fixed<double, 2, 3> svd(tnl_matrix_fixed<2, 3>{{1, 2, 1}, {3, 4, 1}});
    EXPECT_NEAR(std::abs(svd.nullvector().dot(tnl_vector_3(1, -1, 1))), std::sqrt(3), 1e-12);
}

TEST(NewtonDirection, IsNotLostToOneWeaklyHeldParameter) {
    struct Diagonal : tnl_hessian_impl<double> {
        void mult(tnl_const_vector_view x, tnl_vector_view y) override { y = d.cwiseProduct(x); }
        void block_diag_mult(tnl_const_vector_view x, tnl_vector_view y) override { mult(x, y); }
        void precondition(tnl_const_vector_view x, tnl_vector_view y) override {
            y = x.cwiseQuotient(d);
        }
        tnl_vector_2 d{2, 1e-9};
    } H;
    // The solution is (1 / 2, 1e-4 / 1e-9) = (0.5, 1e5). Taking the curvature of 1e-9 for none
    // would lose the large second component.
    const tnl_pcg_result newton = tnl_pcg_solve(
        H, tnl_vector_2(1, 1e-4), {1e-6, 250, 1e-12, 1e-8, 1, tnl_step_metric::block_diagonal});
    EXPECT_LT(difference(newton.solution, tnl_vector_2(0.5, 1e5)), 1e-6);
}

TEST(NewtonDirection, SurvivesRoundingWhereADirectionIsFree) {
    struct Rounded : tnl_hessian_impl<double> {
        void mult(tnl_const_vector_view x, tnl_vector_view y) override {
            // Rounding the product to float means that, along a direction where J * x is zero, the
            // curvature the solver computes is noise and can even be negative.
            y = (J.transpose() * (J * x).eval()).cast<float>().cast<double>();
        }
        void block_diag_mult(tnl_const_vector_view x, tnl_vector_view y) override { y = x; }
        void precondition(tnl_const_vector_view x, tnl_vector_view y) override { y = x; }
        tnl_matrix J;
    } H;
    for (int i = 0; i < 20; ++i) {
        // Nine rows and ten columns leave at least one direction free, while a random J still
        // reaches any r, so J * s can match r.
        H.J = tnl_matrix::Random(9, 10);
        const tnl_vector r = tnl_vector::Random(9);
        const tnl_vector s =
            tnl_pcg_solve(H, H.J.transpose() * r, {1e-12, 250, 1e-12, 1e-8, 1e30}).solution;
        EXPECT_LT((H.J * s - r).norm(), 0.05 * r.norm());
    }
}

}  // namespace
}  // namespace quarnel::test
