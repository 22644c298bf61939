#pragma once

#include <optional>

#include "core/src/gis/coordinates/Angles.h"

namespace quarnel::gis {

/// The height of a void in a grid of `rows` and `columns`: that of the nearest samples to the
/// north, south, west and east, each weighted by how close it is. `heightAt(row, column)` gives
/// nothing for a void. Nothing if all are more than 200 samples away.
template <class HeightAt>
std::optional<double> fillVoid(int row, int column, int rows, int columns, HeightAt heightAt) {
    constexpr int kReach = 200;
    constexpr int kDirections[][2] = {{-1, 0}, {1, 0}, {0, -1}, {0, 1}};

    double sum = 0, weights = 0;
    for (const auto& [down, right] : kDirections) {
        for (int steps = 1; steps <= kReach; ++steps) {
            const int i = row + steps * down, j = column + steps * right;
            if (!isWithin(i, 0, rows - 1) || !isWithin(j, 0, columns - 1)) break;
            if (const std::optional<double> height = heightAt(i, j)) {
                sum += *height / steps;
                weights += 1.0 / steps;
                break;
            }
        }
    }
    return weights > 0 ? std::optional(sum / weights) : std::nullopt;
}

}  // namespace quarnel::gis
