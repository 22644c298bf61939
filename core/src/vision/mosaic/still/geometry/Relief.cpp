#include "core/src/vision/mosaic/still/geometry/Relief.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <numeric>

#include "libs/numerics/tnl_median.h"
#include "libs/numerics/tnl_solve_3x3.h"

namespace quarnel::vision::sim {
namespace {

/// Neighbouring points are about as high as each other, so all those that a view shows say no more
/// about the ground than so many would that have nothing to do with each other.
constexpr double kHeightsInAView = 9;

/// By how much of a picture's width its neighbours see a point move that lies higher by as much as
/// the cameras do.
constexpr double kParallax = 0.3;

/// How many times smaller the squared errors get where points are free to rise above level ground.
constexpr double kAbsorbedNoise = 2.3;

/// From the median to the standard deviation.
constexpr double kDeviationsInMedian = 1.48;

}  // namespace

Relief::Relief(const tbl_scene_euclidean* scene, int pointCount, int viewCount,
               const tnl_vector_4& plane, double cameraHeight)
    : tbl_prior_impl(scene),
      _pointCount(pointCount),
      _viewCount(viewCount),
      _plane(plane / plane.head<3>().norm()),
      _cameraHeight(cameraHeight) {}

void Relief::update(double usualError) {
    std::vector<double> heights;
    for (int point = 0; point < _pointCount; ++point) heights.push_back(getHeight(point));
    // Where their pull on the points is even, or the ground would creep on with each update.
    const double level = std::accumulate(heights.begin(), heights.end(), 0.0) / _pointCount;
    _plane.w() -= level;
    for (double& height : heights) height = std::abs(height - level);
    _spread = kDeviationsInMedian * tnl_median(heights);

    // What the errors on level ground leave for relief once the noise is taken out of them.
    double variance = _levelError * _levelError - kAbsorbedNoise * usualError * usualError;
    if (_levelError == 0) variance = std::pow(_levelError = usualError, 2);
    const double reliefError = std::sqrt(std::max(variance, std::pow(_levelError / 10, 2)));
    const double expectedSpread = reliefError / kParallax * _cameraHeight;
    _stiffness =
        usualError / expectedSpread * std::sqrt(kHeightsInAView * _viewCount / _pointCount);
}

tnl_vector_4 Relief::fitPlane() const {
    const tnl_vector_3 normal = _plane.head<3>(), across = normal.unitOrthogonal();
    const tnl_vector_3 down = normal.cross(across);
    Eigen::MatrixX3d places(_pointCount, 3);
    Eigen::VectorXd heights(_pointCount);
    for (int point = 0; point < _pointCount; ++point) {
        const tnl_vector_3 p = scene().point_array().get(point).hnormalized();
        places.row(point) << across.dot(p), down.dot(p), 1;
        heights[point] = getHeight(point);
    }
    // Trees and wrong matches count for little.
    tnl_vector_3 slope = tnl_vector_3::Zero();
    for (int round = 0; round < 10; ++round) {
        const Eigen::ArrayXd errors = (heights - places * slope).array();
        const Eigen::VectorXd weights = 1 / (1 + (errors / _spread).square());
        const tnl_matrix_3x3 squares = places.transpose() * weights.asDiagonal() * places;
        slope = tnl_solve_3x3(squares, places.transpose() * weights.cwiseProduct(heights));
    }
    tnl_vector_4 plane = _plane;
    plane.head<3>() -= slope[0] * across + slope[1] * down;
    plane.w() -= slope[2];
    return slope.allFinite() ? plane : _plane;
}

void Relief::compute_residuals(tnl_vector_view residuals) {
    for (int point = 0; point < _pointCount; ++point) {
        residuals[point] = _stiffness * getHeight(point);
    }
}

void Relief::jacobian_of_kind_4(int residual, Eigen::Ref<tnl_matrix> rows) {
    const tbl_X& X = scene().point_array().get(residual);
    rows.row(0) = _stiffness / X.w() * _plane;
    rows(0, 3) -= _stiffness * _plane.dot(X) / (X.w() * X.w());
}

double Relief::getHeight(int point) const {
    const tbl_X& X = scene().point_array().get(point);
    return _plane.dot(X) / X.w();
}

}  // namespace quarnel::vision::sim
