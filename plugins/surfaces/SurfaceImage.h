#pragma once

#include "quarnel/display/Surface.h"
#include "quarnel/image/Image.h"

namespace quarnel::plugins {

/// Copies the picture of a surface: `YUV420` or `YUV422` from the YUV formats, the same layout from
/// the 24- and 32-bit RGB formats. False for any other, for null, and for an empty surface.
bool copySurface(Image& image, display::Surface* surface);

/// Makes `view` refer to the samples of a locked `YV12` surface.
bool wrapYV12(const display::SurfaceLock& lock, const Size& size, Image& view);

}  // namespace quarnel::plugins
