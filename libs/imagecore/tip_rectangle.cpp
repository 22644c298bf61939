/*
 * Intersects rectangles of pixels and prints them as half-open ranges.
 */
#include "libs/imagecore/tip_rectangle.h"

#include <algorithm>
#include <ostream>

tip_rectangle tip_rectangle::intersection(const tip_rectangle& a, const tip_rectangle& b) {
    const tip_rectangle both(std::max(a.x0, b.x0), std::max(a.y0, b.y0), std::min(a.x1, b.x1),
                             std::min(a.y1, b.y1));
    // Strict, so rectangles that merely touch count as disjoint: columns 0..4 and 4..8 give x0 =
    // x1 = 4.
    return both.x0 < both.x1 && both.y0 < both.y1 ? both : tip_rectangle();
}

std::ostream& operator<<(std::ostream& stream, const tip_rectangle& rect) {
    return stream << "tip_rectangle [" << rect.x0 << ".." << rect.x1 << ") [" << rect.y0 << ".."
                  << rect.y1 << ")";
}
