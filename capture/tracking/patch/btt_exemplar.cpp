/*
 * Fills an exemplar with grey levels read between pixels, either straight from a cut-out region or
 * turned about its centre in a whole frame. Both ways share one loop, which stores the values row
 * by row and rebuilds their two sums along with them, because the scoring takes the patch's
 * variance from those sums.
 */
#include "capture/tracking/patch/btt_exemplar.h"

#include <numbers>

#include "capture/tracking/patch/Pixels.h"

namespace {

/// The grey level a fraction (fx, fy) of a pixel beyond pixel (i, j).
float interpolate(const ByteImage& image, int i, int j, float fx, float fy) {
    // Clamping repeats the border pixels, so the neighbour at i + 1 may lie one past the last
    // column.
    const auto at = [&](int column, int row) -> float {
        return image(std::clamp(column, 0, image.width() - 1),
                     std::clamp(row, 0, image.height() - 1));
    };
    return (1 - fy) * fx * at(i + 1, j) + (1 - fx) * (1 - fy) * at(i, j) +
           (1 - fx) * fy * at(i, j + 1) + fx * fy * at(i + 1, j + 1);
}

template <class Sampler>
void fill(btt_exemplar& exemplar, Sampler value_at) {
    exemplar.values.clear();
    exemplar.sum = exemplar.sum_of_squares = 0;
    for (int row = 0; row < exemplar.height; ++row) {
        for (int column = 0; column < exemplar.width; ++column) {
            const float value = value_at(column, row);
            exemplar.values.push_back(value);
            exemplar.sum += value;
            exemplar.sum_of_squares += value * value;
        }
    }
}

}  // namespace

void btt_exemplar::sample(const ByteImage& region) {
    // An x of 50.25 with cx = 50 gives fx = 0.25: with fy = 0, three quarters of a pixel and one
    // quarter of its right neighbour.
    const auto fx = static_cast<float>(x - cx);
    const auto fy = static_cast<float>(y - cy);
    fill(*this, [&](int column, int row) { return interpolate(region, column, row, fx, fy); });
}

void btt_exemplar::sample_rotated(const ByteImage& image, int degrees) {
    const double c = std::cos(degrees * std::numbers::pi / 180);
    const double s = std::sin(degrees * std::numbers::pi / 180);
    fill(*this, [&](int column, int row) {
        // Counted from the centre pixel: a width of 21 gives -10 to 10.
        const int u = column - (width - 1) / 2;
        const int v = row - (height - 1) / 2;
        const double px = std::clamp(x + c * u - s * v, 0.0, image.width() - 1.0);
        const double py = std::clamp(y + s * u + c * v, 0.0, image.height() - 1.0);
        const int i = Fenra::ToPixel(px);
        const int j = Fenra::ToPixel(py);
        return interpolate(image, i, j, static_cast<float>(px - i), static_cast<float>(py - j));
    });
}
