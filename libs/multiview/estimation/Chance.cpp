#include "libs/multiview/estimation/Chance.h"

#include <cmath>

// By Chernoff's bound on the binomial distribution.
bool IsBeyondChance(double hits, double places, double chance, double tries) {
    constexpr double kRisk = 0.001;
    if (!(hits > 0)) return false;
    const double share = hits / places, misses = places - hits;
    if (share <= chance) return false;
    const double surprise = hits * std::log(share / chance) +
                            (misses > 0 ? misses * std::log((1 - share) / (1 - chance)) : 0);
    return surprise > std::log(tries / kRisk);
}
