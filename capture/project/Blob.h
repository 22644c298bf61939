#pragma once

#include <cstdint>

struct tdb_columns;

/// A detected marker: an ellipse in image coordinates, and how it was found.
struct VBlob_V3 {
    float x = 0;
    float y = 0;
    float width = 0;
    float height = 0;
    float angle = 0;
    float score = 0;
    std::uint8_t DetectionColor = 0;  ///< 1 dark on bright, 2 bright on dark, 0 not known
    std::uint8_t DetectionMethod = 0;
    std::uint8_t LocalizationStatus = 0;

    bool operator==(const VBlob_V3&) const = default;
};

/// The six numbers differ by less than 1e-5, and colour and method are equal.
bool IsNearlyEqual(const VBlob_V3& a, const VBlob_V3& b);

void tdb_add_columns(const VBlob_V3& blob, tdb_columns& columns);
