#include "core/src/vision/georegistration/keyframes/Levelling.h"

#include <Eigen/Cholesky>
#include <algorithm>
#include <cmath>

#include "core/src/vision/georegistration/metadata/RobustWeights.h"
#include "libs/numerics/rotations/RotationRepresentations.h"

namespace quarnel::vision {
namespace {

constexpr int kSecondsKept = 60;
/// For how many seconds a tilt may hold, from one that swings to one that stays.
constexpr double kTimescales[] = {4, 8, 16, 32, 64, 128};
/// In square radians. Differences that sum up to less than 0.1 degrees tell no timescale.
constexpr double kLeastSquares = 3e-6;

struct Curve {
    Eigen::MatrixX3d values;
    double logLikelihood;
};

/// The likeliest curve through noisy values, whose slope changes at random: the less, the longer
/// the timescale. A weight is 0 where a value is missing.
Curve fitCurve(const Eigen::MatrixX3d& values, const Eigen::VectorXd& weights, double timescale) {
    const double bend = std::pow(timescale, 3), slope = std::pow(timescale, 2);
    const Eigen::Index size = values.rows();
    Eigen::MatrixXd normal = weights.asDiagonal();
    normal.topLeftCorner<2, 2>() += slope * Eigen::Matrix2d{{1, -1}, {-1, 1}};
    const Eigen::Vector3d difference(1, -2, 1);
    for (Eigen::Index i = 0; i + 2 < size; ++i)
        normal.block<3, 3>(i, i) += bend * difference * difference.transpose();

    const Eigen::LDLT<Eigen::MatrixXd> solver(normal);
    const Eigen::MatrixX3d weighted = weights.asDiagonal() * values;
    const Eigen::MatrixX3d curve = solver.solve(weighted);
    const double squares = weighted.cwiseProduct(values - curve).sum() + kLeastSquares;
    const double logDeterminant =
        solver.vectorD().array().log().sum() - (size - 2) * std::log(bend) - std::log(slope);
    return {curve, -1.5 * (logDeterminant + weights.sum() * std::log(squares))};
}

/// How long the tilt holds is not known, so the curve of each timescale counts by its likelihood.
Eigen::MatrixX3d fitLikelyCurves(const Eigen::MatrixX3d& values, const Eigen::VectorXd& weights) {
    std::vector<Curve> curves;
    for (const double timescale : kTimescales)
        curves.push_back(fitCurve(values, weights, timescale));

    const double best = std::ranges::max(curves, {}, &Curve::logLikelihood).logLikelihood;
    Eigen::MatrixX3d sum = Eigen::MatrixX3d::Zero(values.rows(), 3);
    double shares = 0;
    for (const Curve& curve : curves) {
        const double share = std::exp(curve.logLikelihood - best);
        sum += share * curve.values;
        shares += share;
    }
    return sum / shares;
}

}  // namespace

void Levelling::add(double seconds, const tnl_matrix_3x3& registered,
                    const tnl_matrix_3x3& received) {
    const int second = static_cast<int>(std::lround(seconds));
    if (_differences.empty() || _differences.back().second != second)
        _differences.push_back({second, 0, tnl_vector_3::Zero()});
    Difference& latest = _differences.back();
    const tnl_vector_3 turn = TwistVectorFromR3x3(registered.transpose() * received);
    latest.turn += (turn - latest.turn) / ++latest.count;

    while (_differences.front().second <= second - kSecondsKept) _differences.pop_front();
    _trend.clear();
}

double Levelling::discardFrom(double seconds) {
    const int second = static_cast<int>(std::lround(seconds));
    while (!_differences.empty() && _differences.back().second >= second) _differences.pop_back();
    _trend.clear();
    return second - 0.5;
}

// A difference far off the trend counts little: in quick turns and in damaged records, the received
// angles are off by much more than their usual noise.
void Levelling::followTrend() {
    const int first = _differences.front().second;
    const int size = _differences.back().second - first + 1;
    Eigen::MatrixX3d turns = Eigen::MatrixX3d::Zero(size, 3), trend;
    Eigen::VectorXd weights = Eigen::VectorXd::Zero(size);
    for (const Difference& difference : _differences) {
        turns.row(difference.second - first) = difference.turn.transpose();
        weights[difference.second - first] = 1;
    }
    for (int round = 0; round < kRobustRounds; ++round) {
        trend = size == 1 ? turns : fitLikelyCurves(turns, weights);
        Eigen::VectorXd squares(_differences.size());
        for (Eigen::Index i = 0; i < squares.size(); ++i)
            squares[i] = (turns - trend).row(_differences[i].second - first).squaredNorm();
        const Eigen::VectorXd known = robustWeights(squares, kLeastSquares / squares.size());
        for (Eigen::Index i = 0; i < squares.size(); ++i)
            weights[_differences[i].second - first] = known[i];
    }
    for (int i = 0; i < size; ++i) _trend.push_back(trend.row(i).transpose());
}

tnl_matrix_3x3 Levelling::turnAt(double seconds) {
    if (_differences.empty()) return tnl_matrix_3x3::Identity();
    if (_trend.empty()) followTrend();
    const double last = _trend.size() - 1;
    const double place = std::clamp(seconds - _differences.front().second, 0.0, last);
    const tnl_vector_3 &before = _trend[std::floor(place)], &after = _trend[std::ceil(place)];
    return R3x3FromTwistVector(before + (place - std::floor(place)) * (after - before));
}

}  // namespace quarnel::vision
