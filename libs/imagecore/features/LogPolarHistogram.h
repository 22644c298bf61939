#pragma once

#include <array>
#include <span>
#include <vector>

#include "libs/imagecore/features/PatchGradients.h"

namespace tic_detail {

/// Counts gradient directions in 17 cells around a point: a centre, and two rings of eight sectors.
class LogPolarHistogram {
public:
    static constexpr int kCells = 17;
    static constexpr int kDirections = 16;
    static constexpr int kLength = kCells * kDirections;

    LogPolarHistogram();

    /// Whether the patch around (x, y) lies inside the image however it is turned.
    static bool fits(const tic_grey_image& image, double x, double y);

    /// Writes values of unit length, or zeros for a flat patch.
    void compute(const tic_grey_image& image, double x, double y, double orientation,
                 std::span<float, kLength> values);

private:
    /// A pixel of the disc, and what its gradient adds to four cells.
    struct Sample {
        int index;
        std::array<int, 4> cells;
        std::array<float, 4> weights;
    };

    void sample_patch(const tic_grey_image& image, double x, double y, double orientation);

    PatchGradients _gradients;
    std::vector<Sample> _disc;
    /// For each row of the patch, how far from the centre column the disc's filters read.
    std::vector<int> _half_widths;
};

}  // namespace tic_detail
