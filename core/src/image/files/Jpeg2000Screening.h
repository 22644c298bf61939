#pragma once

#include "core/src/image/files/Endpoints.h"

namespace quarnel::imagefiles {

/// Whether a JPEG 2000 file starts with a marker, and not with the boxes of a JP2 file.
bool isRawCodestream(ByteSpan file);

/// Whether a JP2 file or a raw codestream holds all the tiles that its headers claim, and is long
/// enough for their precincts. OpenJPEG sets aside memory for all of them before it looks for their
/// data.
bool hasPlausibleStructure(ByteSpan file);

}  // namespace quarnel::imagefiles
