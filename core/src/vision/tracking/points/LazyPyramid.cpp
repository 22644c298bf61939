/*
 * Computes grey levels and gradients on demand and stores them in the cells they are read from.
 * `allocate` sizes the levels, and `setFrame` then copies a frame and marks its region as
 * uncalculated. From there `at` fills a cell through `compute`, which itself reads through `at`,
 * so one request works its way down to the frame's pixels and leaves each result on the way for
 * later reads.
 */
#include "core/src/vision/tracking/points/LazyPyramid.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "core/src/image/Planes.h"
#include "quarnel/vision/FeatureTracker.h"

namespace quarnel::vision {
namespace {

/// What interpolation and the gradient read beyond a window.
constexpr double kMargin = 2;

}  // namespace

bool LazyPyramid::allocate(const Size& size, unsigned int levels) {
    // The limit on levels keeps each shift by a level within the width of an int.
    if (levels == 0 || levels > std::numeric_limits<int>::digits || planes::isEmpty(size)) {
        return false;
    }
    _size = size;
    _region = {};
    _levels.assign(levels, {});
    for (unsigned int level = 0; level < levels; ++level) {
        for (Matrix<double>& cells : _levels[level].cells) {
            // Sizes halve and round down: 640 x 480 is 160 x 120 on level 2.
            if (!cells.setToZeros(size.getHeight() >> level, size.getWidth() >> level)) {
                return false;
            }
        }
    }
    return true;
}

bool LazyPyramid::setFrame(const Image& frame, const Rectangle& region) {
    // Emptied first, so that a failed copy leaves no region of the old frame in use.
    _region = {};
    if (!frame.copy(_frame)) return false;
    _region = region.intersection(planes::bounds(frame));
    // Needs the new region. Cells outside it keep values from earlier frames, which is why they
    // must not be read.
    setToUncalculated();
    return true;
}

void LazyPyramid::setToUncalculated() {
    for (int level = 0; level < getNumberOfLevels(); ++level) {
        // The right end is exclusive: a region from 10 to 31 marks cells 5 to 14 on level 1.
        const int left = _region.getLeft() >> level;
        const int right = _region.getRight() >> level;
        for (Matrix<double>& cells : _levels[level].cells) {
            for (int y = _region.getBottom() >> level; y < _region.getTop() >> level; ++y) {
                std::fill_n(cells.getRowAddress(y) + left, right - left,
                            FeatureTracker::UNCALCULATED);
            }
        }
    }
}

bool LazyPyramid::holdsWindow(int level, double x, double y, int halfWidth, int halfHeight) const {
    const auto holds = [&](double centre, int half, int start, int end) {
        // For a region from 0 to 640, level 2 and a half width of 3, x may lie from 5 to 155.
        return centre >= (start >> level) + (half + kMargin) &&
               centre <= (end >> level) - (half + kMargin);
    };
    return holds(x, halfWidth, _region.getLeft(), _region.getRight()) &&
           holds(y, halfHeight, _region.getBottom(), _region.getTop());
}

double LazyPyramid::at(Quantity quantity, int level, int x, int y) {
    double& cell = _levels[level].cells[quantity](y, x);
    // The reference stays good during the recursion, since `compute` fills other cells but resizes
    // nothing.
    if (cell == FeatureTracker::UNCALCULATED) cell = compute(quantity, level, x, y);
    return cell;
}

double LazyPyramid::interpolate(Quantity quantity, int level, double x, double y) {
    // The cast cuts toward zero, so coordinates must not be negative. The cells at `left + 1` and
    // `top + 1` are read even when the fraction is 0.
    const auto left = static_cast<int>(x);
    const auto top = static_cast<int>(y);
    const auto inRow = [&](int row) {
        return std::lerp(at(quantity, level, left, row), at(quantity, level, left + 1, row),
                         x - left);
    };
    return std::lerp(inRow(top), inRow(top + 1), y - top);
}

double LazyPyramid::compute(Quantity quantity, int level, int x, int y) {
    if (quantity == kPixel) {
        if (level == 0) return greyAt(x, y);
        const auto finer = [&](int i, int j) {
            // Goes through the cache: a first read on level 2 takes four cells of level 1 and 16
            // pixels of the frame, which neighbouring gradients then reuse.
            return at(kPixel, level - 1, 2 * x + i, 2 * y + j);
        };
        return (finer(0, 0) + finer(1, 0) + finer(0, 1) + finer(1, 1)) / 4;
    }
    const auto width = static_cast<int>(_size.getWidth() >> level);
    const auto height = static_cast<int>(_size.getHeight() >> level);
    // These cells lack a neighbour on at least one side.
    if (x == 0 || y == 0 || x == width - 1 || y == height - 1) return 0;
    const auto pixel = [&](int along, int across) {
        // Swapping the axes lets the same sum serve both gradients.
        return quantity == kGradientX ? at(kPixel, level, x + along, y + across)
                                      : at(kPixel, level, x + across, y + along);
    };
    const auto side = [&](int along) {
        return pixel(along, -1) + 2 * pixel(along, 0) + pixel(along, 1);
    };
    // A ramp that rises by 1 per cell gives 4 * 2 = 8, so the result is eight times the slope.
    return side(1) - side(-1);
}

double LazyPyramid::greyAt(int x, int y) const {
    unsigned char bytes[3];
    double grey = 0;
    // Reads the channels in the frame's own format, since each has its own conversion to grey.
    if (_frame.isYUV()) {
        _frame.getYUV(x, y, bytes[0], bytes[1], bytes[2]);
        Image::convertYUVToGrayscale(grey, bytes[0], bytes[1], bytes[2]);
    } else {
        _frame.getRGB(x, y, bytes[0], bytes[1], bytes[2]);
        Image::convertRGBToGrayscale(grey, bytes[0], bytes[1], bytes[2]);
    }
    return grey;
}

}  // namespace quarnel::vision
