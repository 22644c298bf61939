#include "core/src/vision/georegistration/keyframes/AngleLag.h"

#include <cmath>

#include "libs/numerics/tnl_median.h"

namespace quarnel::vision {
namespace {

// In seconds.
constexpr double kLongestStep = 0.5;  ///< Between attitudes to interpolate.
constexpr double kLongestLag = 2;
constexpr double kCoarseStep = 0.2, kFineStep = 0.04;

/// Turns are compared over so many pairs. A bias or a tilt hardly changes meanwhile.
constexpr std::size_t kPairsApart = 4;
constexpr std::size_t kFewestChanges = 20;
/// In square radians, so that exact attitudes are not told apart by their rounding errors.
constexpr double kLeastSquare = 1e-7;
/// The mean logarithm by which a lag must lower the changes. Without one it stays below 0.05, and
/// with one it is mostly above 0.5.
constexpr double kLeastGain = 0.2;

/// The squared angle by which each turn differs from an earlier one.
std::vector<std::optional<double>> changesAfter(const std::deque<AttitudePair>& pairs, double lag) {
    const auto turns = turnsAfter(pairs, lag);
    std::vector<std::optional<double>> changes;
    for (std::size_t i = kPairsApart; i < pairs.size(); ++i) {
        const auto &before = turns[i - kPairsApart], &now = turns[i];
        const double seconds = pairs[i].seconds - pairs[i - kPairsApart].seconds;
        const bool isKnown = before && now && seconds <= kPairsApart * kLongestStep;
        changes.push_back(isKnown ? std::optional((*now - *before).squaredNorm() / 2)
                                  : std::nullopt);
    }
    return changes;
}

}  // namespace

std::vector<std::optional<tnl_matrix_3x3>> turnsAfter(const std::deque<AttitudePair>& pairs,
                                                      double lag) {
    std::vector<std::optional<tnl_matrix_3x3>> turns;
    auto after = pairs.begin();
    for (const AttitudePair& pair : pairs) {
        const double seconds = pair.seconds - lag;
        while (after != pairs.end() && after->seconds < seconds) ++after;
        turns.emplace_back();
        if (after == pairs.end()) continue;
        if (after->seconds == seconds) {
            turns.back() = after->registered.transpose() * pair.received;
        } else if (after != pairs.begin() &&
                   after->seconds - (after - 1)->seconds <= kLongestStep) {
            const AttitudePair& before = *(after - 1);
            const double share = (seconds - before.seconds) / (after->seconds - before.seconds);
            const tnl_matrix_3x3 between =
                (1 - share) * before.registered + share * after->registered;
            turns.back() = between.transpose() * pair.received;
        }
    }
    return turns;
}

double findLag(const std::deque<AttitudePair>& pairs) {
    const auto changes = changesAfter(pairs, 0);
    std::vector<double> known;
    for (const auto& change : changes) {
        if (change) known.push_back(*change);
    }
    if (known.size() < kFewestChanges) return 0;
    const double usual = tnl_median(known) + kLeastSquare;

    // By logarithms, so that a few damaged records do not decide.
    const auto gainOf = [&](double lag) {
        const auto changesThen = changesAfter(pairs, lag);
        double gain = 0;
        for (std::size_t i = 0; i < changes.size(); ++i) {
            if (changes[i] && changesThen[i]) {
                gain += std::log((usual + *changes[i]) / (usual + *changesThen[i]));
            }
        }
        return gain / known.size();
    };
    double lag = 0, best = 0;
    const auto search = [&](double from, double to, double step) {
        for (double candidate = from; candidate < to + step / 2; candidate += step) {
            if (const double gain = gainOf(candidate); gain > best) {
                best = gain;
                lag = candidate;
            }
        }
    };
    search(-kLongestLag, kLongestLag, kCoarseStep);
    search(lag - kCoarseStep, lag + kCoarseStep, kFineStep);
    return best > kLeastGain ? lag : 0;
}

}  // namespace quarnel::vision
