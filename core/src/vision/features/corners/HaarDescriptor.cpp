/*
 * Turns the 8 by 8 grey pixels around a point into 15 numbers that describe their pattern. The
 * patch is copied once, projected onto each listed product of a horizontal and a vertical wavelet,
 * and the results are normalised together at the end. Each listed pair has a wavelet whose signs
 * sum to zero, so a constant added to the whole patch cancels out.
 */
#include "core/src/vision/features/corners/HaarDescriptor.h"

#include <array>
#include <utility>

#include "core/src/image/Planes.h"
#include "core/src/vision/features/Normalise.h"

namespace quarnel::vision {
namespace {

constexpr int kSide = 8;
using Patch = std::array<std::array<int, kSide>, kSide>;

struct Wavelet {
    int signs[kSide];
    // The root of the number of non-zero signs: 2.8284 for eight, 2 for four.
    double norm;
};

constexpr Wavelet kWavelets[] = {
    {{1, 1, 1, 1, 1, 1, 1, 1}, 2.8284},
    {{1, 1, 1, 1, -1, -1, -1, -1}, 2.8284},
    {{1, 1, -1, -1, 0, 0, 0, 0}, 2.0},
    {{0, 0, 0, 0, 1, 1, -1, -1}, 2.0},
};

/// The horizontal and the vertical wavelet of each value, by rising frequency.
constexpr std::pair<int, int> kCoefficients[] = {{0, 1}, {1, 0}, {1, 1}, {0, 2}, {0, 3},
                                                 {2, 0}, {3, 0}, {1, 2}, {1, 3}, {2, 1},
                                                 {3, 1}, {2, 2}, {2, 3}, {3, 2}, {3, 3}};

Patch extractPatch(const Image& grey, int left, int top) {
    Patch patch;
    for (unsigned int row = 0; row < kSide; ++row) {
        for (unsigned int column = 0; column < kSide; ++column) {
            // A negative position wraps round to a huge unsigned value, so the one comparison with
            // the width or height rejects both sides.
            const unsigned int x = left + column;
            const unsigned int y = top + row;
            const bool inside = x < grey.getWidth() && y < grey.getHeight();
            patch[row][column] = inside ? planes::row(grey, y)[x] : 0;
        }
    }
    return patch;
}

// With the pair {0, 1}, four rows of 100 above four rows of 0 sum to 3200, and 3200 / (2.8284 *
// 2.8284) gives 400.
double project(const Patch& patch, const Wavelet& horizontal, const Wavelet& vertical) {
    int sum = 0;
    for (int row = 0; row < kSide; ++row) {
        for (int column = 0; column < kSide; ++column) {
            sum += horizontal.signs[column] * vertical.signs[row] * patch[row][column];
        }
    }
    return sum / (horizontal.norm * vertical.norm);
}

}  // namespace

std::vector<double> getHaarDescriptor(const Image& grey, int x, int y) {
    const Patch patch = extractPatch(grey, x - 3, y - 3);
    std::vector<double> descriptor;
    descriptor.reserve(std::size(kCoefficients));
    for (const auto& [horizontal, vertical] : kCoefficients) {
        descriptor.push_back(project(patch, kWavelets[horizontal], kWavelets[vertical]));
    }
    normaliseDescriptor(descriptor);
    return descriptor;
}

}  // namespace quarnel::vision
