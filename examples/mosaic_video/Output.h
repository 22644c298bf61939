#pragma once

#include <quarnel/vision/Mosaic.h>

#include <string>

/// Writes `stem`.png, and for a georegistered mosaic the world file `stem`.pgw, in degrees of
/// WGS 84. Returns a line that describes them, and throws when they cannot be written.
std::string saveMosaic(quarnel::vision::Mosaic& mosaic, const std::string& stem);
