#pragma once

#include <optional>
#include <utility>
#include <vector>

#include "core/src/gis/coordinates/Angles.h"

namespace quarnel::gis {

/// The height of a void in a grid of `rows` and `columns`: that of the nearest samples to the
/// north, south, west and east, each weighted by how close it is. `heightAt(row, column)` gives
/// nothing for a void. Nothing if all are more than 10 samples away.
template <class HeightAt>
std::optional<double> fillVoid(int row, int column, int rows, int columns, HeightAt heightAt) {
    constexpr int kNear = 10;  // In steep hills, the median error is 40 metres there.
    constexpr int kReach = 200;
    std::vector<std::pair<int, int>> directions{{-1, 0}, {1, 0}, {0, -1}, {0, 1}};

    double sum = 0, weights = 0;
    for (int steps = 1; steps <= (weights == 0 ? kNear : kReach); ++steps) {
        std::erase_if(directions, [&](const auto& direction) {
            const int i = row + steps * direction.first, j = column + steps * direction.second;
            if (!isWithin(i, 0, rows - 1) || !isWithin(j, 0, columns - 1)) return true;
            const std::optional<double> height = heightAt(i, j);
            if (!height) return false;
            sum += *height / steps;
            weights += 1.0 / steps;
            return true;
        });
    }
    return weights == 0 ? std::nullopt : std::optional(sum / weights);
}

/// Bilinear, between four samples. Nothing if one is missing.
inline std::optional<double> interpolate(const std::optional<double> (&samples)[2][2], double down,
                                         double right) {
    const auto& [north, south] = samples;
    if (!north[0] || !north[1] || !south[0] || !south[1]) return std::nullopt;
    return (1 - down) * ((1 - right) * *north[0] + right * *north[1]) +
           down * ((1 - right) * *south[0] + right * *south[1]);
}

}  // namespace quarnel::gis
