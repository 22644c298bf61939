/*
 * Checks the state that a tracked object takes from its outline, the score that a textured object
 * derives from its size, and two Kalman filters. The filters run side by side with a plain matrix
 * version that is fed the same times, noise and measurements, and the final states must agree to
 * 1e-9. That holds only while both sides get the same steps in the same order, prediction before
 * correction.
 */
#include "quarnel/vision/TrackedObject.h"

#include <gtest/gtest.h>

#include <Eigen/Core>

#include "core/src/vision/objects/rigid/Position2DKalmanFilter.h"
#include "quarnel/vision/TexturedObject.h"
#include "quarnel/vision/Velocity1DKalmanFilter.h"

namespace quarnel::vision {
namespace {

using Points = std::vector<Point<double>>;

TEST(TrackedObject, TakesAnOutlineOrARectangle) {
    TexturedObject object;
    const Points triangle{{10.3, 5}, {20.7, 5}, {15, 9.2}};
    ASSERT_TRUE(object.initialize(triangle, 3));
    EXPECT_TRUE(object.isTracked());
    // Points on one line and outlines of two points are refused, and the checks below show that
    // the triangle is still in place afterwards.
    EXPECT_FALSE(object.initialize(Points{{1, 1}, {1, 5}, {1, 9}}, 4));
    EXPECT_FALSE(object.initialize(Points{{1, 1}, {5, 5}}, 4));
    // The region covers whole pixels, with both ends included: x from 10 to 21 makes 12 columns, y
    // from 5 to 10 makes 6 rows. The position is its middle, 10 + 12 / 2 and 5 + 6 / 2.
    EXPECT_EQ(object.getRegion(), Rectangle(10, 5, Size(12, 6)));
    EXPECT_EQ(object.getPosition(), Point<double>(16, 8));
    EXPECT_EQ(object.getVertices(), triangle);

    ASSERT_TRUE(object.initialize(Rectangle(4, 6, Size(10, 20)), 7));
    // Corners are the outermost pixels, so the right edge is 4 + 10 - 1 = 13 and the bottom 6 + 20
    // - 1 = 25.
    EXPECT_EQ(object.getVertices(), (Points{{4, 6}, {13, 6}, {13, 25}, {4, 25}}));
    object.reset();
    EXPECT_FALSE(object.isInitialized());
    EXPECT_FALSE(object.isTracked());
    EXPECT_EQ(object.getID(), 7U);
}

TEST(TexturedObject, InitializingRestoresTheAutomaticScore) {
    TexturedObject object;
    object.initialize(Rectangle(0, 0, Size(50, 50)), 1);
    EXPECT_EQ(object.getMinimumFeatureMatchScore(), 0.75);
    object.setMinimumFeatureMatchScore(-1);
    EXPECT_EQ(object.getMinimumFeatureMatchScore(), 0);
    object.initialize(Rectangle(0, 0, Size(100, 100)), 1);
    // Twice the side gives twice the score, and the value set by hand is gone.
    EXPECT_EQ(object.getMinimumFeatureMatchScore(), 1.5);
}

/// The filter in its textbook form.
struct MatrixFilter {
    Eigen::Vector2d x;
    Eigen::Matrix2d p;

    void step(double time, const Eigen::Vector2d& noise, double measured, double sigma) {
        const Eigen::Matrix2d f{{1, time}, {0, 1}};
        x = f * x;
        // The noise comes as standard deviations, is squared here and does not grow with the time
        // step.
        p = f * p * f.transpose() + Eigen::Matrix2d(noise.cwiseAbs2().asDiagonal());
        // Only the position is measured, so the first column of p stands in for the product with
        // the measurement matrix.
        const Eigen::Vector2d gain = p.col(0) / (p(0, 0) + sigma * sigma);
        x += gain * (measured - x(0));
        // The right side reads p, so it is worked out in full before p is overwritten.
        p = (p - gain * p.row(0)).eval();
    }
};

TEST(KalmanFilters, EqualTheMatrixForm) {
    Velocity1DKalmanFilter line(3, 10);
    EXPECT_FALSE(line.updateState(1));
    EXPECT_FALSE(line.updatePositionMeasurement(1, 1));
    line.initialize(100, 0, 0, 0.1);
    EXPECT_TRUE(line.updatePositionMeasurement(5, 0));  // Two certainties: the first stands.
    MatrixFilter expectedLine{{100, 0}, Eigen::Vector2d(0, 0.1).asDiagonal()};
    Position2DKalmanFilter plane;
    plane.initialize({0, 100});
    MatrixFilter expectedY{{100, 0}, Eigen::Matrix2d::Identity()};

    for (int i = 0; i < 8; ++i) {
        const double measured = 100 + i * i;
        // The steps are 0, 1 and 2 in turn; a step of 0 leaves the state alone but still adds
        // noise to p.
        line.updateState(i % 3);
        line.updatePositionMeasurement(measured, 2);
        expectedLine.step(i % 3, {3, 10}, measured, 2);
        plane.setDeltaT(0.5 + i % 3);
        plane.update({0, measured});
        expectedY.step(0.5 + i % 3, {1, 1}, measured, 1);
    }
    EXPECT_NEAR(line.getPosition(), expectedLine.x(0), 1e-9);
    EXPECT_NEAR(line.getVelocity(), expectedLine.x(1), 1e-9);
    EXPECT_NEAR(line.getVelocityUncertainty(), std::sqrt(expectedLine.p(1, 1)), 1e-9);
    EXPECT_NEAR(line.getVelocityPositionCorrelation(), expectedLine.p(1, 0), 1e-9);
    EXPECT_NEAR(plane.getPosition().getY(), expectedY.x(0), 1e-9);
    EXPECT_NEAR(plane.getVelocity().getY(), expectedY.x(1), 1e-9);
    line.reset();
    EXPECT_EQ(line.getPosition(), 0);
}

}  // namespace
}  // namespace quarnel::vision
