#pragma once

#include "quarnel/protocols/jpip/Cache.h"

namespace quarnel::protocols::jpip {

/// Appends the metadata, if there is any, and a codestream in which each precinct's packets stand
/// together. False for packed packet headers, which cannot be reordered.
bool rebuildFile(Buffer& file, const Cache& cache, unsigned int codeStream);

}  // namespace quarnel::protocols::jpip
