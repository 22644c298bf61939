#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>

#include "quarnel/codecs/jpeg2000/TilePartHeader.h"

namespace quarnel::codecs::jpeg2000 {

// The context labels of ISO/IEC 15444-1 D.3. Those of the significance passes are 0 to 8.
constexpr unsigned int kFirstSignContext = 9;
constexpr unsigned int kFirstRefinementContext = 14;
constexpr unsigned int kRunContext = 17;
constexpr unsigned int kUniformContext = 18;
constexpr unsigned int kContextCount = 19;

// A neighbourhood has a bit for each of 3 by 3 coefficients, in raster order.
constexpr unsigned int kNorth = 1 << 1, kWest = 1 << 3, kSelf = 1 << 4, kEast = 1 << 5,
                       kSouth = 1 << 7;
constexpr unsigned int kNeighbourhood = 0x1FF;
constexpr unsigned int kSides = kNorth | kWest | kEast | kSouth;

/// Table D.1.
constexpr unsigned int significanceContext(unsigned int significant, unsigned int orientation) {
    int along = std::popcount(significant & (kWest | kEast));
    int across = std::popcount(significant & (kNorth | kSouth));
    const int diagonal = std::popcount(significant & ~(kSides | kSelf));
    if (orientation == TilePartHeader::HH) {
        if (diagonal >= 3) return 8;
        return 3 * diagonal + std::min(along + across, diagonal == 2 ? 1 : 2);
    }
    if (orientation == TilePartHeader::HL) std::swap(along, across);
    if (along == 2) return 8;
    if (along == 1) return across > 0 ? 7 : 5 + std::min(diagonal, 1);
    return across > 0 ? 2 + across : std::min(diagonal, 2);
}

/// By orientation and neighbourhood.
inline constexpr auto kSignificanceContexts = [] {
    std::array<std::array<std::uint8_t, kNeighbourhood + 1>, 4> table{};
    for (unsigned int orientation = 0; orientation < 4; ++orientation) {
        for (unsigned int i = 0; i <= kNeighbourhood; ++i) {
            table[orientation][i] = significanceContext(i, orientation);
        }
    }
    return table;
}();

/// Each side's sign goes into the bit below its significance.
constexpr unsigned int signIndex(unsigned int significant, unsigned int negative) {
    return (significant & kSides) | (negative & kSides) >> 1;
}

/// Tables D.2 and D.3, by `signIndex`: twice the context, plus 1 where the decision is inverted.
inline constexpr auto kSignContexts = [] {
    std::array<std::uint8_t, 256> table{};
    for (unsigned int i = 0; i < table.size(); ++i) {
        const auto sign = [i](unsigned int side) {
            return !(i & side) ? 0 : i & side >> 1 ? -1 : 1;
        };
        const int vote = 3 * std::clamp(sign(kWest) + sign(kEast), -1, 1) +
                         std::clamp(sign(kNorth) + sign(kSouth), -1, 1);
        table[i] = 2 * (kFirstSignContext + std::max(vote, -vote)) + (vote < 0);
    }
    return table;
}();

}  // namespace quarnel::codecs::jpeg2000
