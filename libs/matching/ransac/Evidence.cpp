#include "libs/matching/ransac/Evidence.h"

#include <Eigen/QR>
#include <algorithm>
#include <cmath>
#include <random>

#include "libs/multiview/estimation/Chance.h"
#include "libs/numerics/tnl_median.h"

namespace Tessel {

namespace {

using Matches = std::span<const MatchedPoints>;

/// Where a smooth motion that most matches are near takes the points of view A, and how far those
/// of view B lie from there.
struct CommonMotion {
    explicit CommonMotion(Matches matches) {
        // Few matches would bend a curved one to themselves.
        const Eigen::Index size = matches.size(), terms = size < 30 ? 3 : 6;
        Eigen::MatrixXd a(size, terms);
        Eigen::MatrixX2d b(size, 2);
        for (Eigen::Index i = 0; i < size; ++i) {
            const double x = matches[i].a.x(), y = matches[i].a.y();
            a.row(i) = Eigen::Vector<double, 6>(1, x, y, x * x, x * y, y * y).head(terms);
            b.row(i) = matches[i].b.transpose();
            if (a.row(i).allFinite() && b.row(i).allFinite()) continue;
            a.row(i).setZero();
            b.row(i).setZero();
        }
        constexpr int kRounds = 6;
        Eigen::VectorXd weights = Eigen::VectorXd::Ones(size);
        for (int round = 0; round < kRounds; ++round) {
            const Eigen::MatrixXd weighted = weights.asDiagonal() * a;
            places = a * weighted.colPivHouseholderQr().solve(weights.asDiagonal() * b);
            strays = b - places;
            const Eigen::VectorXd lengths = strays.rowwise().norm();
            const double usual = 2.5 * tnl_median(std::vector(lengths.begin(), lengths.end()));
            if (!(usual > 0)) break;
            weights = usual / lengths.array().max(usual);
        }
        strays *= std::sqrt(double(size) / (size - terms));  // As many fit by themselves.

        // The errors of view A count there as much as it is enlarged. Where that seems more than a
        // zoom, its points lie together.
        constexpr double kMostEnlarged = 4;
        const auto spread = [](const Eigen::MatrixX2d& points) {
            return (points.rowwise() - points.colwise().mean()).squaredNorm();
        };
        noise = 1 + std::min(spread(places) / spread(a.middleCols<2>(1)), kMostEnlarged);
    }

