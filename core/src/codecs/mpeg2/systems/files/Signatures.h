#pragma once

#include <optional>

#include "core/src/codecs/mpeg2/systems/files/ByteSource.h"
#include "quarnel/codecs/mpeg2/systems/SystemUtilities.h"

namespace quarnel::codecs {

/// How much of a stream's beginning `findSignature` can make use of.
constexpr std::size_t kSignatureReach = 1 << 20;

/// The kind of stream that the bytes look like, without demultiplexing them.
std::optional<mpeg2::SystemUtilities::SystemTypeEnum> findSignature(ByteSpan start);
/// The same for a whole file, of which it holds little at a time.
std::optional<mpeg2::SystemUtilities::SystemTypeEnum> findSignature(ByteSource& file);

/// Whether it is a transport stream as camcorders or demodulators write it, with bytes between the
/// packets. Nothing here reads those, and they must not pass for elementary streams.
bool hasPaddedPackets(ByteSpan start);

}  // namespace quarnel::codecs
