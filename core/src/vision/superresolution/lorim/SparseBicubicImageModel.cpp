/*
 * Turns a registration into linear algebra. SampleLocations picks observed pixels,
 * KeepUsableLocations thins them, and MapLocations carries the rest into the model, where the
 * sampling and gradient functions build one row for each position. The order of the positions is
 * kept throughout, so row i of a matrix belongs to element i of ObservedValues. Model pixel (x, y)
 * is element x + width * y everywhere.
 */
#include "core/src/vision/superresolution/lorim/SparseBicubicImageModel.h"

#include <Eigen/LU>
#include <array>
#include <numbers>

#include "libs/checks/Check.h"
#include "libs/imagecore/tic_truncate.h"
#include "libs/multiview/tmv_homogeneous.h"

namespace Lorim {
namespace {

/// Of the grid points at the offsets -1, 0, 1 and 2.
using Weights = tnl_vector_4;

// The weights sum to 1, so a flat image stays flat. For t = 0 they are 0, 1, 0, 0, which returns
// the grid point itself; for t = 0.5 they are -0.0625, 0.5625, 0.5625, -0.0625.
Weights CubicWeights(double t) {
    return 0.5 * Weights(((2 - t) * t - 1) * t, (3 * t - 5) * t * t + 2, ((4 - 3 * t) * t + 1) * t,
                         (t - 1) * t * t);
}

// The derivatives of CubicWeights with respect to t, so both must change together. They sum to 0;
// for t = 0 they are -0.5, 0, 0.5, 0, a central difference.
Weights CubicSlopes(double t) {
    return 0.5 *
           Weights((4 - 3 * t) * t - 1, (9 * t - 10) * t, (8 - 9 * t) * t + 1, (3 * t - 2) * t);
}

// The cell needs one grid point before it and two after. With a width of 10, x = 7.9 uses columns
// 6 to 9, while x = 8 would need column 10. NaN fails the comparisons and counts as outside.
bool HasCubicNeighbours(int width, int height, double x, double y) {
    return x >= 1 && y >= 1 && x < width - 2 && y < height - 2;
}

/// The grid point at or before a position, and the fractions beyond it.
struct Cell {
    // The cast cuts towards 0, which is the point before only for positions that are not negative:
    // -0.3 would give the cell 0 and the fraction -0.3. Callers must rule that out.
    Cell(double X, double Y)
        : x(static_cast<int>(X)), y(static_cast<int>(Y)), tx(X - x), ty(Y - y) {}

    /// The elements of its corners, row by row. The last row and column repeat.
    std::array<int, 4> Corners(int width, int height) const {
        // In the last column the fraction is 0, so the repeated corner has no weight; without the
        // limit its index would move to the next row or past the end. In a 5 x 4 model, the cell
        // (4, 1) gives 9, 9, 14, 14.
        const int right = std::min(x + 1, width - 1), below = std::min(y + 1, height - 1);
        return {x + width * y, right + width * y, x + width * below, right + width * below};
    }