    Eigen::MatrixX2d places, strays;
    double noise;  ///< The variance of strays along an axis, where that of the positions is 1.
};

std::ptrdiff_t countBelow(const std::vector<double>& errors, double squaredError) {
    return std::ranges::count_if(errors, [&](double error) { return error < squaredError; });
}

/// The last of the nearest quarter, when that comes first. -1 where no error is finite.
std::ptrdiff_t endOfQuarter(const std::vector<double>& errors) {
    return std::min<std::ptrdiff_t>(errors.size() / 4, countBelow(errors, HUGE_VAL) - 1);
}

/// Takes less time than sorting all of them.
void putNearestQuarterFirst(std::vector<double>& errors) {
    const auto quarter = endOfQuarter(errors);
    if (quarter >= 0) std::ranges::nth_element(errors, errors.begin() + quarter);
}

/// The share of `errors` below `squaredError`. Few lie near zero: there it falls with the area, or
/// with the distance, from that of the nearest quarter.
double shareBelow(const std::vector<double>& errors, double squaredError, int dimensions) {
    const auto quarter = endOfQuarter(errors);
    if (quarter < 0) return 1.0 / (1 + errors.size());
    const double size = errors.size(), reach = errors[quarter];
    if (squaredError < reach) {
        return (quarter + 1) / size * std::pow(squaredError / reach, 0.5 * dimensions);
    }
    return countBelow(errors, squaredError) / size;
}

}  // namespace

Evidence::Evidence(Matches matches, const SquaredError& error, Bounds bounds) : _bounds(bounds) {
    const auto add = [&](std::vector<double>& errors, const MatchedPoints& points) {
        const double squared = error(points);
        errors.push_back(std::isnan(squared) ? HUGE_VAL : squared);
    };
    const CommonMotion motion(matches);
    std::vector<double> strays;
    for (std::size_t i = 0; i < matches.size(); ++i) {
        add(_errors, matches[i]);
        strays.push_back(matches[i].weight * motion.strays.row(i).squaredNorm());
    }
    // Noise alone leaves three in four matches as near, and so most where a few are mismatches.
    _moveAlike = tnl_median(strays) < 3 * motion.noise * bounds.sigma * bounds.sigma;

    constexpr std::size_t kEnough = 2000;
    const std::size_t count = std::min(20 * matches.size(), std::max(2 * matches.size(), kEnough));
    std::minstd_rand0 random;
    for (std::size_t k = 0; k < count; ++k) {
        const std::size_t i = random() % matches.size(), j = random() % matches.size();
        if (i == j) continue;
        const auto& [a, b, weight] = matches[i];
        add(_atRandom, {a, matches[j].b, weight});
        // Parallax strays along the epipolar lines, and mismatches do so in all directions. After a
        // quarter turn, both tell how far those lie from the lines.
        const tnl_vector_2 turned(-motion.strays(j, 1), motion.strays(j, 0));
        add(_astray, {a, motion.places.row(i).transpose() + turned, weight});
    }
    std::ranges::sort(_errors);
    putNearestQuarterFirst(_atRandom);
    putNearestQuarterFirst(_astray);
}

// Matches may agree far more closely than the threshold asks.
bool Evidence::isBeyondChance(int sampleSize, double tries, double risk) const {
    const auto placesOf = [&](double matches) {
        return static_cast<int>(matches / _bounds.repetition) - sampleSize;
    };
    for (const double part : {1.0, 0.5, 0.25, 0.125, 0.0625}) {
        const double squared = part * _bounds.threshold;
        const auto hits = std::ranges::lower_bound(_errors, squared) - _errors.begin();
        if (IsBeyondChance(placesOf(hits), placesOf(_errors.size()), chanceWithin(squared), tries,
                           risk)) {
            return true;
        }
    }
    return false;
}

double Evidence::chanceWithin(double squaredError) const {
    constexpr double kMargin = 1.05;
    double chance = shareBelow(_astray, squaredError, _bounds.dimensions);
    if (_moveAlike) {
        // Hardly mismatches: no search reaches less far than three times an inlier's error.
        const double reach = 9 * _bounds.threshold;
        chance = std::min(chance, std::pow(squaredError / reach, 0.5 * _bounds.dimensions));
    }
    return kMargin * std::max(std::min(chance, chanceByMisses(squaredError)),
                              shareBelow(_atRandom, squaredError, _bounds.dimensions));
}

/// By how densely the misses lie around an inlier's place. 1 when most lie next to it, since there
/// may be as many mismatches among the inliers.
double Evidence::chanceByMisses(double squaredError) const {
    const auto firstMiss = std::ranges::lower_bound(_errors, _bounds.threshold);
    const auto numMisses = _errors.end() - firstMiss;
    if (numMisses == 0 || firstMiss[numMisses / 2] < 4 * _bounds.threshold) return 1;
    // The relation has come to where they are many, and few of them say little.
    constexpr double kGain = 1.2;
    const bool onLines = _bounds.dimensions == 1;
    const double unseen = onLines ? 1 : 0.1, width = onLines ? 0 : HUGE_VAL;
    std::vector<double> others(std::ranges::upper_bound(_errors, squaredError),
                               std::ranges::lower_bound(_errors, HUGE_VAL));
    const double least = unseen / (1 + others.size()) *
                         std::pow(squaredError / _bounds.threshold, 0.5 * _bounds.dimensions);
    const double odds =
        kGain * ChanceOfInlier(std::move(others), squaredError, width, squaredError);
    return std::max(odds / (1 + odds), least);
}

}  // namespace Tessel
