#include "core/src/vision/objects/rigid/Shades.h"

#include <opencv2/imgproc.hpp>

namespace quarnel::vision::objects {
namespace {

/// In pixels: over these, first coarsely, the light is averaged.
constexpr int kWindows[] = {15, 5};
/// In squared grey levels: how much must show the object to tell its light.
constexpr float kLeastShown = 200;
/// How much brighter the light is beside the shade.
constexpr float kLeastRatio = 1.2F;
/// The share of the errors that two lights leave, at the most.
constexpr float kMostLeft = 0.4F;
constexpr int kSteps = 6;

/// Least squares around each pixel.
cv::Mat1f lightsOf(const std::vector<Shades::Part>& parts, int columns) {
    const int rows = static_cast<int>(parts.size()) / columns;
    cv::Mat1f products(rows, columns, 0.0F), squares(rows, columns, 0.0F), lights(rows, columns);
    for (int y = 0; y < rows; ++y) {
        for (int x = 0; x < columns; ++x) {
            const Shades::Part& part = parts[y * columns + x];
            lights(y, x) = part.expected;
            // The outermost ones also show the ground beside the object.
            if (x == 0 || y == 0 || x == columns - 1 || y == rows - 1) continue;
            products(y, x) = part.weight * (part.now * part.own).head<3>().sum() / 3;
            squares(y, x) = part.weight * squared(part.own);
        }
    }
    for (const int side : kWindows) {
        cv::Mat1f above, below;
        cv::blur(products, above, {side, side});
        cv::blur(squares, below, {side, side});
        lights = (above + kLeastShown * lights) / (below + kLeastShown);
    }
    return lights;
}

}  // namespace

float Shades::learn(const std::vector<Part>& parts, int columns) {
    const cv::Mat1f found = lightsOf(parts, columns);
    const std::vector<float> lights(found.begin(), found.end());
    const auto meanBetween = [&](float from, float to) {
        float sum = 0, weights = 0;
        for (std::size_t i = 0; i < parts.size(); ++i) {
            if (lights[i] < from || lights[i] >= to) continue;
            sum += parts[i].weight * lights[i];
            weights += parts[i].weight;
        }
        return weights > 0 ? sum / weights : 0;
    };
    constexpr float kBrightest = 1e6;
    const float mean = meanBetween(0, kBrightest);
    float dark = mean, bright = mean;
    for (int i = 0; i < kSteps; ++i) {
        const float middle = (dark + bright) / 2;
        dark = meanBetween(0, middle);
        bright = meanBetween(middle, kBrightest);
    }
    _lights.clear();
    if (dark == 0 || bright < kLeastRatio * dark) return mean;

    float even = 0, shaded = 0;
    for (std::size_t i = 0; i < parts.size(); ++i) {
        const Part& part = parts[i];
        even += part.weight * squared(part.now - part.own * mean);
        shaded += part.weight * squared(part.now - part.own * std::clamp(lights[i], dark, bright));
    }
    if (shaded > kMostLeft * even) return mean;
    _columns = columns;
    for (const float light : lights) _lights.push_back(std::clamp(light, dark, bright) / mean);
    return mean;
}

}  // namespace quarnel::vision::objects
