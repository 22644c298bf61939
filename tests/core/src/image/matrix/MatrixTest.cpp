/*
 * Checks the matrix template in its double and float forms: memory and shape first, then
 * arithmetic, reductions, inversion and decomposition. Small cases have results worked out by
 * hand, while larger ones use randomMatrix and compare with an expression that NumPy evaluates on
 * the same operands. Many cases pass the same object as operand and result, or pass shapes that do
 * not fit, since both have a defined outcome.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <limits>
#include <numbers>

#include "tests/core/src/image/matrix/Fixtures.h"

namespace quarnel::test {
namespace {

using testing::ElementsAre;

TEST(Matrix, AReferenceIsWrittenButNeverReshaped) {
    // Two rows of two values with a stride of 24 bytes; each -1 is padding that no operation may
    // touch.
    double memory[] = {1, 2, -1, 3, 4, -1};
    Doubles view;
    // Three complex doubles take 48 bytes, so a stride of 47 is too short.
    EXPECT_FALSE(view.assignReference(memory, 1, 3, Doubles::COMPLEX, 47));
    ASSERT_TRUE(view.assignReference(memory, 2, 2, Doubles::REAL, 24));
    EXPECT_TRUE(view.setDimensions(2, 2));
    EXPECT_FALSE(view.setDimensions(2, 3));
    // A view refuses even the type it already has.
    EXPECT_FALSE(view.setType(Doubles::REAL));
    EXPECT_FALSE(randomMatrix(2, 3).transpose(view));
    // An assignment of another shape leaves the view alone, as the square of {{1, 2}, {3, 4}}
    // below shows.
    view = randomMatrix(5, 5);
    EXPECT_TRUE(view.multiply(view, view));
    EXPECT_THAT(memory, ElementsAre(7, 10, -1, 15, 22, -1));
    view.clear();
    EXPECT_THAT(memory, ElementsAre(0, 0, -1, 0, 0, -1));
    EXPECT_TRUE(view.releaseReference());
    EXPECT_FALSE(view.releaseReference());
}

TEST(Matrix, CopiesAndMovesShareNothing) {
    for (unsigned int order : {2, 9}) {
        Doubles first = randomMatrix(order, order, Doubles::COMPLEX);
        Floats narrow;
        narrow = first;
        Doubles copy = first;
        const Doubles moved = std::move(copy);
        // Clearing the source and reusing the moved-from copy must not reach the matrix that took
        // over the values. The comparison relies on randomMatrix giving the same values for the
        // same arguments.
        first.clear();
        copy.setToZeros(order, order);
        EXPECT_TRUE(isNear(moved, randomMatrix(order, order, Doubles::COMPLEX)));
        EXPECT_TRUE(isNear(narrow, moved));
    }
}

TEST(Matrix, ShapesKeepWhatTheyPromise) {
    Doubles matrix = randomMatrix(2, 3);
    ASSERT_TRUE(matrix.setType(Doubles::COMPLEX));
    EXPECT_EQ(matrix.getNumberOfRows(), 2U);
    // Three columns of 16 bytes each.
    EXPECT_EQ(matrix.getStride(), 48U);
    // The column count is kept even though no rows, and so no memory, exist.
    ASSERT_TRUE(matrix.setParameters(0, 5, Doubles::REAL));
    EXPECT_EQ(matrix.getNumberOfColumns(), 5U);
    EXPECT_EQ(matrix.getBaseAddress(), nullptr);
    // The same impossible size throws from the double matrix but returns false from the empty
    // float one, so callers must expect either.
    EXPECT_THROW(matrix.setDimensions(~0U, ~0U), std::bad_alloc);
    EXPECT_FALSE(Floats().setDimensions(~0U, ~0U));
    const Doubles none;
    EXPECT_EQ(none.getNumberOfRows(), 0U);
}

TEST(Matrix, FillsFromArraysAndPrints) {
    const double real[] = {1, 2, 3, 4};
    const double imaginary[] = {5, 6, 7, 8};
    Doubles matrix;
    ASSERT_TRUE(matrix.setValues(real, imaginary, 2, 2, Doubles::COLUMN_MAJOR));
    // This replaces the real part only and keeps 6i, whereas setRealValue also clears the
    // imaginary part.
    matrix.setValue(1, 0, 9);
    matrix.setRealValue(1, 1, -2);
    std::ostringstream text;
    matrix.write(text);
    EXPECT_EQ(text.str(), "1 5i   3 7i   \n9 6i   -2 0i   \n");
    EXPECT_EQ(matrix.getPhase(1, 1), std::numbers::pi);
    EXPECT_FALSE(matrix.setRealValues(nullptr, 1, 1, Doubles::ROW_MAJOR));
    // A null source is accepted when there is nothing to read, and the columns then drop to 0 as
    // well.
    EXPECT_TRUE(matrix.setRealValues(nullptr, 0, 3, Doubles::ROW_MAJOR));
    EXPECT_EQ(matrix.getNumberOfColumns(), 0U);
}

TEST(Matrix, ArithmeticEqualsNumPy) {
    for (auto type : {Doubles::REAL, Doubles::COMPLEX}) {
        const Doubles a = randomMatrix(4, 6, type);
        const Doubles b = randomMatrix(6, 4, type);
        Doubles result = (a + 3 - b.transpose()) * b;
        // The factor is 2 + 5i, and a real matrix ignores the 5, which the NumPy expression
        // imitates with iscomplexobj.
        ASSERT_TRUE(result.multiply(result, 2, 5));
        EXPECT_TRUE(
            isNear(result, numpy("(a + 3 - b.T) @ b * (2 + 5j * np.iscomplexobj(a))", a, b)));
        ASSERT_TRUE(a.energy(result));
        EXPECT_TRUE(isNear(result, numpy("(abs(a) - abs(a).mean()) ** 2", a), 1e-9));
        // Shapes that do not match give an empty matrix instead of an error.
        EXPECT_EQ((a + b).getNumberOfRows(), 0U);
        EXPECT_FALSE(a.multiply(result, a));
    }
}

TEST(Matrix, MultipliesVectorsAndPoints) {
    const Doubles matrix = matrixOf({{1, 2, 3}, {4, 5, 6}});
    std::vector<double> values{1, 0, -1};
    // Two values are needed here, not three. The refused call must leave them intact for the next
    // one, which gives (-2, -2).
    EXPECT_FALSE(matrix.multiplyLeft(values, values));
    ASSERT_TRUE(matrix.multiply(values, values));
    ASSERT_TRUE(matrix.multiplyLeft(values, values));
    EXPECT_THAT(values, ElementsAre(-10, -14, -18));
    // The missing third row counts as zeros.
    EXPECT_EQ(matrix * Point<double>(1, 1, 1), Point<double>(6, 15, 0));

    Doubles outer;
    ASSERT_TRUE(outer.addOuterProduct({1, 2, 3}, {1, 0, 2}));
    outer.setColumn({7, 8, 9}, 1);
    EXPECT_TRUE(isNear(outer, matrixOf({{1, 7, 2}, {2, 8, 4}, {3, 9, 6}})));
}

TEST(Matrix, ReducesRegions) {
    const Doubles matrix = matrixOf({{1, 2, 3}, {4, -5, 1e300}});
    EXPECT_EQ(matrix.sumRow(0), 6);
    EXPECT_EQ(matrix.sumRow(5), 0);
    EXPECT_EQ(matrix.sumColumn(1), -3);
    // Sums clip the region to the matrix, here to 4 and -5, while the extrema below refuse one
    // that sticks out.
    EXPECT_EQ(matrix.sumRegion({-1, 1, Size(3, 9)}), -1);
    double value = 0;
    EXPECT_TRUE(matrix.getMaximum(value, {0, 0, Size(2, 2)}));
    EXPECT_EQ(value, 4);
    EXPECT_TRUE(matrix.getMinimum(value, {2, 1, Size(1, 1)}));
    EXPECT_EQ(value, 1e300);
    EXPECT_FALSE(matrix.getMinimum(value, {1, 0, Size(3, 1)}));
    // The sum 6e38 exceeds the float range and is held at the largest value instead of becoming
    // infinite.
    EXPECT_EQ(matrixOf<float>({{3e38F, 3e38F}}).sum(), std::numeric_limits<float>::max());
}

TEST(Matrix, InverseAndDeterminantEqualNumPy) {
    const Doubles a = randomMatrix(7, 7);
    Doubles inverse;
    ASSERT_TRUE(a.invert(inverse, 1e30));
    EXPECT_TRUE(isNear(inverse, numpy("np.linalg.inv(a)", a), 1e-10));
    double determinant = 0;
    ASSERT_TRUE(a.determinant(determinant));
    EXPECT_NEAR(determinant / numpy("np.linalg.det(a)", a)(0, 0), 1, 1e-10);

    const Doubles singular = matrixOf({{1, 2}, {2, 4}});
    EXPECT_FALSE(singular.invert(inverse, 0));
    EXPECT_TRUE(singular.determinant(determinant));
    EXPECT_EQ(determinant, 0);
    EXPECT_FALSE(randomMatrix(2, 3).determinant(determinant));
    // Elimination leaves a rounding error of these, where it should leave zero.
    EXPECT_FALSE(matrixOf({{1, 2, 3}, {4, 5, 6}, {7, 8, 9}}).invert(inverse, 0));
    EXPECT_FALSE(matrixOf({{0.1, 0.3}, {0.7, 2.1}}).invert(inverse, 0));
    // The determinant is about 1e-10 although entries reach down to 1e-20, so smallness alone must
    // not count as singular.
    const Doubles ofManyUnits = matrixOf({{1e-9, 1e5, 0}, {0, 1e-9, 1e5}, {1e-20, 0, 1e-7}});
    ASSERT_TRUE(ofManyUnits.invert(inverse, 0));
    EXPECT_TRUE(isNear(ofManyUnits * inverse, numpy("np.eye(3)", ofManyUnits), 1e-5));

    Floats tooLarge;
    // The inverse, 1e40, does not fit a float, and 1e320 below does not fit a double.
    EXPECT_FALSE(matrixOf<float>({{1e-40F}}).invert(tooLarge, 0));
    EXPECT_FALSE(matrixOf({{1e-320}}).pseudoinvert(inverse));
}

TEST(Matrix, DecompositionEqualsNumPy) {
    const Doubles a = randomMatrix(9, 5);
    Doubles u, s, v;
    ASSERT_TRUE(a.svd(u, s, v));
    EXPECT_TRUE(isNear(s, numpy("np.diag(np.linalg.svd(a)[1])", a), 1e-10));
    // The columns of u and v may differ from NumPy's in sign, so only their product is compared.
    EXPECT_TRUE(isNear(u * s * v.transpose(), a, 1e-10));
    // The second matrix has rank one, so its zero singular value must be dropped rather than
    // inverted.
    for (const Doubles& tall : {a, matrixOf({{1, 1}, {2, 2}, {3, 3}})}) {
        ASSERT_TRUE(tall.pseudoinvert(u));
        EXPECT_TRUE(isNear(u, numpy("np.linalg.pinv(a)", tall), 1e-10));
    }
    // Singular values are not negative, so the sign of -3 has to go to u or v; it goes to u.
    ASSERT_TRUE(matrixOf({{-3, 0}, {0, 1}}).svd(u, s, v));
    EXPECT_TRUE(isNear(u, matrixOf({{-1, 0}, {0, 1}})));
    EXPECT_FALSE(a.transpose().svd(u, s, v));
    EXPECT_FALSE(matrixOf({{NAN, 0}, {0, 1}}).svd(u, s, v));
}

}  // namespace
}  // namespace quarnel::test
