#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "Footprint.h"
#include "FrameReader.h"

/// Where the camera looked at which times, as `MPEG2TSVideoSource` counts them.
using Footprints = std::map<std::uint64_t, Corners>;

/// One footprint for each metadata set that gives one, but no more than 30 a second: the mosaicker
/// interpolates between them. Only one frame is decoded, and `frames` is rewound.
Footprints readFootprints(const std::string& path, FrameReader& frames);
