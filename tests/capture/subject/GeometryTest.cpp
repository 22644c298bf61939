/*
 * Checks rotations, convex hulls and lens distortion against SciPy, numeric derivatives, known
 * shapes and their own inverses. Reference runs a Python script for one topic and hands out its
 * numbers in sequence, so a test must read them in exactly the order in which the script prints
 * them. The lens tests cover the closed correction, its iterative inverse, and the radius beyond
 * which no inverse exists.
 */
#include <gmock/gmock.h>

#include <set>
#include <sstream>

#include "capture/subject/geometry/ConvexHull.h"
#include "capture/subject/geometry/RadialDistortion.h"
#include "capture/subject/geometry/RadialRoot.h"
#include "libs/numerics/rotations/Rotations.h"
#include "tests/support/Process.h"

namespace CorePandrelTypesUtils {
namespace {

using namespace testing;

// Turns the script's output into a stream of numbers. Reading past the end or into other text
// throws, so output that is too short fails the test instead of supplying zeros.
class Reference {
public:
    explicit Reference(const char* topic)
        : _numbers(quarnel::test::runPython("tests/capture/subject/reference.py", {topic})) {
        _numbers.exceptions(std::ios::failbit);
    }

    // Takes the next Count numbers and moves on, so two calls in one expression would depend on
    // the order of evaluation.
    template <std::size_t Count>
    std::array<double, Count> next() {
        std::array<double, Count> values;
        for (double& value : values) _numbers >> value;
        return values;
    }

private:
    std::istringstream _numbers;
};

TEST(Rotations, EqualSciPys) {
    Reference scipy("rotations");
    for (int round = 0; round < 20; ++round) {
        // A round consumes 3 + 9 + 3 + 4 numbers: the vector, its matrix, the shortest equivalent
        // vector and the quaternion.
        TVector3 vector = scipy.next<3>();
        TMatrix3 matrix;
        RotationMatrixFromRotationVector(vector, matrix);
        EXPECT_THAT(matrix, Pointwise(DoubleNear(1e-9), scipy.next<9>()));

        const TVector3 shortest = scipy.next<3>();
        WrapRotationVector(vector);
        EXPECT_THAT(vector, Pointwise(DoubleNear(1e-9), shortest));
        QuaternionToRotationVector(vector, scipy.next<4>());
        EXPECT_THAT(vector, Pointwise(DoubleNear(1e-9), shortest));
    }
}

TEST(Rotations, DerivativesEqualCentralDifferences) {
    constexpr double kStep = 1e-6;
    // Zero and a nearly zero vector are included because the usual formulas divide by the angle.
    for (const TVector3 vector : {TVector3{}, {1e-14, 0, 0}, {0.1, -0.2, 0.05}, {-2, 1, 1.5}}) {
        std::array<double, 27> derivatives;
        RotationMatrixDerivatives(vector, derivatives);
        for (int k = 0; k < 3; ++k) {
            TVector3 below = vector, above = vector;
            below[k] -= kStep;
            above[k] += kStep;
            TMatrix3 low, high;
            RotationMatrixFromRotationVector(below, low);
            RotationMatrixFromRotationVector(above, high);
            for (int i = 0; i < 9; ++i) {
                // The nine entries for component k start at 9 * k. With a step of 1e-6 the
                // difference quotient is off by about 1e-10 through rounding and less through
                // truncation, well inside 1e-8.
                EXPECT_NEAR(derivatives[9 * k + i], (high[i] - low[i]) / (2 * kStep), 1e-8);
            }
        }
    }
}

TEST(Rotations, TheCubeHas24) {
    const std::vector<TMatrix3> rotations = AxisAlignedRotations();
    // The set drops duplicates, so 24 means 24 different matrices: six directions for one axis
    // times four turns about it.
    EXPECT_EQ(std::set(rotations.begin(), rotations.end()).size(), 24u);
    EXPECT_THAT(rotations[0], ElementsAre(1, 0, 0, 0, 1, 0, 0, 0, 1));
    // Besides the number of rotations, their order is fixed: the identity comes first and a
    // quarter turn about x is at index 2.
    EXPECT_THAT(rotations[2], ElementsAre(1, 0, 0, 0, 0, -1, 0, 1, 0));
}

TEST(ConvexHull, EqualsSciPysAndHandlesSmallCases) {
    Reference scipy("hull");
    // The 150 numbers are 50 points of three coordinates. The temporary array lives only until the
    // end of this statement, so the hull cannot be allowed to refer to it.
    const auto hull = ComputeConvexHull(scipy.next<150>().data(), 3, 50);
    const auto [vertices, volume] = scipy.next<2>();
    EXPECT_EQ(hull.m_Vertices.size(), vertices);
    EXPECT_NEAR(hull.m_Volume, volume, 1e-9);

    // The same numbers serve twice: as the one-dimensional points 3, -1 and 2, whose hull is the
    // two extremes, and as two points in the plane, which are too few to enclose an area.
    const float line[] = {3, -1, 2, 5};
    EXPECT_THAT(ComputeConvexHull(line, 1, 3).m_Vertices,
                ElementsAre(ElementsAre(-1), ElementsAre(3)));
    EXPECT_THROW(ComputeConvexHull(line, 2, 2), std::exception);
    // The first four points form a proper tetrahedron, so only the NaN in the fifth can be the
    // reason for the exception.
    const double damaged[] = {0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 1, 1, NAN, 1, 0.2, 0.3, 2};
    EXPECT_THROW(ComputeConvexHull(damaged, 3, 6), std::invalid_argument);
}

TEST(RadialDistortion, DistortUndoesCorrectAcrossTheImage) {
    // The last one's field ends just outside the corners.
    const double lenses[][2] = {
        {0, 0},         {2e-7, 0},   {-1e-7, 0},           {0, 3e-13},         {2e-7, -5e-14},
        {-3e-7, 4e-13}, {1e-300, 0}, {-6.25e-7, 1.75e-13}, {-1.0675e-6, 5e-13}};
    for (const auto [k1, k2] : lenses) {
        // A radius r is corrected to r + k1*r^3 + k2*r^5, which can be inverted as long as its
        // slope stays positive. For the last lens the slope reaches zero at r^2 of about 539306,
        // and the image corners lie at 640^2 + 360^2 = 539200.
        const VRadialDistortion lens(640, 360, k1, k2, 1);
        for (double x = 0; x <= 1280; x += 80) {
            for (double y = 0; y <= 720; y += 90) {
                double idealX, idealY, seenX, seenY;
                lens.Correct(x, y, idealX, idealY);
                lens.Distort(idealX, idealY, seenX, seenY);
                EXPECT_LT(std::hypot(seenX - x, seenY - y), 1e-4) << k1 << ' ' << k2;
            }
        }
    }
}

TEST(RadialDistortion, PutsWhatItCannotShowAtTheEdgeOfItsField) {
    const VRadialDistortion lens(640, 360, -1e-6 / 3, 0, 1);  // Folds 1000 pixels from the centre.
    double x, y;
    // The corrected radius peaks at 1000 * (1 - 1/3), about 667, so neither 700 nor 5000 has a
    // matching seen radius. Both must land on the fold, at x = 640 - 1000 = -360.
    for (const double ideal : {700.0, 5000.0}) {
        lens.Distort(640 - ideal, 360, x, y);
        EXPECT_NEAR(x, -360, 1e-9);
    }
}

TEST(RadialDistortion, OnlyCorrectAppliesTheAspectRatio) {
    const auto lens = VRadialDistortion::Create({"urn", 2.0}, {"urn", {10, 20}, {0.01, 0}});
    const VRadialDistortion* const model = lens.get();
    double point[] = {13, 22};  // 5 from the centre once y is doubled, so the scale is 1.25
    // Input and output are the same array, which the function has to support. The aspect ratio
    // enters only the radius: y moves from 20 + 2 to 20 + 2 * 1.25 = 22.5.
    CorrectPoint(&model, point, point);
    EXPECT_DOUBLE_EQ(point[0], 13.75);
    EXPECT_DOUBLE_EQ(point[1], 22.5);

    // The offset (3.75, 5) has radius 6.25, which is the correction of radius 5, so it shrinks by
    // 0.8 to (3, 4). No doubling of y takes part.
    const double ideal[] = {13.75, 25};
    DistortPoint(&model, ideal, point);
    EXPECT_NEAR(point[0], 13, 1e-7);
    EXPECT_NEAR(point[1], 24, 1e-7);
}

TEST(RadialRoot, InvertsTheLensAlsoWhereItHasNoCurvature) {
    for (const auto& [k1, k2] :
         {std::pair{1e-7, 2e-13}, {-2e-7, 1e-13}, {1e-25, 0.0}, {0.0, 0.0}}) {
        const double r = 600;
        // The third value is the corrected radius of r itself, which makes 600 the root to be
        // found from a start at 500.
        const VRadialEquation lens{k1, k2, r + k1 * r * r * r + k2 * r * r * r * r * r};
        EXPECT_NEAR(lens.PolishRadialRoot(500, 20, 1e-9, 1e-10), r, 1e-8);
        // With no steps allowed, the starting value comes back unchanged.
        EXPECT_EQ(lens.PolishRadialRoot(500, 0, 1e-9, 1e-10), 500);
    }
}

}  // namespace
}  // namespace CorePandrelTypesUtils
