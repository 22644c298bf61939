#pragma once

#include <cstdint>
#include <cstdlib>
#include <deque>
#include <memory>

#include "core/src/vision/objects/scene/GroundFit.h"
#include "quarnel/image/Image.h"
#include "quarnel/image/Mask.h"

namespace quarnel::vision::objects {

/// From the pixels of a frame to those of a canvas: `turn`, any homography that leaves the frame
/// about where it is, and then a shift by whole pixels.
struct Placement {
    cv::Point corner;
    cv::Matx33d turn = cv::Matx33d::eye();

    static Placement of(const cv::Matx33d& toCanvas, const cv::Size& frame);
    cv::Matx33d toCanvas() const;
    /// The part of the canvas that holds the frame.
    cv::Rect area(const cv::Size& frame) const;
    /// Whether no part of the frame lies near or beyond the canvas's horizon.
    bool isInFront(const cv::Size& frame) const;
    /// Whether the frame appears about as large as it is, and not much distorted.
    bool keepsShape(const cv::Size& frame) const;
};

/// Running sums of the latest grey frames, each laid at its own place on a canvas.
class BackgroundModel {
public:
    enum class Variance { OfSample, OfPopulation };

    BackgroundModel(const Size& canvas, unsigned int historyLength, Variance variance);

    const Image& latestFrame() const { return *_history.back().frame; }
    const Placement& latestPlacement() const { return _history.back().placement; }

    /// Makes room for a frame at a place that may lie outside, or much larger or smaller there than
    /// it is, by moving all contents. What leaves the canvas is lost. Returns the new place.
    Placement makeRoom(const Placement& placement, const cv::Size& frame);
    /// Where a frame lies exactly on the ground seen before, if it is a few pixels from `near`.
    Placement settle(const Image& frame, const Placement& near);

    /// Whether a frame shows another scene than the ground at its place.
    bool isStrange(const Image& frame, const Placement& placement) const;

    /// Forgets the oldest frame once the history is full.
    void add(std::unique_ptr<Image> frame, const Placement& placement);
    void clear();
    /// Fills a mask of the frame's size.
    void getMotionMask(Mask& mask, const Image& frame, const Placement& placement,
                       double threshold) const;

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
        Placement placement;
        cv::Rect counted;  ///< The part of the canvas whose sums hold this frame.
    };

    /// All zero. Where no frame ever lies they take no memory.
    Cells makeCells() const;
    void count(Entry& entry);
    void countMore(std::size_t frames);
    void accumulate(const Entry& entry, int sign);
    void shift(const cv::Point& by);
    void renew(const cv::Matx33d& change);
    const Cell* row(int y) const { return &_cells[static_cast<std::size_t>(_bounds.width) * y]; }
    Cell* row(int y) { return &_cells[static_cast<std::size_t>(_bounds.width) * y]; }

    cv::Rect _bounds;
    unsigned int _historyLength;
    Variance _variance;
    Cells _cells;
    std::deque<Entry> _history;
    std::size_t _uncounted = 0;  ///< Frames at its front that still wait to be laid anew.
    GroundFit _fit;
};

}  // namespace quarnel::vision::objects
