/*
 * Gathers weighted colours as running sums; mean and covariance are worked out from them when two
 * palettes are compared.
 */
#include "core/src/vision/objects/rigid/Palette.h"

#include <Eigen/Dense>
#include <cmath>

namespace quarnel::vision::objects {

/// In squared grey levels.
constexpr double kNoise = 30;

void Palette::add(const Colour& colour, double weight) {
    const Eigen::Vector3d value = colour.head<3>().matrix().cast<double>();
    _weight += weight;
    _sum += weight * value;
    _squares += weight * value * value.transpose();
}

Eigen::Matrix3d Palette::covariance() const {
    const Eigen::Vector3d mean = _sum / _weight;
    // The noise on the diagonal keeps the matrix invertible even if every colour was the same.
    return _squares / _weight - mean * mean.transpose() + kNoise * Eigen::Matrix3d::Identity();
}

double distance(const Palette& a, const Palette& b) {
    // Without weight the means would be 0 / 0.
    if (a.isEmpty() || b.isEmpty()) return 0;
    const Eigen::Matrix3d first = a.covariance();
    const Eigen::Matrix3d second = b.covariance();
    const Eigen::Matrix3d both = (first + second) / 2;
    const Eigen::Vector3d between = a._sum / a._weight - b._sum / b._weight;
    // Two plain palettes whose reds differ by 30 give 900 / 30 / 8 = 3.75, and a logarithm of 0.
    return between.dot(both.inverse() * between) / 8 +
           std::log(both.determinant() / std::sqrt(first.determinant() * second.determinant())) / 2;
}

}  // namespace quarnel::vision::objects
