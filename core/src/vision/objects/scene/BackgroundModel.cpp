/*
 * Keeps the count, sum and sum of squares of the grey values laid on each cell of a canvas, so
 * that mean and variance follow without reading old frames again. Adding a frame adds its values
 * and, once the history is too long, subtracts those of the oldest, whose pixels are kept until
 * then. The mask uses the sums as they stand, so a frame must be compared before it is added if it
 * shall not count towards its own background.
 */
#include "core/src/vision/objects/scene/BackgroundModel.h"

#include <algorithm>

#include "core/src/image/Planes.h"

namespace quarnel::vision::objects {
namespace {

/// Three grey levels of noise.
constexpr double kLeastVariance = 9;

Rectangle moved(const Rectangle& region, const Point<int>& by) {
    return {region.getPoint() + by, region.getSize()};
}

}  // namespace

BackgroundModel::BackgroundModel(const Size& canvas, unsigned int historyLength, Variance variance)
    : _bounds(0, 0, canvas),
      _historyLength(historyLength),
      _variance(variance),
      _cells(std::size_t{canvas.getWidth()} * canvas.getHeight()) {}

void BackgroundModel::add(std::unique_ptr<Image> frame, const Point<int>& place) {
    const Rectangle covered(place, frame->getSize());
    accumulate(_history.emplace_back(Entry{std::move(frame), place, covered}), 1);
    if (_history.size() > _historyLength) {
        accumulate(_history.front(), -1);
        _history.pop_front();
    }
}

// After a shift, an entry's place may lie off the canvas. At -3 across, its counted part starts at
// canvas column 0, which is column 3 of the frame.
void BackgroundModel::accumulate(const Entry& entry, int sign) {
    const Rectangle& region = entry.counted;
    const Point<int> corner = region.getPoint() - entry.place;
    const unsigned int width = region.getWidth();
    for (unsigned int y = 0; y < region.getHeight(); ++y) {
        const unsigned char* grey = planes::at(*entry.frame, corner.getX(), corner.getY() + y);
        Cell* cells = &_cells[indexOf(region.getX(), region.getY() + y)];
        for (unsigned int x = 0; x < width; ++x) {
            const int value = grey[x];
            cells[x].count += sign;
            cells[x].sum += sign * value;
            cells[x].squares += sign * value * value;
        }
    }
}

void BackgroundModel::getMotionMask(Mask& mask, const Image& frame, const Point<int>& place,
                                    double threshold) const {
    const double lostFreedom = _variance == Variance::OfSample ? 1 : 0;
    const unsigned int width = frame.getWidth();
    for (unsigned int y = 0; y < frame.getHeight(); ++y) {
        const unsigned char* grey = planes::row(frame, y);
        const Cell* cells = &_cells[indexOf(place.getX(), place.getY() + y)];
        unsigned char* moving = planes::row(mask.getImage(), y);
        for (unsigned int x = 0; x < width; ++x) {
            // Both sides are scaled by the count squared, and so are 0 for an unseen pixel.
            const double count = cells[x].count;
            const double sum = cells[x].sum;
            const double deviation = grey[x] * count - sum;
            // Values of 100 and 110 have a variance of 50 as a sample and 25 as a population, here
            // times 4. The lower bound of 1 avoids dividing by 0 where a sample has one value.
            const double variance =
                (cells[x].squares * count - sum * sum) * count / std::max(count - lostFreedom, 1.0);
            // The threshold is in squared deviations. Where four frames all showed 100, a pixel of
            // 110 gives 40 * 40 = 1600 against 144 times the threshold, and so moves if that is
            // 11, but not if it is 12.
            const double limit = threshold * std::max(variance, kLeastVariance * count * count);
            moving[x] = deviation * deviation > limit ? 255 : 0;
        }
    }
}

void BackgroundModel::shift(const Point<int>& by) {
    // In place, since the canvas is most of the model's memory. What wraps around its sides is
    // cleared after that.
    const int width = _bounds.getWidth(), height = _bounds.getHeight();
    const std::ptrdiff_t distance = std::ptrdiff_t{by.getY()} * width + by.getX();
    if (distance > 0) {
        std::shift_right(_cells.begin(), _cells.end(), distance);
    } else {
        std::shift_left(_cells.begin(), _cells.end(), -distance);
    }
    const Rectangle kept = moved(_bounds, by).intersection(_bounds);
    for (int y = 0; y < height; ++y) {
        const bool isKept = y >= kept.getY() && y < kept.getTop();
        Cell* row = &_cells[indexOf(0, y)];
        std::fill(row, row + (isKept ? kept.getX() : width), Cell());
        // With a shift of 2 across on a canvas 10 wide, column 9 ends up in column 1 of the next
        // row; only columns 2 to 9 are kept.
        std::fill(row + (isKept ? kept.getRight() : width), row + width, Cell());
    }
    for (Entry& entry : _history) {
        entry.place = entry.place + by;
        // Clipped from the former counted part, not from the whole frame: sums lost at a side
        // don't return if a later shift goes back, and must not be subtracted.
        entry.counted = moved(entry.counted, by).intersection(_bounds);
    }
}

}  // namespace quarnel::vision::objects
