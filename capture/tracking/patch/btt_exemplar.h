#pragma once

#include <vector>

#include "libs/imagecore/tic_image.h"

/// How many pixels a patch reaches from its centre pixel.
struct btt_extents {
    int left = 0;
    int top = 0;
    int right = 0;
    int bottom = 0;
};

/// A patch of grey levels, interpolated around a sub-pixel centre.
struct btt_exemplar {
    int frame = 0;
    double x = 0;
    double y = 0;
    int x0 = 0;  ///< The top-left pixel.
    int y0 = 0;
    int cx = 0;  ///< The centre, truncated.
    int cy = 0;
    int width = 0;
    int height = 0;
    std::vector<double> values;  ///< Row by row.
    double sum = 0;
    double sum_of_squares = 0;

    btt_extents extents() const {
        return {cx - x0, cy - y0, width + x0 - cx - 1, height + y0 - cy - 1};
    }

    /// Fills the values from the frame's region that starts at (x0, y0) and has a column and a row
    /// to spare.
    void sample(const ByteImage& region);

    /// Fills them from the whole frame, turned about the centre. Its border pixels continue
    /// outward.
    void sample_rotated(const ByteImage& image, int degrees);
};
