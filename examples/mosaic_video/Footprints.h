#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "Footprint.h"
#include "Program.h"

/// Where frames lie on the ground, by their timestamps as `MPEG2TSVideoSource` counts them.
using Footprints = std::map<std::uint64_t, Corners>;

/// One footprint for each metadata set that gives one, at the first frame that it applies to. The
/// mosaicker interpolates between them. Only one frame is decoded.
Footprints readFootprints(const std::string& path, const Program& program);
