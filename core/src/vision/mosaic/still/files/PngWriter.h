#pragma once

#include <string>

#include "core/src/vision/mosaic/still/files/KeyColour.h"

// Both are false unless the whole file was written.
namespace quarnel::vision::sim {

/// Refuses, with a log line, any image but an 8-bit grey one.
bool writePNG(const std::string& path, const tic_image_base& image);

/// Pixels of `key` become transparent.
bool writeKeyedPNG(const std::string& path, const tic_colour_image& image, const Colour& key);

}  // namespace quarnel::vision::sim
