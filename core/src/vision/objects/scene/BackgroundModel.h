#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <vector>

#include "quarnel/image/Image.h"
#include "quarnel/image/Mask.h"

namespace quarnel::vision::objects {

/// Running sums of the latest grey frames, each laid at its own place on a canvas.
class BackgroundModel {
public:
    enum class Variance { OfSample, OfPopulation };

    BackgroundModel(const Size& canvas, unsigned int historyLength, Variance variance);

    Point<int> latestPlace() const { return _history.back().place; }

    /// Forgets the oldest frame once the history is full. Here and below, the frame lies wholly on
    /// the canvas.
    void add(std::unique_ptr<Image> frame, const Point<int>& place);
    /// Fills a mask of the frame's size.
    void getMotionMask(Mask& mask, const Image& frame, const Point<int>& place,
                       double threshold) const;
    /// Moves all contents. What leaves the canvas is lost.
    void shift(const Point<int>& by);

private:
    /// Whole numbers, so that taking a frame away leaves no trace of it.
    struct Cell {
        std::uint32_t count = 0;
        std::uint32_t sum = 0;
        std::uint64_t squares = 0;
    };

    struct Entry {
        std::unique_ptr<Image> frame;
        Point<int> place;
        Rectangle counted;  ///< The part of the canvas whose sums hold this frame.
    };

    void accumulate(const Entry& entry, int sign);
    std::size_t indexOf(int x, int y) const { return std::size_t{_bounds.getWidth()} * y + x; }

    Rectangle _bounds;
    unsigned int _historyLength;
    Variance _variance;
    std::vector<Cell> _cells;
    std::deque<Entry> _history;
};

}  // namespace quarnel::vision::objects
