#include "capture/project/Blob.h"

#include <cmath>
#include <limits>

std::array<double, 2> VBlob_V3::GetBoundingBoxSize() const {
    const double cosine = std::cos(double{angle});
    const double sine = std::sin(double{angle});
    const auto length = [](double u, double v) { return std::sqrt(u * u + v * v); };
    return {length(width * cosine, height * sine), length(width * sine, height * cosine)};
}

std::array<int, 4> VBlob_V3::GetPatchExtents(double scale, int margin) const {
    const auto extent = [&](double size) {
        const double pixels = std::ceil(size / 2 * scale + margin);
        return std::abs(pixels) <= std::numeric_limits<int>::max() ? static_cast<int>(pixels) : 0;
    };
    const auto [boxWidth, boxHeight] = GetBoundingBoxSize();
    const int vertical = extent(boxHeight);
    const int horizontal = extent(boxWidth);
    return {vertical, vertical, horizontal, horizontal};
}
