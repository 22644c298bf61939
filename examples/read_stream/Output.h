#pragma once

#include <quarnel/image/Image.h>

#include <ostream>

/// Appends a frame as planar YUV 4:2:0, without padding.
bool writeRaw(std::ostream& out, const quarnel::Image& image);
