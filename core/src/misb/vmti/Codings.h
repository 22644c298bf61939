#pragma once

#include "core/src/misb/items/Coding.h"

// The codings of MISB ST 0903 that several of its sets use.
namespace quarnel::misb::items {

/// An item that lives in a typed member (Members.h); the table holds only its place and presence.
constexpr Coding structured() {
    return opaque();
}

/// The same mapping, written in the fewest bytes.
constexpr Coding compact(Coding coding) {
    coding.wire = Coding::Wire::Compact;
    return coding;
}

constexpr Coding kPercentage = unsignedInteger(1).within(0, 100);
constexpr Coding kTime = compactInteger(8);
constexpr Coding kShortName = text(0, 127);
constexpr Coding kPixelNumber = compactInteger(6).within(0, 0xFFFFFFFFFFFF);
constexpr Coding kUpTo24Bits = compactInteger(3).within(0, 0xFFFFFF);
constexpr Coding kColor = unsignedInteger(3).within(0, 0xFFFFFF);
constexpr Coding kFrameExtent = compactInteger(3).within(1, 0xFFFFFF);
constexpr Coding kFieldOfView =
    compact(unsignedLinear(2, {0, 180}, 364.0833333333333, 0.0027466239414));

}  // namespace quarnel::misb::items
