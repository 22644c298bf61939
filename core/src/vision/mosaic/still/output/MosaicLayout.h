#pragma once

#include <span>

#include "core/src/vision/mosaic/still/output/CellGrid.h"

namespace quarnel::vision::sim {

struct LayoutOptions {
    /// At 1, the most finely resolved cell keeps its resolution.
    double scaleFactor = 1;
    /// Turns the mosaic, in steps of 5 degrees, to its smallest box that is not higher than wide.
    bool rotateToFit = false;
    /// Makes the plane's y axis point up.
    bool flipVertical = false;
};

/// The pixels in which a plane is drawn.
struct MosaicLayout {
    tnl_matrix_3x3 planeToMosaic = tnl_matrix_3x3::Identity();
    /// Whole numbers that may exceed any integer type, or not numbers.
    double width = 0;
    double height = 0;
};

/// Fits a mosaic around `cells`, whose destinations lie on the plane. The most finely resolved of
/// them has that many pixels for each unit of the plane.
MosaicLayout layOutMosaic(std::span<const Cell> cells, double finestResolution,
                          const LayoutOptions& options);

}  // namespace quarnel::vision::sim
