/*
 * Builds a stack of ever smaller grey images and ties blob sizes to its levels. Level 0 is the
 * image, smoothed on request, and each further level averages 2 x 2 blocks of the one before, so
 * they are made in order. A radius selects its level by its power of two.
 */
#include "capture/detection/tor/tor_pyramid.h"

#include <bit>
#include <cmath>

#include "libs/imagecore/patches/tip_ops_simple.h"

namespace {

// A radius of 9 has exponent 3 and goes to level 2, scale 4. The cap keeps 1 << level within an
// int even for an infinite radius.
int level_for_radius(float radius) {
    constexpr int kDeepestLevel = 30;
    return radius >= 4 ? std::min(std::ilogb(radius) - 1, kDeepestLevel) : 0;
}

ByteImage smoothed(const ByteImage& image) {
    const tip_ops_abstract::int_kernel binomial{1, 4, 6, 4, 1};
    const tip_ops_abstract& ops = tip_ops_simple::instance();
    ByteImage result = image.clone();
    if (std::min(image.width(), image.height()) < std::ssize(binomial)) return result;
    ByteImage rows;
    // The kernel sums to 16, hence the shift by 4. The row pass runs first, because its result is
    // an argument of the column pass.
    ops.convolve_y(rows, result, binomial, 4, ops.convolve_x(image, rows, binomial, 4, {}));
    return result;
}

void halve(const ByteImage& fine, ByteImage& coarse) {
    const int width = fine.width() / 2;
    coarse.resize(width, fine.height() / 2);
    if (coarse.empty()) return;
    for (int y = 0; y < coarse.height(); ++y) {
        const std::uint8_t* upper = fine.row(2 * y);
        const std::uint8_t* lower = fine.row(2 * y + 1);
        std::uint8_t* out = coarse.row(y);
        for (int x = 0; x < width; ++x) {
            out[x] = (upper[2 * x] + upper[2 * x + 1] + lower[2 * x] + lower[2 * x + 1]) >> 2;
        }
    }
}

}  // namespace

int scale_for_radius(float radius) {
    return 1 << level_for_radius(radius);
}

tor_scale_range::tor_scale_range(float min_radius, float max_radius)
    : first_level(level_for_radius(min_radius)), last_level(level_for_radius(max_radius)) {}

float tor_to_finer_level(float coordinate, int steps) {
    const auto scale = static_cast<float>(1 << steps);
    // Two steps down, pixel 3 covers pixels 12 to 15, whose middle is 4 * 3 + 1.5 = 13.5.
    return scale * coordinate + 0.5f * (scale - 1);
}

void tor_pyramid::build(const ByteImage& image, int last_level, bool smooth) {
    _levels.resize(last_level + 1);
    const ByteImage grey = image;
    _levels[0] = smooth ? smoothed(grey) : grey.x_step() == 1 ? grey : grey.clone();
    for (int level = 1; level <= last_level; ++level) halve(_levels[level - 1], _levels[level]);
}
