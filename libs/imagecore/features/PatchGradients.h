#pragma once

#include <numbers>

#include "libs/imagecore/ops/Polar.h"
#include "libs/imagecore/ops/tic_filter.h"

namespace tic_detail {

inline constexpr float kPi = std::numbers::pi_v<float>;

/// A square patch and, after `compute`, the gradients of its smoothed pixels. They are meaningful
/// from `kMargin` pixels inside.
struct PatchGradients {
    static constexpr int kMargin = 3;

    explicit PatchGradients(int side) {
        for (tic_float_image* image : {&patch, &smoothed, &dx, &dy, &magnitude, &angle}) {
            *image = tic_float_image::packed(side, side);
        }
    }

    void compute() {
        tic_gauss5x5_32f(patch, smoothed);
        smoothed.sobel(dx, dy);
        // The rows have no gaps, so one long run converts them all.
        to_polar(dx.row(kMargin), dy.row(kMargin), magnitude.row(kMargin), angle.row(kMargin),
                 patch.width() * (patch.height() - 2 * kMargin));
    }

    tic_float_image patch, smoothed, dx, dy, magnitude, angle;
};

}  // namespace tic_detail
