/*
 * Finds local maxima in a response image, selects a well-spread subset and locates peaks between
 * pixels. The steps are separate functions that callers chain: settling ties changes the image so
 * that the strict search can find plateaus, the selection ranks the candidates by their distance
 * from stronger rivals, and the quadratic fit works on the 3 x 3 samples that `tic_neighbourhood`
 * cuts out.
 */
#include "libs/imagecore/features/tic_peaks.h"

#include <algorithm>
#include <cmath>

#include "libs/checks/Check.h"
#include "libs/imagecore/features/tic_space_buckets.h"
#include "libs/imagecore/features/tic_suppression.h"

namespace {

// `height` is the pixel's value over the divisor: with value 10 and divisor 1.25, the neighbours
// must stay below 8. The negated comparison also rejects a NaN neighbour. The pixel must lie two
// pixels inside the image.
bool exceeds_neighbours(const tic_float_image& image, int x, int y, float height) {
    // The nearest come first, because they settle most pixels.
    for (const int dy : {0, -1, 1, -2, 2}) {
        for (const int dx : {-1, 1, 0, -2, 2}) {
            if ((dx != 0 || dy != 0) && !(height > image(x + dx, y + dy))) return false;
        }
    }
    return true;
}

/// Whether none of the 5 x 5 window exceeds this pixel, but one before it is equal.
bool repeats_greatest(const tic_float_image& image, int x, int y) {
    const float value = image(x, y);
    bool repeats = false;
    for (const int dy : {0, -1, 1, -2, 2}) {
        for (const int dx : {-1, 1, 0, -2, 2}) {
            const float other = image(x + dx, y + dy);
            if (other > value) return false;
            repeats |= other == value && (dy < 0 || (dy == 0 && dx < 0));
        }
    }
    return repeats;
}

/// A function's value and derivatives at the centre of 3 x 3 samples.
struct quadric {
    double f0, fx, fy, fxx, fxy, fyy;

    quadric(const tnl_matrix_3x3& p, bool weighted) {
        const tnl_vector_3 across = weighted ? tnl_vector_3(1, 2, 1) : tnl_vector_3(1, 1, 1);
        // Averages the samples down each column and along each row, where weighting counts the
        // middle line twice. The differences between these averages give the derivatives along x
        // and y.
        const tnl_vector_3 columns = p.transpose() * across / across.sum();
        const tnl_vector_3 rows = p * across / across.sum();
        fx = (columns[2] - columns[0]) / 2;
        fy = (rows[2] - rows[0]) / 2;
        fxx = columns[0] - 2 * columns[1] + columns[2];
        fyy = rows[0] - 2 * rows[1] + rows[2];
        fxy = (p(0, 0) - p(0, 2) - p(2, 0) + p(2, 2)) / 4;
        const double ring =
            2 * (p(0, 1) + p(1, 0) + p(1, 2) + p(2, 1)) - (p(0, 0) + p(0, 2) + p(2, 0) + p(2, 2));
        // The coefficients add up to the divisor, 12 + 8 - 4 = 16 or 5 + 8 - 4 = 9, so equal
        // samples give back their own value.
        f0 = weighted ? (12 * p(1, 1) + ring) / 16 : (5 * p(1, 1) + ring) / 9;
    }

    double at(double x, double y) const {
        return f0 + x * fx + y * fy + 0.5 * fxx * x * x + fxy * x * y + 0.5 * fyy * y * y;
    }
};

}  // namespace

void tic_find_local_maxima(const tic_float_image& image, float threshold, float divisor,
                           const tic_rectangle<int>& rect,
                           std::vector<tic_corner_candidate>& candidates) {
    candidates.clear();
    // Shrinking by two keeps the 5 x 5 windows inside both the image and the rectangle.
    const auto centres = tic_rectangle<int>::shared_area(rect, image.bounds()).grown(-2);
    for (int y = centres.y0; y < centres.y1; ++y) {
        for (int x = centres.x0; x < centres.x1; ++x) {
            const float value = image(x, y);
            if (value > threshold && exceeds_neighbours(image, x, y, value / divisor)) {
                candidates.push_back({x, y, value});
            }
        }
    }
}

void tic_find_local_maxima(const tic_float_image& image, float threshold, float divisor,
                           std::vector<tic_corner_candidate>& candidates) {
    tic_find_local_maxima(image, threshold, divisor, image.bounds(), candidates);
}

void tic_settle_ties(tic_float_image& image, float threshold) {
    for (int y = 2; y < image.height() - 2; ++y) {
        for (int x = 2; x < image.width() - 2; ++x) {
            float& value = image(x, y);
            // Works in place and in reading order, so later pixels see the lowered values. In a
            // row of four equal pixels the second and third are lowered, while the first and
            // fourth stay and become separate peaks, as they are three pixels apart.
            if (value > threshold && repeats_greatest(image, x, y))
                value = std::nextafter(value, 0.0F);
        }
    }
}

