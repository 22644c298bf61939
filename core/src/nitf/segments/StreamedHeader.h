#pragma once

#include <optional>

#include "core/src/nitf/segments/Source.h"

namespace quarnel::nitf {

/// A file that was sent before its lengths were known has nines in their place, and ends with a
/// data extension segment that repeats the header with them (MIL-STD-2500C, STREAMING_FILE_HEADER).
/// Gives `start`, the first bytes of `source`, so completed; nothing for any other file.
std::optional<Payload> completeStreamedHeader(const Payload& start, Source& source);

}  // namespace quarnel::nitf
