/*
 * Divides an image into cells that each get a homography of their own. makeCellGrid sends the
 * corners of each cell through the lens and the homography, and the cells then work from those
 * corners alone. The order of the corners is shared by all of this code, and the diagonals and the
 * fit depend on it.
 */
#include "core/src/vision/mosaic/still/output/CellGrid.h"

#include <Eigen/Geometry>
#include <Eigen/LU>

namespace quarnel::vision::sim {
namespace {

/// Takes the three axes and their sum to the corners, less the first of them.
tnl_matrix_3x3 projectiveBasis(const Corners& corners) {
    const auto point = [&](int i) -> tnl_vector_3 {
        return (corners[i] - corners[0]).homogeneous();
    };
    tnl_matrix_3x3 axes;
    axes << point(0), point(1), point(2);
    // Weights the first three corners so that they add up to the fourth. This fixes the scale of
    // each column, and needs three corners that are not on one line.
    const tnl_vector_3 scales = axes.inverse() * point(3);
    return axes * scales.asDiagonal();
}

}  // namespace

tnl_matrix_3x3 Cell::fit() const {
    // Read from right to left: source to the origin, to the common basis, to the destination, and
    // back to its place. Working near the origin keeps precision when coordinates are large.
    return makeShift(destination[0]) * projectiveBasis(destination) *
           projectiveBasis(source).inverse() * makeShift(-source[0]);
}

double Cell::getExtent() const {
    return std::max((destination[0] - destination[3]).norm(),
                    (destination[1] - destination[2]).norm());
}

std::vector<Cell> makeCellGrid(int width, int height, const tnl_matrix_3x3& homography,
                               const tmv_radial_model_base& lens) {
    // The sign of a homography is arbitrary, so depths are compared with that of the centre, not
    // with zero.
    const double centreDepth = homography.row(2).dot(tnl_vector_3(width / 2, height / 2, 1));
    const auto map = [&](const tnl_vector_2& pixel) -> tnl_vector_2 {
        // A point that the lens leaves unset stays not a number, passes the depth test and is then
        // dropped by the check for finite corners.
        tnl_vector_2 ideal = tnl_not_a_number<tnl_vector_2>();
        lens.undistort_point(pixel, ideal);
        const tnl_vector_3 mapped = homography * ideal.homogeneous();
        if (mapped.z() * centreDepth <= 0) return tnl_not_a_number<tnl_vector_2>();
        return mapped.hnormalized();
    };

    // A width of 1000 gives cells of 62 pixels, which cover 992.
    const int across = width / kCellsPerSide, down = height / kCellsPerSide;
    std::vector<Cell> cells;
    for (int index = 0; index < kCellsPerSide * kCellsPerSide; ++index) {
        const int x0 = index % kCellsPerSide * across, x1 = x0 + across - 1;
        const int y0 = index / kCellsPerSide * down, y1 = y0 + down - 1;
        Cell cell{{{{x0, y0}, {x1, y0}, {x0, y1}, {x1, y1}}}, {}};
        std::ranges::transform(cell.source, cell.destination.begin(), map);
        if (std::ranges::all_of(cell.destination, [](const auto& p) { return p.allFinite(); })) {
            cells.push_back(cell);
        }
    }
    return cells;
}

tic_rectangle<int> cellBounds(const Corners& corners) {
    constexpr double kFarthest = 1 << 29;
    Eigen::AlignedBox2d box;
    for (const tnl_vector_2& corner : corners) box.extend(corner);
    const auto whole = [&](double value) {
        // Limits the value first, as casting a double beyond the range of int is undefined. The
        // bound of 2^29 leaves room for the margins.
        return static_cast<int>(std::fmin(std::fmax(value, -kFarthest), kFarthest));
    };
    return {whole(box.min().x()) - 1, whole(box.min().y()) - 1, whole(box.max().x()) + 2,
            whole(box.max().y()) + 2};
}

}  // namespace quarnel::vision::sim
