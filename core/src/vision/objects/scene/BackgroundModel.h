#pragma once

#include <cstdint>
#include <cstdlib>
#include <deque>
#include <memory>

#include "core/src/vision/objects/scene/GroundFit.h"
#include "quarnel/image/Image.h"
#include "quarnel/image/Mask.h"

namespace quarnel::vision::objects {

/// Running sums of the latest grey frames, each laid at its own place on a canvas.
class BackgroundModel {
public:
    enum class Variance { OfSample, OfPopulation };

    BackgroundModel(const Size& canvas, unsigned int historyLength, Variance variance);

    Point<int> latestPlace() const { return _history.back().place; }

    /// Shifts a frame by the fraction of a pixel that lays it on the ground seen before, and
    /// returns its place. That is `near` or up to `kReach` pixels away, in either direction.
    Point<int> settle(Image& frame, const Point<int>& near);
    static constexpr int kReach = 2;

    /// Whether a frame shows another scene than the ground at its place.
    bool isStrange(const Image& frame, const Point<int>& place) const;

    /// Forgets the oldest frame once the history is full. Here and above, the frame lies wholly on
    /// the canvas.
    void add(std::unique_ptr<Image> frame, const Point<int>& place);
    void clear();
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

    struct Release {
        void operator()(Cell* cells) const { std::free(cells); }
    };
    using Cells = std::unique_ptr<Cell[], Release>;

    struct Entry {
        std::unique_ptr<Image> frame;
        Point<int> place;
        Rectangle counted;  ///< The part of the canvas whose sums hold this frame.
    };

    /// All zero. Where no frame ever lies they take no memory.
    Cells makeCells() const;
    void accumulate(const Entry& entry, int sign);
    std::size_t indexOf(int x, int y) const { return std::size_t{_bounds.getWidth()} * y + x; }

    Rectangle _bounds;
    unsigned int _historyLength;
    Variance _variance;
    Cells _cells;
    std::deque<Entry> _history;
    GroundFit _fit;
};

}  // namespace quarnel::vision::objects
