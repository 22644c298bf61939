#pragma once

#include "core/src/image/files/Endpoints.h"

namespace quarnel::imagefiles {

/// Whether a JPEG 2000 file starts with a marker, and not with the boxes of a JP2 file.
bool isRawCodestream(ByteSpan file);

/// Whether a JP2 file or a raw codestream is long enough for the tiles and precincts that its
/// headers claim. OpenJPEG sets aside memory for all of them before it looks for their data.
bool hasPlausibleStructure(ByteSpan file);

}  // namespace quarnel::imagefiles
