/*
 * Works out how much of the image a detected ellipse covers and compares two detections within a
 * tolerance.
 */
#include "capture/project/Blob.h"

#include <algorithm>
#include <cmath>
#include <limits>

std::array<double, 2> VBlob_V3::GetBoundingBoxSize() const {
    const double cosine = std::cos(double{angle});
    const double sine = std::sin(double{angle});
    const auto length = [](double u, double v) { return std::sqrt(u * u + v * v); };
    // Each side combines the projections of both axes: width 4 and height 2 give 4 by 2 at angle
    // 0, and 2 by 4 after a quarter turn.
    return {length(width * cosine, height * sine), length(width * sine, height * cosine)};
}

std::array<int, 4> VBlob_V3::GetPatchExtents(double scale, int margin) const {
    const auto extent = [&](double size) {
        // The margin is not scaled: size 10, scale 2 and margin 3 give 5 * 2 + 3 = 13.
        const double pixels = std::ceil(size / 2 * scale + margin);
        // The comparison is false for NaN as well, so the cast is reached only with a value that
        // an int can hold.
        return std::abs(pixels) <= std::numeric_limits<int>::max() ? static_cast<int>(pixels) : 0;
    };
    const auto [boxWidth, boxHeight] = GetBoundingBoxSize();
    const int vertical = extent(boxHeight);
    const int horizontal = extent(boxWidth);
    return {vertical, vertical, horizontal, horizontal};
}

bool IsNearlyEqual(const VBlob_V3& a, const VBlob_V3& b) {
    constexpr std::array kNumbers{&VBlob_V3::x,      &VBlob_V3::y,     &VBlob_V3::width,
                                  &VBlob_V3::height, &VBlob_V3::angle, &VBlob_V3::score};
    const auto differs = [&](float VBlob_V3::*number) {
        return std::abs(a.*number - b.*number) >= 1e-5;
    };
    return std::ranges::none_of(kNumbers, differs) && a.DetectionColor == b.DetectionColor &&
           a.DetectionMethod == b.DetectionMethod;
}
