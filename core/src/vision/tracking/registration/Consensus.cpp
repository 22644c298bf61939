/*
 * Refines a transform by least squares over all matches, weighted anew in each round so that those
 * far off count little. The constructor does the whole work: it converts the start and the matches
 * to common units, then improves until a step is negligible or the rounds run out. The getters
 * convert the result back to pixels.
 */
#include "core/src/vision/tracking/registration/Consensus.h"

#include <algorithm>
#include <cmath>

#include "quarnel/vision/ImageRegistrar.h"

namespace quarnel::vision {
namespace {

/// Enough to settle, from whatever a few matches give.
constexpr int kRounds = 20;
/// An error, in units of the matches' spread, that only rounding leaves.
constexpr double kExact = 1e-9;

// Moves the mean of the current places to 0 and the farthest to distance 1, so that the sums in
// `improve` have similar magnitudes. The places must not all coincide, as the spread is a divisor.
cv::Matx33d unitsOf(const std::vector<Pair>& pairs) {
    cv::Point2d middle;
    for (const Pair& pair : pairs) middle += pair.current / static_cast<double>(pairs.size());
    double spread = 0;
    for (const Pair& pair : pairs) spread = std::max(spread, cv::norm(pair.current - middle));
    return {1 / spread, 0, -middle.x / spread, 0, 1 / spread, -middle.y / spread, 0, 0, 1};
}

/// The median, without the fewest matches: a transform made from those fits them exactly.
double typicalError(std::vector<double> errors, unsigned int fewest) {
    // With 10 errors and 4 as the fewest, this picks index 7 instead of 5. The lower bound on the
    // result keeps the weights from becoming 0 / 0 when all matches fit exactly.
    const std::size_t middle = std::min((errors.size() + fewest) / 2, errors.size() - 1);
    std::ranges::nth_element(errors, errors.begin() + static_cast<std::ptrdiff_t>(middle));
    return std::max(errors[middle], kExact);
}

}  // namespace

Consensus::Consensus(const cv::Matx33d& start, const std::vector<Pair>& pairs, unsigned int type)
    : _type(type), _freedoms(Square::eye()), _toUnits(unitsOf(pairs)) {
    // Elements 6 and 7 make the perspective. In a similarity, element 4 equals element 0, and
    // element 3 is the negative of element 1. This binds only the steps, so `start` must already
    // have the form of its type.
    if (type != ImageRegistrar::PROJECTIVE) _freedoms(6, 6) = _freedoms(7, 7) = 0;
    if (type == ImageRegistrar::SIMILARITY) {
        _freedoms(4, 4) = _freedoms(3, 3) = 0;
        _freedoms(4, 0) = 1;
        _freedoms(3, 1) = -1;
    }
    _transform = _toUnits * start * _toUnits.inv();
    // The steps change the first eight elements only, which takes the last to be 1.
    _transform = _transform / _transform(2, 2);

    std::vector<Pair> inUnits;
    for (const Pair& pair : pairs) {
        inUnits.push_back({map(_toUnits, pair.reference), map(_toUnits, pair.current)});
    }
    bool moves = true;
    for (int round = 0; moves && round < kRounds; ++round) moves = improve(inUnits);
}

Consensus::Slopes Consensus::slopesAt(const cv::Point2d& current) const {
    const cv::Point3d mapped = _transform * current;
    const double x = mapped.x / mapped.z;
    const double y = mapped.y / mapped.z;
    const double u = current.x / mapped.z;
    const double v = current.y / mapped.z;
    const double one = 1 / mapped.z;
    return Slopes(u, v, one, 0, 0, 0, -x * u, -x * v, 0, 0, 0, u, v, one, -y * u, -y * v);
}

/// A step of weighted least squares. False if it changes nothing any more.
bool Consensus::improve(const std::vector<Pair>& pairs) {
    std::vector<double> errors;
    for (const Pair& pair : pairs) errors.push_back(errorOf(_transform, pair));
    const double reach = std::pow(2 * typicalError(errors, _type), 2);

    Square normal = Square::zeros();
    Elements pull = Elements::zeros();
    double squares = 0;
    double surplus = -2.0 * _type;  // Of coordinates over freedoms.
    for (std::size_t i = 0; i < pairs.size(); ++i) {
        const double square = errors[i] * errors[i];
        // With a typical error of 1 the reach is 4: an error of 1 weighs 0.64, one of 10 about
        // 0.0015.
        const double weight = std::pow(reach / (reach + square), 2);
        const cv::Point2d miss = pairs[i].reference - map(_transform, pairs[i].current);
        const Slopes slopes = slopesAt(pairs[i].current);
        normal += slopes.t() * slopes * weight;
        pull += slopes.t() * cv::Vec2d(miss.x, miss.y) * weight;
        squares += square * weight;
        surplus += 2 * weight;
    }
    Square inverse;
    // The singular values of what is not free are 0, and this leaves them out.
    cv::invert(_freedoms.t() * normal * _freedoms, inverse, cv::DECOMP_SVD);
    inverse = _freedoms * inverse * _freedoms.t();
    const Elements step = inverse * pull;
    for (int i = 0; i < 8; ++i) _transform.val[i] += step(i);
    // Scales by the variance of one coordinate. Without a surplus the matches cannot show how well
    // they agree, and the covariance is not finite.
    _covariance = inverse * (surplus > 0 ? squares / surplus : INFINITY);
    return cv::norm(step) > kExact;
}

cv::Matx33d Consensus::getTransform() const {
    const cv::Matx33d transform = _toUnits.inv() * _transform * _toUnits;
    return transform / transform(2, 2);
}

double Consensus::getUncertainty(const cv::Point2d& current) const {
    const Slopes slopes = slopesAt(map(_toUnits, current));
    // The trace adds the variances of x and y. Dividing by 1 / spread returns to pixels: 0.001 at
    // a spread of 200 is 0.2.
    return std::sqrt(cv::trace(slopes * _covariance * slopes.t())) / _toUnits(0, 0);
}

}  // namespace quarnel::vision
