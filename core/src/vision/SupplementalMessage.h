#pragma once

#include <optional>

#include "core/src/codecs/stream/BufferBytes.h"
#include "quarnel/codecs/h264/NALU.h"

namespace quarnel::vision {

/// The first message of a type (H.264 Annex D) in an SEI unit, with what follows it there.
std::optional<codecs::Bytes> findMessage(const codecs::h264::NALU& unit, std::size_t type);

}  // namespace quarnel::vision
