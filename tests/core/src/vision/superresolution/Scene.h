#pragma once

#include <opencv2/imgproc.hpp>

#include "libs/imagecore/primitives/Views.h"
#include "tests/support/photos/Photographs.h"

namespace quarnel::test {

/// A photograph, filmed at half its resolution. `blur` is the sigma of the lens in the
/// photograph's pixels: the less, the more aliasing.
struct Scene {
    explicit Scene(std::string_view name, double blur = 1.25)
        : truth(colourPhotograph(name)), blurred(truth.clone()) {
        cv::GaussianBlur(tic_ipp::mat(truth), tic_ipp::mat(blurred), {}, blur);
    }

    /// The frame in which the scene has moved by `motion`, given in the frame's pixels.
    tic_colour_image film(const tnl_matrix_3x3& motion) const {
        return warped(blurred, motion * similarity(0, 0.5, {0, 0}), truth.width() / 2,
                      truth.height() / 2);
    }

    tic_colour_image truth;
    tic_colour_image blurred;
};

}  // namespace quarnel::test
