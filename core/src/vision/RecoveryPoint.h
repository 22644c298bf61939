#pragma once

#include <cstdint>
#include <optional>

#include "core/src/codecs/mpeg2/systems/files/StartCodeScanner.h"

namespace quarnel::vision {

/// For H.264 that is decoded from the sequence parameter set at which `scanner` stands, the offset
/// of the first picture that comes out right: an intra picture at once, or the end of a gradual
/// refresh (clause D.2.8). Nothing when the stream promises none.
std::optional<std::uint64_t> findRecovery(codecs::StartCodeScanner scanner);

}  // namespace quarnel::vision
