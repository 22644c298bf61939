/*
 * Finds the points that two lists share by sorting both by grid cell and coordinates, then walking
 * through them in step, as a merge does. One pair of axes, spanning the finite points of both
 * lists, serves both sorts, so equal points get equal keys. The index beside each key leads from a
 * match back to the input.
 */
#include "libs/tracks/tft_match_identical_points.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>
#include <tuple>

namespace {

/// The range of one coordinate, divided into cells.
struct axis {
    void include(double value) {
        low = std::min(low, value);
        high = std::max(high, value);
    }

    // Over a range from 0 to 64, the value 16 falls in cell 4096 and 64 itself in cell 16384. An
    // axis with a single value, or none, has only cell 0, which avoids dividing by zero.
    std::uint32_t cell(double value) const {
        return high > low ? static_cast<std::uint32_t>((value - low) * (16384 / (high - low))) : 0;
    }

    double low = std::numeric_limits<double>::max();
    double high = std::numeric_limits<double>::lowest();
};

struct keyed_point {
    /// The cell, then the coordinates: unequal points of one cell must not hide equal ones.
    std::tuple<std::uint32_t, float, float> key;
    // Compared last: it keeps repeated points in input order, although std::sort is not stable.
    int index;

    auto operator<=>(const keyed_point&) const = default;
};

bool is_finite(tft_point point) {
    return std::isfinite(point.x) && std::isfinite(point.y);
}

std::vector<keyed_point> sorted(std::span<const tft_point> points, const axis& x, const axis& y) {
    std::vector<keyed_point> result;
    result.reserve(points.size());
    for (int i = 0; i < std::ssize(points); ++i) {
        const tft_point p = points[i];
        // A NaN would break the strict order that sorting needs. Skipped points still count in the
        // indices.
        if (is_finite(p)) result.push_back({{x.cell(p.x) << 16 | y.cell(p.y), p.x, p.y}, i});
    }
    std::sort(result.begin(), result.end());
    return result;
}

}  // namespace

std::vector<std::pair<int, int>> tft_match_identical_points(std::span<const tft_point> added,
                                                            std::span<const tft_point> existing) {
    axis x;
    axis y;
    for (const auto points : {added, existing}) {
        for (const tft_point point : points) {
            if (!is_finite(point)) continue;
            x.include(point.x);
            y.include(point.y);
        }
    }
    const std::vector<keyed_point> first = sorted(added, x, y);
    const std::vector<keyed_point> second = sorted(existing, x, y);

    std::vector<std::pair<int, int>> pairs;
    for (auto a = first.begin(), b = second.begin(); a != first.end() && b != second.end();) {
        const auto order = a->key <=> b->key;
        // Both sides advance after a pair, so three copies against two give two pairs.
        if (order == 0) pairs.emplace_back(a->index, b->index);
        if (order <= 0) ++a;
        if (order >= 0) ++b;
    }
    return pairs;
}
