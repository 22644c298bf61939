#pragma once

#include "quarnel/protocols/jpip/Cache.h"

namespace quarnel::protocols::jpip {

/// Appends the boxes of metadata-bin 0, each placeholder replaced by its box. It leaves out the
/// codestream, and a placeholder that cannot be resolved. False without that bin.
bool rebuildMetadata(Buffer& boxes, const Cache& cache);

}  // namespace quarnel::protocols::jpip
