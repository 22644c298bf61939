#pragma once

#include "core/src/image/files/Endpoints.h"

namespace quarnel::imagefiles {

/// Whether a TIFF file's first picture is of a plausible size, and of a layout that FreeImage can
/// load. On some other layouts it aborts or writes beyond its buffers, even if the file is sound.
bool isLoadableTiff(ByteSpan file);

/// The file ends before its first picture does. FreeImage fills in what is missing.
bool lacksPixels(ByteSpan file);

}  // namespace quarnel::imagefiles
