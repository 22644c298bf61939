#include "core/src/vision/georegistration/keyframes/ScaleMeter.h"

#include <Eigen/Core>
#include <cmath>
#include <map>

#include "core/src/vision/georegistration/metadata/RobustWeights.h"

namespace quarnel::vision {
namespace {

constexpr std::size_t kFewestPlaces = 8, kMostPlaces = 60;
constexpr double kLeastSquare = 1;  ///< In square pixels.
constexpr double kCertainty = 4;    ///< In standard deviations.

}  // namespace

void ScaleMeter::startStretch() {
    const int stretch = _places.empty() ? 0 : _places.back().stretch + 1;
    _places.push_back({.stretch = stretch});
    if (_places.size() > kMostPlaces) _places.pop_front();
}

void ScaleMeter::add(const tnl_vector_2& tracked, const tnl_vector_2& expected) {
    Place place = _places.empty() ? Place{} : _places.back();
    place.tracked += tracked;
    place.expected += expected;
    _places.push_back(place);
    if (_places.size() > kMostPlaces) _places.pop_front();
}

// The video is exact, and the received angles are noisy: the other way round, noise alone would
// make the scale smaller than 1. What they are off by at one place does not add up along the way.
bool ScaleMeter::isOffByMoreThan(double share) const {
    const auto size = static_cast<Eigen::Index>(_places.size());
    if (_places.size() < kFewestPlaces) return false;
    Eigen::VectorXd weights = Eigen::VectorXd::Ones(size), squares(size);
    double scale = 1, doubt = 0;
    for (int round = 0; round < kRobustRounds; ++round) {
        struct Sum {
            double weight = 0;
            tnl_vector_2 tracked = tnl_vector_2::Zero(), expected = tnl_vector_2::Zero();
        };
        std::map<int, Sum> sums;
        for (Eigen::Index i = 0; i < size; ++i) {
            Sum& sum = sums[_places[i].stretch];
            sum.weight += weights[i];
            sum.tracked += weights[i] * _places[i].tracked;
            sum.expected += weights[i] * _places[i].expected;
        }
        // From the middle of each stretch.
        Eigen::MatrixX2d tracked(size, 2), expected(size, 2);
        for (Eigen::Index i = 0; i < size; ++i) {
            const Sum& sum = sums[_places[i].stretch];
            tracked.row(i) = _places[i].tracked - sum.tracked / sum.weight;
            expected.row(i) = _places[i].expected - sum.expected / sum.weight;
        }
        const double way = weights.dot(tracked.rowwise().squaredNorm());
        const double freedoms = size - 1.0 - sums.size();
        if (!(way > 0) || freedoms < 1) return false;
        scale = weights.dot(tracked.cwiseProduct(expected).rowwise().sum()) / way;
        squares = (expected - scale * tracked).rowwise().squaredNorm();
        doubt = std::sqrt(weights.dot(squares) / freedoms / way);
        weights = robustWeights(squares, kLeastSquare);
    }
    return std::abs(scale - 1) > share + kCertainty * doubt;
}

}  // namespace quarnel::vision
