#include "core/src/vision/georegistration/keyframes/Levelling.h"

#include <Eigen/Cholesky>
#include <Eigen/Geometry>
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
    for (Eigen::Index i = 0; i + 2 < size; ++i) {
        normal.block<3, 3>(i, i) += bend * difference * difference.transpose();
    }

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
    for (const double timescale : kTimescales) {
        curves.push_back(fitCurve(values, weights, timescale));
    }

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

int nearestSecond(double seconds) {
    return static_cast<int>(std::lround(seconds));
}

/// What lies within half a second of a whole one.
struct Difference {
    int second;
    int count;
    tnl_vector_3 turn;
};

std::vector<Difference> averageSeconds(const std::deque<AttitudePair>& pairs, double lag) {
    const auto turns = turnsAfter(pairs, lag);
    std::vector<Difference> differences;
    for (std::size_t i = 0; i < pairs.size(); ++i) {
        if (!turns[i]) continue;
        const int second = nearestSecond(pairs[i].seconds);
        if (differences.empty() || differences.back().second != second) {
            differences.push_back({second, 0, tnl_vector_3::Zero()});
        }
        Difference& latest = differences.back();
        // Between two attitudes, it is not quite a rotation.
        const Eigen::Quaterniond turn = Eigen::Quaterniond(*turns[i]).normalized();
        latest.turn +=
            (TwistVectorFromR3x3(turn.toRotationMatrix()) - latest.turn) / ++latest.count;
    }
    return differences;
}

}  // namespace

void Levelling::add(double seconds, const tnl_matrix_3x3& registered,
                    const tnl_matrix_3x3& received) {
    _pairs.push_back({seconds, registered, received});
    const int oldest = nearestSecond(seconds) - kSecondsKept;
    while (nearestSecond(_pairs.front().seconds) <= oldest) _pairs.pop_front();
    _trend.clear();
}

double Levelling::discardFrom(double seconds) {
    const int second = nearestSecond(seconds);
    while (!_pairs.empty() && nearestSecond(_pairs.back().seconds) >= second) _pairs.pop_back();
    _trend.clear();
    return second - 0.5;
}

// A difference far off the trend counts little: in quick turns and in damaged records, the received
// angles are off by much more than their usual noise.
void Levelling::followTrend() {
    _lag = findLag(_pairs);
    const std::vector<Difference> differences = averageSeconds(_pairs, _lag);
    _firstSecond = differences.front().second;
    const int size = differences.back().second - _firstSecond + 1;
    Eigen::MatrixX3d turns = Eigen::MatrixX3d::Zero(size, 3), trend;
    Eigen::VectorXd weights = Eigen::VectorXd::Zero(size);
    for (const Difference& difference : differences) {
        turns.row(difference.second - _firstSecond) = difference.turn.transpose();
        weights[difference.second - _firstSecond] = 1;
    }
    for (int round = 0; round < kRobustRounds; ++round) {
        trend = size == 1 ? turns : fitLikelyCurves(turns, weights);
        Eigen::VectorXd squares(differences.size());
        for (Eigen::Index i = 0; i < squares.size(); ++i) {
            squares[i] = (turns - trend).row(differences[i].second - _firstSecond).squaredNorm();
        }
        const Eigen::VectorXd known = robustWeights(squares, kLeastSquares / squares.size());
        for (Eigen::Index i = 0; i < squares.size(); ++i) {
            weights[differences[i].second - _firstSecond] = known[i];
        }
    }
    for (int i = 0; i < size; ++i) _trend.push_back(trend.row(i).transpose());
}

tnl_matrix_3x3 Levelling::averageBias() {
    if (_pairs.empty()) return tnl_matrix_3x3::Identity();
    tnl_matrix_3x3 sum = tnl_matrix_3x3::Zero();
    for (const AttitudePair& pair : _pairs) {
        sum += pair.registered * turnAt(pair.seconds) * pair.registered.transpose();
    }
    return Eigen::Quaterniond(sum / _pairs.size()).normalized().toRotationMatrix();
}

tnl_matrix_3x3 Levelling::turnAt(double seconds) {
    if (_pairs.empty()) return tnl_matrix_3x3::Identity();
    if (_trend.empty()) followTrend();
    const double last = _trend.size() - 1;
    const double place = std::clamp(seconds - _firstSecond, 0.0, last);
    const tnl_vector_3 &before = _trend[std::floor(place)], &after = _trend[std::ceil(place)];
    return R3x3FromTwistVector(before + (place - std::floor(place)) * (after - before));
}

}  // namespace quarnel::vision
