#pragma once

#include <compare>
#include <cstdint>

namespace Blob {

/// A square box, in pixels of the input image, that probably holds a marker.
struct BlobCandidate {
    std::int32_t x = 0;  ///< The left edge.
    std::int32_t y = 0;  ///< The top edge.
    std::int32_t width = 0;
    std::int32_t height = 0;
    bool isBlack = true;
    double score = 0;  ///< The forest's probability of a marker.

    auto operator<=>(const BlobCandidate&) const = default;
};

}  // namespace Blob
