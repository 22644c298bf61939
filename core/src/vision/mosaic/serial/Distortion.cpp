/*
 * Judges from a region's four mapped corners whether a homography bends it too much to be used.
 */
#include "core/src/vision/mosaic/serial/Distortion.h"

#include <algorithm>
#include <cmath>

namespace quarnel::vision::serial {

bool isTooDistorted(const Homography& map, const Rectangle& region, double tolerance) {
    if (tolerance == 0) return false;
    const std::vector<Point<double>> corners = map * region;
    const auto length = [&](int a, int b) { return (corners[a] - corners[b]).getLength(); };
    // Half the cross product of the diagonals is the area of a quadrilateral.
    const double area = (corners[2] - corners[0]).cross(corners[3] - corners[1]).getLength() / 2;

    const double width = region.getWidth(), height = region.getHeight();
    const double diagonal = std::hypot(width, height);
    const std::pair<double, double> measures[] = {
        {length(0, 1), width},  {length(2, 3), width},    {length(3, 0), height},
        {length(1, 2), height}, {length(0, 2), diagonal}, {length(1, 3), diagonal},
        {area, width * height}};
    return !std::ranges::all_of(measures, [&](const auto& measure) {
        const auto [mapped, original] = measure;
        // Shrinking and growing count alike: 100 mapped to 80 or to 125 both give 0.2. A NaN fails
        // the comparison and so counts as too distorted.
        return 1 - (mapped >= original ? original / mapped : mapped / original) <= tolerance;
    });
}

bool twists(const Homography& map, const Rectangle& region) {
    const std::vector<Point<double>> q = map * region;
    // Opposite sides, taken in the same direction, must not point against each other. The negation
    // makes NaN corners count as twisted.
    return !((q[3] - q[2]).dot(q[0] - q[1]) >= 0 && (q[0] - q[3]).dot(q[1] - q[2]) >= 0);
}

}  // namespace quarnel::vision::serial