void tic_select_corners_anms(int wanted, float cell_size, float robustness,
                             const std::vector<tic_corner_candidate>& candidates,
                             std::vector<tic_corner_candidate>& selected) {
    constexpr double kUnsuppressed = 1e8;
    const int count = static_cast<int>(candidates.size());
    if (wanted >= count || !QUARNEL_CHECK(cell_size > 0)) {
        selected = candidates;
        return;
    }
    std::vector<tic_space_buckets::point> positions;
    for (const auto& candidate : candidates) positions.emplace_back(candidate.x, candidate.y);
    const tic_space_buckets grid(positions, cell_size);
    std::vector<tic_rival> rivals;
    for (const auto& [x, y, response] : candidates) {
        const auto [column, row] = grid.cell_of(x, y);
        rivals.push_back({x, y, column, row, response, robustness * response});
    }
    const std::vector<double> distances = tic_suppression_distances(rivals, kUnsuppressed);

    std::vector<std::pair<double, int>> ranking;  // the negated squared distance, and the index
    // Negated so that ascending order puts the largest distance first. Equal distances fall back
    // to the lower index, which keeps the result reproducible.
    for (int j = 0; j < count; ++j) ranking.emplace_back(-distances[j], j);
    const auto unsuppressed = static_cast<int>(std::ranges::count(distances, kUnsuppressed));
    // Unsuppressed corners are all kept: with 100 wanted and 130 unsuppressed, 130 come back. The
    // separate vector lets `selected` be the same object as `candidates`.
    std::vector<tic_corner_candidate> best(std::max(wanted, unsuppressed));
    std::ranges::partial_sort(ranking, ranking.begin() + std::ssize(best));
    for (std::size_t i = 0; i < best.size(); ++i) best[i] = candidates[ranking[i].second];
    selected = std::move(best);
}

bool tic_fit_quadratic_peak(const tnl_matrix_3x3& values, double& dx, double& dy, double& value,
                            double& smaller_eigenvalue, double& larger_eigenvalue, bool weighted) {
    const quadric f(values, weighted);
    const double trace = f.fxx + f.fyy;
    // With the trace this gives the eigenvalues of the matrix of second derivatives. They are set
    // even when the fit fails, and their signs tell a maximum from a minimum, which the result
    // doesn't.
    const double gap = std::hypot(f.fxx - f.fyy, 2 * f.fxy);
    smaller_eigenvalue = (trace - gap) / 2;
    larger_eigenvalue = (trace + gap) / 2;

    const auto determinant = static_cast<float>(f.fxx * f.fyy - f.fxy * f.fxy);
    // A zero determinant has no unique stationary point and fails. An unweighted saddle succeeds
    // with the centre pixel unchanged, whereas a weighted one goes on to the solution below.
    if (determinant == 0 || (!weighted && determinant < 0)) {
        dx = dy = 0;
        value = values(1, 1);
        return determinant != 0;
    }
    // Solves for the point where both slopes vanish. With fx = 0.2, fxx = fyy = -1 and the other
    // terms 0, the determinant is 1 and x is 0.2.
    const auto x = static_cast<float>((f.fxy * f.fy - f.fyy * f.fx) / determinant);
    const auto y = static_cast<float>((f.fxy * f.fx - f.fxx * f.fy) / determinant);
    // A point over a pixel away lies outside the samples. `dx` and `dy` then keep the caller's
    // values. Written as a negation so that NaN fails too.
    if (!(std::abs(x) <= 1 && std::abs(y) <= 1)) {
        value = 0;
        return false;
    }
    dx = x;
    dy = y;
    value = f.at(x, y);
    return true;
}

bool tic_fit_quadratic_peak(const tnl_matrix_3x3& values, double& dx, double& dy, double& value,
                            bool weighted) {
    double smaller = 0, larger = 0;
    return tic_fit_quadratic_peak(values, dx, dy, value, smaller, larger, weighted);
}

bool tic_fit_quadratic_peak(const tnl_matrix_3x3& values, double& dx, double& dy, bool weighted) {
    double value = 0;
    return tic_fit_quadratic_peak(values, dx, dy, value, weighted);
}

// Rows follow y and columns follow x, as `quadric` expects. The pixel must lie at least one pixel
// inside the image.
tnl_matrix_3x3 tic_neighbourhood(const tic_float_image& image, int x, int y) {
    tnl_matrix_3x3 values;
    for (int row = 0; row < 3; ++row) {
        for (int column = 0; column < 3; ++column) {
            values(row, column) = image(x + column - 1, y + row - 1);
        }
    }
    return values;
}
