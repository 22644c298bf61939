#pragma once

#include "core/src/image/kernels/KernelStatus.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/image/Image.h"
#include "quarnel/image/Matrix.h"

namespace quarnel {

/// Template matching on grey images.
struct CorrelationKernels {
    /// A normalised metric and the placements of a w x h template that are scored.
    ///
    /// Score (0, 0) belongs to the template's corner at (0, 0) of the search region for "valid", at
    /// (-w / 2, -h / 2) for "same" and at (1 - w, 1 - h) for "full". Outside the search region the
    /// image counts as black.
    enum class CorrelationType {
        SquaredDistanceFull = 0,
        SquaredDistanceSame = 1,
        SquaredDistanceValid = 2,
        CrossCorrelationFull = 3,
        CrossCorrelationSame = 4,
        CrossCorrelationValid = 5,
        ZeroMeanCorrelationFull = 7,
        ZeroMeanCorrelationSame = 8,
        ZeroMeanCorrelationValid = 9,
    };

    /// Scores are always finite: where the template or the window is black (for the zero-mean
    /// metric, flat), the correlations are 0.
    static KernelStatus correlate(Matrix<float>& scores, const Image& searchImage,
                                  const Rectangle& searchRegion, const Image& templateImage,
                                  const Rectangle& templateRegion, CorrelationType type);

    /// The first of the extreme scores, in row order.
    static KernelStatus findMinimum(float& value, int& column, int& row,
                                    const Matrix<float>& scores);
    static KernelStatus findMaximum(float& value, int& column, int& row,
                                    const Matrix<float>& scores);
};

}  // namespace quarnel
