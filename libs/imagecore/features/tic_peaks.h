#pragma once

#include <vector>

#include "libs/imagecore/tic_image.h"
#include "libs/numerics/tnl_matrix.h"

struct tic_corner_candidate {
    int x = 0;
    int y = 0;
    float response = 0;

    bool operator==(const tic_corner_candidate&) const = default;
};

/// Lists, row by row, the pixels above `threshold` that, divided by `divisor`, still exceed all
/// others of their 5 x 5 window. The windows lie inside both `rect` and the image.
void tic_find_local_maxima(const tic_float_image& image, float threshold, float divisor,
                           const tic_rectangle<int>& rect,
                           std::vector<tic_corner_candidate>& candidates);
void tic_find_local_maxima(const tic_float_image& image, float threshold, float divisor,
                           std::vector<tic_corner_candidate>& candidates);

/// Lets one of several pixels that are equal and the greatest of a 5 x 5 window exceed the others
/// by the least step. Drawn corners, and small lights, are symmetric, and would have no maximum.
void tic_settle_ties(tic_float_image& image, float threshold);

/// Adaptive non-maximal suppression: selects the `wanted` candidates that lie farthest from one
/// more than `robustness` times as strong, the farthest first. All that have no such neighbour
/// within about `cell_size` are selected, even if they are more than `wanted`.
void tic_select_corners_anms(int wanted, float cell_size, float robustness,
                             const std::vector<tic_corner_candidate>& candidates,
                             std::vector<tic_corner_candidate>& selected);

/// Fits a quadric to 3 x 3 values (rows are y), by least squares or, if `weighted`, favouring the
/// centre, and finds its stationary point (dx, dy) from the centre, and its `value` there.
///
/// - More than a pixel away: false, `value` is 0 and the offsets are left alone.
/// - A flat direction: false, with the centre and its value.
/// - A saddle, unless `weighted`: true, with the centre and its value.
///
/// The eigenvalues of the Hessian are always set.
bool tic_fit_quadratic_peak(const tnl_matrix_3x3& values, double& dx, double& dy, double& value,
                            double& smaller_eigenvalue, double& larger_eigenvalue, bool weighted);
bool tic_fit_quadratic_peak(const tnl_matrix_3x3& values, double& dx, double& dy, double& value,
                            bool weighted);
bool tic_fit_quadratic_peak(const tnl_matrix_3x3& values, double& dx, double& dy, bool weighted);

/// The 3 x 3 values around a pixel that is not on the image's border.
tnl_matrix_3x3 tic_neighbourhood(const tic_float_image& image, int x, int y);
