#pragma once

#include "libs/numerics/tnl_matrix.h"

namespace quarnel::vision::sim {

/// In pixels.
struct ImageSize {
    int width = 0;
    int height = 0;

    int getLongerSide() const { return width > height ? width : height; }
    bool operator==(const ImageSize&) const = default;
};

/// Holds every image of a job about its centre, each scaled to the same longer side. So one camera
/// stands for all, though some were turned upright or took more pixels. Where all images have one
/// size, the frame has it too.
struct ImageFrame : ImageSize {
    /// Pixels of the frame for one of an image of that size.
    double getScale(const ImageSize& image) const;
    /// The size that an image has in the frame.
    ImageSize scale(const ImageSize& image) const;
    /// From the pixels of an image to those of the frame.
    tnl_matrix_3x3 place(const ImageSize& image) const;
    /// From a radial coefficient in widths of the frame to one in widths of the image.
    double toRadialCoefficientOf(const ImageSize& image, double coefficient) const;
};

}  // namespace quarnel::vision::sim
