#pragma once

#include <vector>

#include "core/src/image/kernels/Kernels.h"
#include "quarnel/image/Image.h"
#include "quarnel/image/Matrix.h"

namespace quarnel {

/// The processing companion of an `Image`: the work buffers that repeated calls share, and (as
/// static members) the kernels that the vision code also calls.
class ImageSupplement : public Kernels {
public:
    /// Nothing has to be started: the kernels choose their code for the processor on first use, and
    /// OpenCV keeps the thread count that the host gave it.
    static void initializeIPP() {}
    /// Whether the tracking, correlation and float-image kernels are part of this build.
    static constexpr bool isOptimized() { return true; }

    /// Warps bilinearly, in the simplest mode that can express `transform`.
    static KernelStatus insert(Image& destination, const Rectangle& destinationRegion,
                               const Image& source, const Rectangle& sourceRegion,
                               const vision::Homography& transform);

    /// The current convolution kernel, flipped, row by row.
    std::vector<float> filterKernel;
    /// Holds filtered pixels that cannot go straight to their destination.
    Image workImage;
    /// The grey levels that were last transformed.
    Matrix<double> fftInput;
};

}  // namespace quarnel
