/*
 * Renders a synthetic picture of discs and keeps the exact geometry behind it; one seeded
 * generator first places all the discs and then supplies the noise of each pixel in row order.
 */
#include "tests/support/markers/Discs.h"

#include <random>

namespace quarnel::test {

DiscScene::DiscScene(const Recipe& recipe)
    : image(recipe.columns * recipe.cellWidth, recipe.rows * recipe.cellHeight) {
    std::mt19937 random(recipe.seed);
    std::uniform_real_distribution<double> jitter(-4, 4);
    std::uniform_real_distribution<double> radius(recipe.minRadius, recipe.maxRadius);
    for (int cell = 0; cell < recipe.columns * recipe.rows; ++cell) {
        discs.push_back({(cell % recipe.columns + 0.5) * recipe.cellWidth + jitter(random),
                         (cell / recipe.columns + 0.5) * recipe.cellHeight + jitter(random),
                         radius(random)});
    }
    std::normal_distribution<double> noise(0, 2);
    for (int y = 0; y < image.height(); ++y) {
        for (int x = 0; x < image.width(); ++x) {
            // Integer division finds the one disc of this pixel's cell: at the default sizes,
            // pixel (70, 130) uses 130 / 64 * 6 + 70 / 64 = 13.
            const Disc& disc = discs[y / recipe.cellHeight * recipe.columns + x / recipe.cellWidth];
            const double depth = disc.radius - std::hypot(x - disc.x, y - disc.y);
            // Coverage ramps over one pixel and is 0.5 on the circle itself. Without the test, a
            // radius of 0 would still darken pixels within 0.5 of the centre.
            const double coverage = disc.radius > 0 ? std::clamp(depth + 0.5, 0.0, 1.0) : 0;
            const long grey = std::lround(180 - 140 * coverage + noise(random));
            image(x, y) = static_cast<std::uint8_t>(recipe.inverted ? 255 - grey : grey);
        }
    }
}

}  // namespace quarnel::test
