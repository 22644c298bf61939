#pragma once

#include <vector>

#include "quarnel/image/Image.h"
#include "quarnel/image/Matrix.h"

namespace quarnel::vision {

/// The grey levels and gradients of one frame at several resolutions, each computed when first
/// read. A cell is the mean of four of the level before.
class LazyPyramid {
public:
    /// The gradients are unscaled Sobel differences, and 0 on a level's outermost cells.
    enum Quantity { kPixel, kGradientX, kGradientY };

    /// Holds no frame afterwards.
    bool allocate(const Size& size, unsigned int levels);
    /// The frame must have the allocated size. Only cells inside `region` may be read afterwards.
    bool setFrame(const Image& frame, const Rectangle& region);

    Size getSize() const { return _size; }
    int getNumberOfLevels() const { return static_cast<int>(_levels.size()); }
    /// Whether a window around (x, y) on a level keeps two cells from the region's edges.
    bool holdsWindow(int level, double x, double y, int halfWidth, int halfHeight) const;

    double at(Quantity quantity, int level, int x, int y);
    /// Bilinear.
    double interpolate(Quantity quantity, int level, double x, double y);

private:
    struct Level {
        Matrix<double> cells[3];
    };

    void setToUncalculated();
    double compute(Quantity quantity, int level, int x, int y);
    double greyAt(int x, int y) const;

    Size _size;
    Image _frame;
    Rectangle _region;
    std::vector<Level> _levels;
};

}  // namespace quarnel::vision
