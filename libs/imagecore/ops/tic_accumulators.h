#pragma once

#include "libs/imagecore/tic_image.h"

// Statistics over the frames of a video. A frame of another size than the first throws
// `tic_exception`.

/// Finds the picture inside black borders, from the brightest value that each pixel has had.
class tic_max_accumulator {
public:
    /// A row or column whose median is below this is border.
    void set_threshold(std::uint8_t threshold) { m_threshold = threshold; }
    void add(const tic_grey_image& frame);

    /// From the first bright column and row to the last ones: here (x1, y1) is included. A border
    /// that takes a quarter of the frame or more counts as none, and gives 0, the width or the
    /// height.
    tic_rectangle<int> active_area() const;

private:
    std::uint8_t m_threshold = 32;
    int m_count = 0;
    tic_grey_image m_max;
};

/// Finds burnt-in text and symbols: pixels that stand out above their surroundings in most frames.
class tic_overlay_accumulator {
public:
    /// By how much a pixel must exceed its 5 x 5 mean. Only the low byte counts.
    void set_threshold(int threshold) { m_threshold = threshold; }
    /// Frames after the 256th are ignored.
    void add(const tic_grey_image& frame);

    /// 255 where the picture is usable and 0 within five pixels of an overlay. False with fewer
    /// than 20 frames.
    bool mask(tic_grey_image& dst) const;

private:
    int m_threshold = 64;
    int m_count = 0;
    tic_grey_image m_hits;
};
