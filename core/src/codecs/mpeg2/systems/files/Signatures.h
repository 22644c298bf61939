#pragma once

#include <optional>
#include <string>

#include "core/src/codecs/mpeg2/systems/files/ByteSource.h"
#include "quarnel/codecs/mpeg2/systems/SystemUtilities.h"

namespace quarnel::codecs {

/// How much of a stream's beginning `findSignature` can make use of.
constexpr std::size_t kSignatureReach = 1 << 20;

/// The kind of stream that the bytes look like, without demultiplexing them.
std::optional<mpeg2::SystemUtilities::SystemTypeEnum> findSignature(ByteSpan start);
/// The same for a whole file, of which it holds little at a time. The log tells of padded packets.
std::optional<mpeg2::SystemUtilities::SystemTypeEnum> findSignature(ByteSource& file);

/// How long the packets are of a transport stream as camcorders or demodulators write it, with
/// bytes between them; 0 for all else. Nothing here reads those, and they must not pass for
/// elementary streams.
std::size_t findPaddedLength(ByteSpan start);
/// For the log: why such a stream is refused.
std::string describePaddedPackets(std::size_t length);

}  // namespace quarnel::codecs
