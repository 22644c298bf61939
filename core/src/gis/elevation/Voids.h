#pragma once

#include <algorithm>
#include <optional>

#include "core/src/gis/coordinates/Angles.h"
#include "core/src/gis/elevation/ElevationGrid.h"

namespace quarnel::gis {

struct Height {
    double metres;
    bool isKnown = true;  ///< Or else a guess from the edges of a void.
};

/// The height of a void in a grid of `rows` and `columns`: that of the nearest samples to the
/// north, south, west and east, each weighted by how close it is. `heightAt(row, column)` gives
/// nothing for a void. Nothing if all are more than 200 samples away.
template <class HeightAt>
std::optional<Height> fillVoid(int row, int column, int rows, int columns, HeightAt heightAt) {
    constexpr int kReach = 200;
    constexpr int kTrustedReach = 10;  // In steep hills, the median error is 40 metres there.
    constexpr int kDirections[][2] = {{-1, 0}, {1, 0}, {0, -1}, {0, 1}};

    double sum = 0, weights = 0;
    int nearest = kReach;
    for (const auto& [down, right] : kDirections) {
        for (int steps = 1; steps <= kReach; ++steps) {
            const int i = row + steps * down, j = column + steps * right;
            if (!isWithin(i, 0, rows - 1) || !isWithin(j, 0, columns - 1)) break;
            if (const std::optional<double> height = heightAt(i, j)) {
                sum += *height / steps;
                weights += 1.0 / steps;
                nearest = std::min(nearest, steps);
                break;
            }
        }
    }
    if (weights == 0) return std::nullopt;
    return Height{sum / weights, nearest <= kTrustedReach};
}

/// Between four samples, as `bilinear`.
inline Height interpolate(const Height (&samples)[2][2], double down, double right) {
    const auto& [north, south] = samples;
    return {bilinear({{north[0].metres, north[1].metres}, {south[0].metres, south[1].metres}}, down,
                     right),
            north[0].isKnown && north[1].isKnown && south[0].isKnown && south[1].isKnown};
}

}  // namespace quarnel::gis
