#pragma once

#include "core/src/image/kernels/CorrelationKernels.h"
#include "core/src/image/kernels/MatrixKernels.h"
#include "core/src/image/kernels/RegionKernels.h"
#include "core/src/image/kernels/TrackingKernels.h"

namespace quarnel {

/// All the stateless kernels. `ImageSupplement` derives from this, and callers name them there.
struct Kernels : RegionKernels, MatrixKernels, CorrelationKernels, TrackingKernels {};

}  // namespace quarnel
