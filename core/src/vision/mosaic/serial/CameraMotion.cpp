#include "core/src/vision/mosaic/serial/CameraMotion.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <algorithm>
#include <cmath>

namespace quarnel::vision::serial {
namespace {

/// Square pixels by which each frame's step differs from the last, however steady the camera.
constexpr double kLeastChange = 1e-4;
/// Shifts are averaged over about so many pictures,
constexpr double kMemory = 4;
/// which leaves this share of their variance.
constexpr double kMeanVariance = 1 / (2 * kMemory - 1);

/// With 1 in the last place, so that maps that differ little can be added up.
tnl_matrix_3x3 scaled(const tnl_matrix_3x3& map) {
    return map / map(2, 2);
}

/// Of where two maps take the corners, in square pixels.
double meanSquareDistance(const tnl_matrix_3x3& a, const tnl_matrix_3x3& b,
                          const Rectangle& region) {
    double sum = 0;
    for (const double x : {0U, region.getWidth()}) {
        for (const double y : {0U, region.getHeight()}) {
            const tnl_vector_3 corner(region.getX() + x, region.getY() + y, 1);
            sum += ((a * corner).hnormalized() - (b * corner).hnormalized()).squaredNorm();
        }
    }
    return sum / 4;
}

}  // namespace

tnl_matrix_3x3 CameraMotion::expectedMap(int frames) const {
    tnl_matrix_3x3 map = tnl_matrix_3x3::Identity(), power = _step;
    for (; frames > 0; frames /= 2) {
        if (frames % 2 == 1) map = scaled(map * power);
        power = scaled(power * power);
    }
    return map;
}

void CameraMotion::takeIn(const Sight& sight, const Rectangle& region) {
    const bool wasKnown = isKnown();
    const tnl_matrix_3x3 expected = expectedMap(sight.frames);
    goOn(sight.frames, sight.error);
    _seen = scaled(sight.map);
    const tnl_matrix_3x3 surprise = _seen - expected;
    const auto meanSquare = [&](const tnl_matrix_3x3& change) {
        return meanSquareDistance(expected + change, expected, region);
    };

    // Shifts are small, and as often one way as the other. What isn't is the camera's.
    const double variance = sight.shift * sight.shift;
    const tnl_matrix_3x3 mean = _meanShift + (surprise - _meanShift) / kMemory;
    const double change =
        std::max(meanSquare(surprise) / 4, meanSquare(mean) / kMeanVariance / 2) - variance;
    if (change > _covariance(0, 0)) _covariance *= change / _covariance(0, 0);

    const Eigen::Vector2d gain = _covariance.col(0) / (_covariance(0, 0) + variance);
    _covariance -= gain * _covariance.row(0).eval();
    _map = expected + gain[0] * surprise;
    _step += gain[1] * surprise;
    _meanShift += ((1 - gain[0]) * surprise - _meanShift) / kMemory;

    const double distance = std::sqrt(meanSquare(surprise));
    _shift = (1 - gain[0]) * distance;
    _uncertainty = std::sqrt(_covariance(0, 0));
    // Noisy pictures may err less than they differ. It shows in how they agree with the motion.
    if (wasKnown) _uncertainty = std::min(_uncertainty, 2 * distance);
}

CameraMotion CameraMotion::fromHere() const {
    CameraMotion motion;
    motion._step = _step;
    motion._covariance(1, 1) = _covariance(1, 1);
    return motion;
}

void CameraMotion::goOn(int frames, double error) {
    const Eigen::Matrix2d motion{{1, double(frames)}, {0, 1}};
    _covariance = motion * _covariance * motion.transpose();
    _covariance(0, 0) += error * error;
    _covariance(1, 1) += kLeastChange * frames;
}

tnl_matrix_3x3 CameraMotion::unshift() const {
    return scaled(_map.inverse() * _seen);
}

}  // namespace quarnel::vision::serial
