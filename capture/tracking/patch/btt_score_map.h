#pragma once

/// Score maps: entry (row, column) scores the exemplar with its top-left pixel there in an image.

#include <span>

#include "capture/tracking/patch/btt_exemplar.h"
#include "libs/numerics/tnl_matrix.h"

struct btt_peak {
    int column = 0;
    int row = 0;
    double score = 0;
};

/// Empty when the exemplar does not fit in the image. A flat patch or window scores 0.
tnl_matrix btt_score_map(const btt_exemplar& exemplar, const ByteImage& image);

/// The same in double precision, from integral images. A flat patch or window scores no number.
tnl_matrix btt_score_map_from_sums(const btt_exemplar& exemplar, const ByteImage& image);

/// The score of a window, given row by row, whose sum and sum of squares are known, or are not.
double ncc_from_sums(const btt_exemplar& exemplar, std::span<const double> window, double sum,
                     double sum_of_squares);
double ncc_with_sums(const btt_exemplar& exemplar, std::span<const double> window);

/// The leftmost, then topmost, of the highest positive scores; without one, the corner and 0.
btt_peak best_in_matrix(const tnl_matrix& scores);

/// The peak's column and row to a fraction of a pixel, except on the map's border.
tnl_vector_2 refine_peak(const tnl_matrix& scores, const btt_peak& peak);
