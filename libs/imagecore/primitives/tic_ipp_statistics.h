#pragma once

#include "libs/imagecore/primitives/tic_ipp.h"

// The primitives that measure. Their last arguments receive the results, one for each channel.
namespace tic_ipp {

int sum(const image& src, double* sums);
int mean(const image& src, double* means);

/// The first pixel, row by row, of the least or the greatest value.
template <class T>
int min_index(const image& src, T* value, int* x, int* y);
template <class T>
int max_index(const image& src, T* value, int* x, int* y);

/// Counts into `n_levels` - 1 even bins, whose bounds from `lower` to `upper` go to `levels`. A bin
/// includes its lower bound only.
int histogram_even(const image& src, int* counts, int* levels, int n_levels, int lower, int upper);
int histograms_even(const image& src, int* const counts[3], int* const levels[3],
                    const int n_levels[3], const int lower[3], const int upper[3]);

enum norm_kind { l1, l2, relative_l1, relative_l2 };

/// Of `a`, or of `a` - `b`; a relative norm is divided by that of `b`. A mask restricts it to its
/// non-zero pixels.
int norm(norm_kind kind, const image& a, const image* b, const image* mask, double* value);

}  // namespace tic_ipp
