/*
 * Sorts blobs into square cells, so that asking about one compares it only with those in its own
 * cell and the eight around it. Adding and asking both go through CellOf and Key, and AreSame then
 * settles each comparison by the true distance and size. A blob must be added before it can be
 * found.
 */
#include "capture/detection/common/DuplicateGrid.h"

#include <cmath>

namespace Blob {
namespace {

constexpr std::int64_t kFarthestCell = 1 << 20;

std::int64_t Key(std::int64_t column, std::int64_t row) {
    // With a neighbour's step, columns span -2^20 - 1 to 2^20 + 1, so a stride of 2^22 keeps two
    // cells from sharing a key.
    return row * 4 * kFarthestCell + column;
}

bool IsFinite(const Footprint& blob) {
    return std::isfinite(blob.x) && std::isfinite(blob.y) && std::isfinite(blob.size);
}

}  // namespace

// A cell is wider than the longest reach, so a duplicate lies in one of the nine cells around.
DuplicateGrid::DuplicateGrid(DuplicateRatios ratios, float largestSize)
    : m_Ratios(ratios), m_CellSide(std::max(0.0, ratios.distance * largestSize) * 1.01 + 1.0) {}

void DuplicateGrid::Add(const Footprint& blob) {
    if (IsFinite(blob)) m_Cells[Key(CellOf(blob.x), CellOf(blob.y))].push_back(blob);
}

bool DuplicateGrid::Repeats(const Footprint& blob) const {
    if (!IsFinite(blob)) return false;
    const std::int64_t column = CellOf(blob.x);
    const std::int64_t row = CellOf(blob.y);
    const auto isSame = [&](const Footprint& other) { return AreSame(blob, other); };
    for (const int dy : {0, -1, 1}) {
        for (const int dx : {0, -1, 1}) {
            const auto cell = m_Cells.find(Key(column + dx, row + dy));
            if (cell != m_Cells.end() && std::ranges::any_of(cell->second, isSame)) return true;
        }
    }
    return false;
}

std::int64_t DuplicateGrid::CellOf(float coordinate) const {
    const double cell = std::floor(coordinate / m_CellSide);
    // Far positions share the border cells, which costs time but no accuracy, because AreSame
    // still compares the real coordinates.
    return static_cast<std::int64_t>(std::clamp<double>(cell, -kFarthestCell, kFarthestCell));
}

bool DuplicateGrid::AreSame(const Footprint& a, const Footprint& b) const {
    const double dx = a.x - b.x;
    const double dy = a.y - b.y;
    const double larger = std::max(a.size, b.size);
    if (larger <= 0) return dx == 0 && dy == 0;
    return std::sqrt(dx * dx + dy * dy) / larger <= m_Ratios.distance &&
           std::abs(a.size - b.size) / larger <= m_Ratios.size;
}

}  // namespace Blob
