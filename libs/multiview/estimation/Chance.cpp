#include "libs/multiview/estimation/Chance.h"

#include <algorithm>
#include <cmath>

bool IsBeyondChance(int hits, int places, double chance, double tries, double risk) {
    if (hits <= places * chance) return false;
    const int misses = places - hits;
    double logarithm = std::log(tries) + misses * std::log1p(-chance);
    for (int k = 1; k <= hits; ++k) logarithm += std::log(chance * (misses + k) / k);
    // More hits than these are likely by a factor that falls with each.
    const double factor = misses * chance / ((hits + 1) * (1 - chance));
    return logarithm - std::log1p(-factor) < std::log(risk);
}

double ChanceOfInlier(std::vector<double> squaredErrors, double threshold, double width,
                      double least) {
    const auto area = [&](double squaredError) {
        const double radius = std::sqrt(squaredError);
        return radius * std::min(radius, std::max(width, std::sqrt(threshold)));
    };
    std::ranges::sort(squaredErrors);
    const auto size = static_cast<double>(squaredErrors.size());
    double chance = 0, within = 0;
    for (const double squaredError : squaredErrors) {
        ++within;
        if (squaredError < 2 * least) continue;  // The ring between them is too thin to judge by.
        // Few may lie near by accident.
        const double expected = (within - std::sqrt(within)) / size;
        const double ring = area(std::max(squaredError, threshold)) - area(least);
        chance = std::max(chance, expected * threshold / ring);
    }
    return std::min(chance, 1.0);
}
