#pragma once

#include <array>
#include <vector>

#include "quarnel/image/Image.h"
#include "quarnel/image/Mask.h"
#include "quarnel/image/Matrix.h"

namespace quarnel::vision {

/// The pixel loops of `Dehazer` over those pixels of one colour frame that take part. It borrows
/// the frame and the mask. Lists have one entry for each row of the region.
class DehazerSupplement {
public:
    /// Levels in the pixels' channel order.
    using Color = std::array<float, 3>;

    /// The region lies inside the frame; the mask is null or has the frame's size.
    DehazerSupplement(const Image& frame, const Rectangle& region, const Mask* mask)
        : _frame(frame), _region(region), _mask(mask) {}

    /// -1 for a row in which no pixel takes part.
    std::vector<Color> calculateRowMinima() const;
    /// What all but the brightest hundredth of the marked rows stays below, since haze is brighter
    /// than what is seen through it. White if the rows have no pixel.
    Color calculateHazeColor(const std::vector<bool>& rowMask) const;
    /// `transmission` has a row for each of the frame's.
    bool dehazeImage(Image& output, const Matrix<float>& transmission, const Color& haze) const;

private:
    /// Calls `visit(offset)` with the byte offset from the region's left edge of each pixel of the
    /// region's row `y` that takes part.
    template <typename Visit>
    void forEachPixel(unsigned int y, Visit visit) const;

    const Image& _frame;
    const Rectangle _region;
    const Mask* const _mask;
};

}  // namespace quarnel::vision
