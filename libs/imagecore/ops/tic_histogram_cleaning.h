#pragma once

#include <algorithm>
#include <cstddef>
#include <iterator>
#include <numeric>

/// Clears the five outermost levels, from `end` inwards. Overlays and borders have them, and stand
/// out from the levels beside them; those of a picture that is itself so dark or so bright do not.
template <class Iterator>
void tic_clear_extremes(Iterator end, double total) {
    constexpr int kExtremes = 5;
    constexpr double kOutstanding = 2;  // times as many pixels as the next level
    constexpr double kShareOfDarkPicture = 0.05;
    double shown = 0;
    int count = kExtremes;
    while (count > 0 && end[count - 1] <= kOutstanding * end[count]) shown += end[--count];
    std::fill_n(end, shown > kShareOfDarkPicture * total ? count : kExtremes, 0);
}

/// Leaves a histogram of 256 levels without overlays, borders and blank backgrounds: their levels
/// lie at the ends of the range or make its highest peak.
template <class Histogram>
void tic_clear_extremes_and_peak(Histogram& bins) {
    const double total = std::accumulate(bins.begin(), bins.end(), 0.0);
    tic_clear_extremes(bins.begin(), total);
    tic_clear_extremes(bins.rbegin(), total);
    const auto peak = std::ranges::max_element(bins) - bins.begin();
    std::fill(bins.begin() + std::max<std::ptrdiff_t>(peak - 1, 0),
              bins.begin() + std::min<std::ptrdiff_t>(peak + 2, std::ssize(bins)), 0);
}
