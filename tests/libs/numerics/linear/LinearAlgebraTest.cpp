/*
 * Checks random samplers, rotation conversions and dense factorisations against SciPy, NumPy and
 * the standard library's generator, or against the equations that a result must satisfy. Given
 * unusable input, the factorisations answer with an invalid state, zeros or NaN and also report a
 * failed check. RecordedFailures gathers the text of such checks while it is in scope, and the
 * tests compare the whole list in order, so an unexpected failure shows up too.
 */
#include <gmock/gmock.h>

#include <numbers>
#include <random>

#include "libs/numerics/linear/Cholesky.h"
#include "libs/numerics/linear/QR.h"
#include "libs/numerics/linear/SVD.h"
#include "libs/numerics/rotations/RotationRepresentations.h"
#include "libs/numerics/tnl_random.h"
#include "tests/libs/checks/RecordedFailures.h"
#include "tests/support/numerics/Reference.h"

namespace quarnel::test {
namespace {

using std::numbers::pi;
using testing::ElementsAre;
using testing::HasSubstr;

// The sampler is made anew in each call and starts its sequence afresh, so a matrix depends on its
// size alone.
tnl_matrix randomMatrix(int rows, int cols) {
    tnl_sample_uniform uniform;
    return tnl_matrix::NullaryExpr(rows, cols, [&] { return uniform(-1, 1); });
}

TEST(Samplers, FollowTheirSequences) {
    tnl_sample_uniform uniform;
    EXPECT_NEAR(uniform(0, 0x7FFFFFFF), 207482415, 1e-3);
    EXPECT_NEAR(uniform(10, 10.0 + 0x7FFFFFFF), 10 + 1790988202, 1e-3);  // after the 32-bit wrap

    tnl_index_sampler sampler;
    std::minstd_rand0 standard;
    for (int i = 0; i < 100; ++i) {
        // minstd_rand0 starts at 1, hence the subtraction. The remainder then picks an index from
        // i to 999, as a partial shuffle needs: for i = 99, 99 plus at most 900.
        EXPECT_EQ(sampler.next(i, 1000), i + (standard() - 1) % (1000 - i));
    }
}

TEST(Rotations, AgreeWithSciPy) {
    // Each of the four components of the quaternion is the largest once.
    const tnl_matrix twists{{0, 0, 0},      {0, 0, 1e-9},   {0.3, -0.2, 0.5},
                            {-3, 0.2, 0.4}, {0.1, 2.9, -1}, {0.5, 0.3, -2.8}};
    const auto scipy = reference("rotations", {twists});
    for (int i = 0; i < twists.rows(); ++i) {
        const tnl_vector_3 v = twists.row(i);
        // Reading nine numbers onwards from (i, 0) relies on tnl_matrix being stored by rows; row
        // i holds one whole rotation.
        const tnl_matrix_3x3 R = tnl_matrix_3x3::Map(&scipy[0](i, 0));
        const tnl_vector_4 q = scipy[1].row(i);
        EXPECT_LT(difference(R3x3FromTwistVector(v), R), 1e-14);
        EXPECT_LT(difference(TwistVectorFromR3x3(R), v), 1e-14);
        // The quaternion is not normalised: doubling it multiplies the matrix by 2 * 2 = 4.
        EXPECT_LT(difference(R3x3FromQuaternion(2 * q), 4 * R), 1e-14);
        EXPECT_LT(difference(QuaternionFromTwistVector(v), q), 1e-15);
        // The axis may have any length, and for the zero twist it is even zero, along with the
        // angle.
        EXPECT_LT(difference(QuaternionFromAxisAngle(3 * v, v.norm()), q), 1e-15);
        EXPECT_LT(difference(TwistVectorFromQuaternion(q), v), 1e-14);
        // q and -q are the same rotation, so only the size of the product is fixed.
        EXPECT_NEAR(std::abs(QuaternionFromR3x3(R).dot(q)), 1, 1e-14);
    }
}

TEST(Rotations, HalfTurnsKeepTheSignsOfTheirAxes) {
    RecordedFailures failures;
    for (const tnl_vector_3& axis : {tnl_vector_3(1, 0, 0), {1, -2, 3}, {0, -1, 1}, {-3, 1, 0}}) {
        // Towards a half turn the skew part of R, which is sin(angle) times the axis, vanishes.
        // The signs must then come from the products of axis components in the symmetric part, and
        // the small distances from pi cover the passage between the two sources.
        for (const double shortBy : {0.0, 1e-13, 1e-11, 1e-8, 1e-5, 1e-3}) {
            const tnl_matrix_3x3 R = R3x3FromTwistVector((pi - shortBy) * axis.normalized());
            EXPECT_LT(difference(R3x3FromTwistVector(TwistVectorFromR3x3(R)), R), 1e-11);
        }
    }
    EXPECT_EQ(TwistVectorFromR3x3(tnl_vector_3(1, -1, -1).asDiagonal()), tnl_vector_3(pi, 0, 0));
    // Twice the identity is no rotation. The list below holds this one failure, so the conversions
    // above must have passed their own check.
    TwistVectorFromR3x3(2 * tnl_matrix_3x3::Identity());
    EXPECT_THAT(failures.expressions,
                ElementsAre("(R - R3x3FromTwistVector(v)).fro_norm() < 1e-6"));
}

TEST(Rotations, AQuaternionRoundedBeyondUnitLengthHasATwist) {
    // A scalar part above 1 lies outside the domain of acos, which would give NaN.
    EXPECT_EQ(TwistVectorFromQuaternion({1e-9, 0, 0, 1 + 1e-15}), tnl_vector_3(2e-9, 0, 0));
    EXPECT_EQ(TwistVectorFromQuaternion({1e-9, 0, 0, -1 - 1e-15}), tnl_vector_3(-2e-9, 0, 0));
    // A twist longer than pi has a negative scalar part, cos(2), and must come back as 4 and not
    // as 4 - 2 pi.
    EXPECT_NEAR(TwistVectorFromQuaternion(QuaternionFromTwistVector({4, 0, 0})).x(), 4, 1e-14);
}

TEST(Rotations, AQuaternionAndItsNegativeHaveTwistsOfOneRotation) {
    for (const double angle : {1e-9, 3e-8, 1e-6, 1e-3, 1.0, pi}) {
        // The axis (0, 0.6, 0.8) has unit length, so angle is the length of the twist. The twists
        // of q and -q may differ by a full turn, which is why matrices are compared.
        const tnl_vector_4 q = QuaternionFromTwistVector({0, 0.6 * angle, 0.8 * angle});
        const tnl_matrix_3x3 R = R3x3FromQuaternion(q);
        EXPECT_LT(difference(R3x3FromTwistVector(TwistVectorFromQuaternion(q)), R), 1e-14);
        EXPECT_LT(difference(R3x3FromTwistVector(TwistVectorFromQuaternion(-q)), R), 1e-14);
    }
}

TEST(Factorisations, AgreeWithNumPy) {
    const tnl_matrix A = randomMatrix(14, 10), b = randomMatrix(14, 1), normal = A.transpose() * A;
    const auto numpy = reference("factors_and_solution", {A, b});
    EXPECT_LT(difference(Cholesky(normal).U(), numpy[0]), 1e-12);
    EXPECT_LT(difference(FixedSizeCholesky<10>(normal).U(), numpy[0]), 1e-12);
    // Solving with the factor of A^T A and the right-hand side A^T b gives the same least-squares
    // solution as QR, with a looser bound since forming A^T A squares the condition number.
    EXPECT_LT(difference(FixedSizeCholesky<10>::solve(numpy[0], A.transpose() * b), numpy[2]),
              1e-11);
    EXPECT_LT(difference(QR(A).R(), numpy[1]), 1e-12);
    EXPECT_LT(difference(QR(A).solve(b), numpy[2]), 1e-12);

    const tnl_matrix square = A.topLeftCorner(5, 5);
    const FixedSizeQR<5> qr(square);
    EXPECT_LT(difference(qr.R(), QR(square).R()), 1e-12);
    EXPECT_LT(difference(qr.Q() * qr.R(), square), 1e-12);
    EXPECT_LT(difference(qr.solve(square * b.topRows(5)), b.topRows(5)), 1e-11);
}

TEST(Factorisations, ReportWhatTheyCannotDo) {
    RecordedFailures failures;
    const tnl_matrix_3x3 indefinite = tnl_vector_3(1, -1, 1).asDiagonal();
    EXPECT_FALSE(Cholesky(indefinite).valid());
    EXPECT_FALSE(FixedSizeCholesky<3>(indefinite).valid());
    // The three QR failures are fewer rows than columns, a matrix of rank 0, and 3 values for 4
    // rows. Each answer is still a zero vector with one element per column.
    EXPECT_EQ(QR(randomMatrix(3, 5)).solve(tnl_vector_3(1, 2, 3)), tnl_vector::Zero(5));
    EXPECT_EQ(QR(tnl_matrix::Zero(3, 2)).solve(tnl_vector_3(1, 2, 3)), tnl_vector::Zero(2));
    EXPECT_EQ(QR(randomMatrix(4, 2)).solve(tnl_vector_3(1, 2, 3)), tnl_vector::Zero(2));
    EXPECT_TRUE(NullVector(tnl_not_a_number<tnl_matrix_3x3>()).hasNaN());
    EXPECT_TRUE(LeftNullVector(tnl_not_a_number<tnl_matrix_3x3>()).hasNaN());
    EXPECT_THAT(failures.expressions,
                ElementsAre("info ==0 && \"LAPACKE Cholesky fatal error\"",
                            "info ==0 && \"LAPACKE FixedSizeCholesky fatal error\"",
                            "m_ != 0 && m_ >= n_ && \"QR solve requires rows >= cols\"",
                            HasSubstr("QR solve fatal"), "b.size() == m_", HasSubstr("SVD fatal"),
                            HasSubstr("SVD fatal")));
}

TEST(SingularValues, GiveNullSpacesAndPseudoInverses) {
    const tnl_matrix wide = randomMatrix(7, 9);
    const SVD svd(wide);
    EXPECT_EQ(svd.S().size(), 7);
    // V() holds the right singular vectors as rows. Seven equations in nine unknowns leave two
    // dimensions free, which the last two rows span.
    EXPECT_LT((wide * svd.V().bottomRows(2).transpose()).norm(), 1e-14);
    EXPECT_LT((wide * NullVector(wide)).norm(), 1e-14);

    tnl_matrix_3x4 P = randomMatrix(3, 4);
    // Makes the rank 2, so the pseudo-inverse must drop the vanishing singular value instead of
    // inverting it. The left null vector is (1, 1, -1) / sqrt(3), up to its sign.
    P.row(2) = P.row(0) + P.row(1);
    const FixedSizeSVD<3, 4> camera(P);
    const auto numpy = reference("svd", {P});
    EXPECT_LT(difference(camera.S().diagonal(), numpy[0]), 1e-14);
    EXPECT_LT(difference(camera.pseudoInverse(), numpy[1]), 1e-12);
    EXPECT_LT((P * camera.nullVector()).norm(), 1e-14);
    EXPECT_NEAR(std::abs(LeftNullVector(P.leftCols<3>()).z()), 1 / std::sqrt(3), 1e-14);

    const tnl_vector_4 plane(1, -2, 3, 7);
    const auto basis = PlaneBasis(plane);
    // The three columns are orthonormal and perpendicular to the plane's four numbers, which need
    // not have unit length.
    EXPECT_LT((plane.transpose() * basis).norm(), 1e-14);
    EXPECT_TRUE((basis.transpose() * basis).isIdentity(1e-14));
}

}  // namespace
}  // namespace quarnel::test
