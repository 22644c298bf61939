#include "libs/multiview/estimation/Chance.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <iterator>
#include <limits>
#include <utility>

namespace {

/// By the errors of some mismatches, of which those below `least` were left out.
double ChanceOfInlier(std::vector<double> squaredErrors, double threshold, int dimensions,
                      double least) {
    const auto area = [&](double squaredError) { return std::pow(squaredError, 0.5 * dimensions); };
    std::ranges::sort(squaredErrors);
    const auto size = static_cast<double>(squaredErrors.size());
    double chance = 0, within = 0;
    for (const double squaredError : squaredErrors) {
        ++within;
        if (squaredError < 2 * least) continue;  // The ring between them is too thin to judge by.
        // Few may lie near by accident.
        const double expected = (within - std::sqrt(within)) / size;
        const double ring = area(std::max(squaredError, threshold)) - area(least);
        // Within `least` they lie as densely, and count among all.
        chance = std::max(chance, expected * area(threshold) / (ring + expected * area(least)));
    }
    return std::min(chance, 1.0);
}

}  // namespace

int CountPlaces(tmv_points_2d points, double reach) {
    const double apart = std::max(2 * reach, std::numeric_limits<double>::min());
    std::vector<tnl_vector_2> ordered;
    ordered.reserve(points.size());
    std::ranges::copy_if(points, std::back_inserter(ordered), &tnl_vector_2::allFinite);
    std::ranges::sort(ordered, {}, [](const tnl_vector_2& point) { return point.x(); });

    // The places so far, which take the points' memory; and in lists those of like y: the last of
    // each, and the one before any.
    constexpr int kNone = -1;
    int count = 0;
    std::vector<int> before(ordered.size()), last(std::bit_ceil(ordered.size() + 1), kNone);
    const auto lastAt = [&](double y) -> int& {
        const double band = std::clamp(std::floor(y / apart), -1e18, 1e18);
        return last[static_cast<std::int64_t>(band) & (last.size() - 1)];
    };
    const auto repeats = [&](const tnl_vector_2& point) {
        for (const double y : {point.y() - apart, point.y(), point.y() + apart}) {
            for (int i = lastAt(y); i != kNone; i = before[i]) {
                if (ordered[i].x() < point.x() - apart) break;
                if ((ordered[i] - point).squaredNorm() <= apart * apart) return true;
            }
        }
        return false;
    };
    for (const tnl_vector_2& point : ordered) {
        if (repeats(point)) continue;
        before[count] = std::exchange(lastAt(point.y()), count);
        ordered[count++] = point;
    }
    return count;
}

bool IsBeyondChance(int hits, int places, double chance, double tries) {
    constexpr double kRisk = 0.01;
    if (hits <= places * chance) return false;
    const int misses = places - hits;
    double logarithm = std::log(tries) + misses * std::log1p(-chance);
    for (int k = 1; k <= hits; ++k) logarithm += std::log(chance * (misses + k) / k);
    // More hits than these are likely by a factor that falls with each.
    const double factor = misses * chance / ((hits + 1) * (1 - chance));
    return logarithm - std::log1p(-factor) < std::log(kRisk);
}

double ChanceOfMismatch(int size, const std::function<double(int, int)>& squaredError,
                        double threshold, int dimensions, int pairs) {
    const auto error = [&](int i, int j) {
        const double e = squaredError(i, j);
        return std::isnan(e) ? HUGE_VAL : e;
    };
    // A search may have kept the mismatches near. Those nearest may be matches with more noise.
    const double least = 4 * threshold;
    std::vector<double> mismatches;
    for (int i = 0; i < size; ++i) {
        if (const double e = error(i, i); e > least) mismatches.push_back(e);
    }
    // Or the points lie close together.
    std::vector<double> paired;
    const int farthest = (size - 1) / 2, shifts = std::clamp(pairs / size, 1, farthest);
    for (int k = 1; k <= shifts; ++k) {
        const int shift = static_cast<int>(std::int64_t{k} * farthest / shifts);
        for (int i = 0; i < size; ++i) paired.push_back(error(i, (i + shift) % size));
    }
    // The model has come to where they lie densest.
    constexpr double kGain = 1.5;
    return std::max(kGain * ChanceOfInlier(std::move(mismatches), threshold, dimensions, least),
                    ChanceOfInlier(std::move(paired), threshold, dimensions, 0));
}
