/*
 * Builds geometry with known answers for testing estimators: two cameras over a cloud of points,
 * and matches under a homography with noise and outliers. TwoViews draws its points and second
 * pose once, then moveTo() derives the cameras and images from them. The remaining functions
 * compare matrices regardless of scale and lay points out as matrix rows.
 */
#include "tests/support/multiview/TwoViews.h"

#include <Eigen/LU>
#include <algorithm>
#include <random>

#include "libs/multiview/geometry/CameraUtils.h"
#include "libs/multiview/geometry/PolygonUtils.h"
#include "libs/numerics/rotations/RotationRepresentations.h"

namespace quarnel::test {
namespace {

constexpr double kWidth = 1280, kHeight = 720;

}  // namespace

TwoViews::TwoViews(unsigned seed, int count, double focalLength)
    : K{{focalLength, 0, 500}, {0, 1.02 * focalLength, 375}, {0, 0, 1}} {
    std::mt19937 random(seed);
    std::uniform_real_distribution<double> uniform(-1, 1);
    const auto inCube = [&] {
        return tnl_vector_3{uniform(random), uniform(random), uniform(random)};
    };
    // The depth grows with the focal length: at 900 the cloud is centred 6 away and spans depths 4
    // to 8, so every point lies in front of the first camera.
    const tnl_vector_3 middle(0, 0, focalLength / 150);
    const tnl_matrix_3x3 rotation = R3x3FromTwistVector(0.4 * inCube());
    // Solved from R (middle - C) = middle + a random offset, so the second camera sees the middle
    // of the cloud within 1 of where the first does, along each axis.
    const tnl_vector_3 centre = middle - rotation.transpose() * (middle + inCube());
    for (int i = 0; i < count; ++i) X.push_back(middle + 2 * inCube());
    moveTo(rotation, centre);
}

void TwoViews::moveTo(const tnl_matrix_3x3& rotation, const tnl_vector_3& centre) {
    R = rotation;
    C = centre;
    P0 = K * tmv_camera::Identity();
    P1 = CameraUtils::ComposeP(K, R, C);
    // The points in X stay as they are; only their images are replaced, so that x0[i], x1[i] and
    // X[i] keep belonging together.
    x0.clear();
    x1.clear();
    for (const tnl_vector_3& point : X) {
        x0.push_back(tmv_transfer(K, tmv_dehomogenize(point)));
        x1.push_back(tmv_dehomogenize(tnl_vector_3(K * R * (point - C))));
    }
}

tnl_matrix_3x3 TwoViews::essential() const {
    // With X seen as X and as R (X - C), the product (X - C)^T R^T R [C]x X is (X - C) . (C x X),
    // which is 0.
    return R * tnl_cross_matrix(C);
}

tnl_matrix_3x3 TwoViews::fundamental() const {
    return K.inverse().transpose() * essential() * K.inverse();
}

std::vector<tnl_vector_2> TwoViews::ideal(tmv_points_2d x) const {
    return tmv_dehomogenize(tmv_transform_points(K.inverse(), x));
}

PlanarMatches::PlanarMatches(unsigned seed, int count, const tnl_matrix_3x3& H, double noise,
                             int outliers)
    : H(H) {
    std::mt19937 random(seed);
    std::uniform_real_distribution<double> uniform;
    std::normal_distribution<double> normal;
    const auto anywhere = [&] {
        return tnl_vector_2{kWidth * uniform(random), kHeight * uniform(random)};
    };
    const auto observed = [&](const tnl_vector_2& x) {
        return tnl_vector_3{x.x() + noise * normal(random), x.y() + noise * normal(random), 1};
    };
    for (int i = 0; i < count; ++i) {
        const tnl_vector_2 x = anywhere();
        first.push_back(observed(x));
        // The noise is added after the exact point has been mapped, so the errors in the two
        // images are independent. With 3 outliers, matches 0 to 2, 10 to 12 and so on go astray.
        second.push_back(observed(i % 10 < outliers ? anywhere() : tmv_transfer(H, x)));
    }
}

double PlanarMatches::cornerError(const tnl_matrix_3x3& estimate) const {
    tnl_vector_4 errors;
    int i = 0;
    for (const tnl_vector_2& x : PolygonUtils::RectangleCorners(0, 0, kWidth, kHeight)) {
        errors[i++] = (tmv_transfer(estimate, x) - tmv_transfer(H, x)).norm();
    }
    // Propagating NaN keeps a degenerate estimate from passing on the strength of its other
    // corners.
    return errors.maxCoeff<Eigen::PropagateNaN>();
}

double differenceUpToScale(const tnl_matrix& a, const tnl_matrix& b) {
    // Takes the better of both signs: for b = -2a the difference has norm 2 but the sum 0, so the
    // result is 0. A zero matrix gives NaN.
    return std::min((a / a.norm() - b / b.norm()).norm(), (a / a.norm() + b / b.norm()).norm());
}

tnl_matrix rowsOf(tmv_points_2d points) {
    // Reads the points as one contiguous run of coordinates, so there must be at least one point.
    return tnl_matrix::Map(points.front().data(), std::ssize(points), 2);
}

tnl_matrix rowsOf(tmv_points_3d points) {
    return tnl_matrix::Map(points.front().data(), std::ssize(points), 3);
}

}  // namespace quarnel::test