    // Must stay declared before the fractions, whose initialisers read them.
    int x, y;
    double tx, ty;
};

/// 0 when the two lists disagree.
int CountPositions(const std::vector<double>& X, const std::vector<double>& Y) {
    const bool paired = QUARNEL_CHECK_AS(X.size() == Y.size(), "N == SampLocY.size()");
    return paired ? static_cast<int>(X.size()) : 0;
}

}  // namespace

tnl_vector ModelValues(const tic_grey_image& image) {
    tnl_vector values(image.size());
    for (int y = 0, i = 0; y < image.height(); ++y) {
        for (int x = 0; x < image.width(); ++x) values[i++] = image(x, y) / 255.0;
    }
    return values;
}

tnl_vector ObservedValues(const tic_grey_image& image, const std::vector<int>& xs,
                          const std::vector<int>& ys) {
    tnl_vector values(xs.size());
    for (int i = 0; i < values.size(); ++i) values[i] = image(xs[i], ys[i]) / 255.0;
    return values;
}

void SampleLocations(const ClosedBox& model, const ClosedBox& observed, const tnl_matrix_3x3& P,
                     int fieldMode, std::vector<int>& xs, std::vector<int>& ys) {
    xs.clear();
    ys.clear();
    // The mapped model is seldom an upright rectangle, so its bounding box, cut to the observed
    // image, only limits the scan; the inverse map then decides for each pixel.
    const auto reach = tic_rectangle_bounding_box(
        tic_rectangle<double>(model.x0, model.y0, model.x1, model.y1), P);
    const ClosedBox scan{std::max(tic_truncate(reach.x0), observed.x0),
                         std::max(tic_truncate(reach.y0), observed.y0),
                         std::min(tic_truncate(reach.x1), observed.x1),
                         std::min(tic_truncate(reach.y1), observed.y1)};
    const tnl_matrix_3x3 toModel = P.inverse();
    for (int y = scan.y0; y <= scan.y1; ++y) {
        // OddRows skips rows 0, 2, 4 and EvenRows skips 1, 3, 5; AllRows equals neither and skips
        // nothing.
        if (fieldMode == (y % 2 == 0 ? OddRows : EvenRows)) continue;
        for (int x = scan.x0; x <= scan.x1; ++x) {
            const tnl_vector_2 p = tmv_transfer(toModel, tnl_vector_2(x, y));
            // Stated as what must hold, so that a NaN, which a singular `P` can give, is dropped.
            // A test for being outside would let it through.
            if (p.x() >= model.x0 && p.x() <= model.x1 && p.y() >= model.y0 && p.y() <= model.y1) {
                xs.push_back(x);
                ys.push_back(y);
            }
        }
    }
}

void KeepUsableLocations(const tic_grey_image& mask, std::vector<int>& xs, std::vector<int>& ys) {
    // Compacts both lists in place. `kept` never passes i, so no position is overwritten before it
    // is read, and the order survives.
    std::size_t kept = 0;
    for (std::size_t i = 0; i < xs.size(); ++i) {
        if (mask(xs[i], ys[i]) != 0) continue;
        xs[kept] = xs[i];
        ys[kept++] = ys[i];
    }
    xs.resize(kept);
    ys.resize(kept);
}

void MapLocations(const tnl_matrix_3x3& P, const std::vector<int>& xs, const std::vector<int>& ys,
                  std::vector<double>& X, std::vector<double>& Y) {
    X.resize(xs.size());
    Y.resize(xs.size());
    // The same inverse and transfer as in SampleLocations, so positions chosen there land in its
    // model box again.
    const tnl_matrix_3x3 toModel = P.inverse();
    for (std::size_t i = 0; i < xs.size(); ++i) {
        const tnl_vector_2 p = tmv_transfer(toModel, tnl_vector_2(xs[i], ys[i]));
        X[i] = p.x();
        Y[i] = p.y();
    }
}

void BicubicSamplingMatrix(int width, int height, const std::vector<double>& X,
                           const std::vector<double>& Y, SparseMatrixRowStorage& matrix) {
    matrix.SetSize(CountPositions(X, Y), width * height, 16);
    for (int i = 0; i < matrix.rows(); ++i) {
        // Without neighbours, 16 zero weights on column 0 are written. The row must still be set,
        // since the storage may hold entries from earlier use.
        std::array<int, 16> columns{};
        std::array<double, 16> values{};
        if (HasCubicNeighbours(width, height, X[i], Y[i])) {
            const Cell cell(X[i], Y[i]);
            const Weights wx = CubicWeights(cell.tx), wy = CubicWeights(cell.ty);
            for (int k = 0; k < 16; ++k) {
                // For width 10 and position (3.5, 2), k = 5 gives column 3 + 10 * 2 = 23 and the
                // weight 1 * 0.5625.
                columns[k] = cell.x - 1 + k % 4 + width * (cell.y - 1 + k / 4);
                values[k] = wy[k / 4] * wx[k % 4];
            }
        }
        matrix.SetRow(i, columns, values);
    }
}

void BicubicGradients(int width, int height, const tnl_vector& model, const std::vector<double>& X,
                      const std::vector<double>& Y, tnl_matrix& gradients) {
    // Reads the vector in place as rows of the image, which needs tnl_matrix to store its elements
    // row by row.
    const Eigen::Map<const tnl_matrix> grid(model.data(), height, width);
    gradients.setZero(CountPositions(X, Y), 2);
    for (int i = 0; i < gradients.rows(); ++i) {
        if (!HasCubicNeighbours(width, height, X[i], Y[i])) continue;
        const Cell cell(X[i], Y[i]);
        const tnl_matrix_4x4 around = grid.block<4, 4>(cell.y - 1, cell.x - 1);
        // Slopes along one axis are combined with weights along the other. Skipped positions keep
        // zeros, as in the sampling matrix.
        gradients(i, 0) = CubicWeights(cell.ty).dot(around * CubicSlopes(cell.tx));
        gradients(i, 1) = CubicSlopes(cell.ty).dot(around * CubicWeights(cell.tx));
    }
}

void BilinearSamplingMatrix(int width, int height, const std::vector<double>& X,
                            const std::vector<double>& Y, SparseMatrixRowStorage& matrix) {
    matrix.SetSize(CountPositions(X, Y), width * height, 4);
    for (int i = 0; i < matrix.rows(); ++i) {
        const Cell cell(X[i], Y[i]);
        const double tx = cell.tx, ty = cell.ty;
        // The weights follow the order of Corners: tx = 0.25 and ty = 0.5 give 0.375, 0.125,
        // 0.375, 0.125.
        matrix.SetRow(i, cell.Corners(width, height),
                      std::array{(1 - tx) * (1 - ty), tx * (1 - ty), (1 - tx) * ty, tx * ty});
    }
}

void BilinearGradients(int width, const tnl_vector& model, const std::vector<double>& X,
                       const std::vector<double>& Y, tnl_matrix& gradients) {
    gradients.resize(CountPositions(X, Y), 2);
    for (int i = 0; i < gradients.rows(); ++i) {
        const Cell cell(X[i], Y[i]);
        const auto [a, b, c, d] = cell.Corners(width, static_cast<int>(model.size()) / width);
        // In the last column b equals a and d equals c, so the slope along x is 0 there; the last
        // row does the same to y.
        gradients(i, 0) = (1 - cell.ty) * (model[b] - model[a]) + cell.ty * (model[d] - model[c]);
        gradients(i, 1) = (1 - cell.tx) * (model[c] - model[a]) + cell.tx * (model[d] - model[b]);
    }
}

void SmoothnessMatrix(int width, int height, SparseMatrixRowStorage& matrix) {
    constexpr double kDiagonal = 1 / std::numbers::sqrt2;
    // Each step is the distance in elements to the neighbour to the right, below, below right and
    // below left. The diagonal weight halves the squared differences of the farther neighbours.
    const std::pair<int, double> directions[] = {
        {1, 1}, {width, 1}, {width + 1, kDiagonal}, {width - 1, kDiagonal}};
    // Each side is limited on its own, as two negative factors would give a positive count: a 1 x
    // 1 image would get 4 rows.
    matrix.SetSize(4 * std::max(width - 2, 0) * std::max(height - 2, 0), width * height, 3);
    int row = 0;
    for (const auto& [step, weight] : directions) {
        for (int y = 1; y < height - 1; ++y) {
            for (int x = 1; x < width - 1; ++x) {
                const int p = x + width * y;
                // A straight ramp costs nothing: 0.2, 0.3, 0.4 gives -0.1 + 0.3 - 0.2 = 0.
                matrix.SetRow(row++, std::array{p - step, p, p + step},
                              std::array{-0.5 * weight, weight, -0.5 * weight});
            }
        }
    }
}

}  // namespace Lorim
