#pragma once

#include <optional>
#include <string>

#include "core/src/vision/mosaic/still/files/KeyColour.h"
#include "core/src/vision/mosaic/still/stage/ParallelLoop.h"

namespace quarnel::vision::sim {

/// The outer edges of a picture, in degrees on WGS 84.
struct GeoExtent {
    double north = 0;
    double south = 0;
    double east = 0;
    double west = 0;
};

struct TiffOptions {
    /// Pixels of this colour become transparent, and take the colour `hidden`.
    Colour key = kKeyColour;
    Colour hidden = kNeutralGrey;
    /// Compresses the strips.
    ParallelLoop forEach = runInOrder;
};

/// Writes an 8-bit grey, 16-bit grey or colour image losslessly; with an extent, as a GeoTIFF in
/// EPSG:4326. False unless the whole file was written.
bool writeGeoTIFF(const std::string& path, const tic_image_base& image,
                  const std::optional<GeoExtent>& extent, const TiffOptions& options = {});

}  // namespace quarnel::vision::sim
