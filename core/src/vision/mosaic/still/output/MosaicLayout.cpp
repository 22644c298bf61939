/*
 * Fits the mosaic's pixels around the cells: their corners are pooled, the convex hull of these is
 * boxed along axes that may be turned, and the box is scaled to pixels. The matrix that comes out
 * turns and scales a point first and then shifts it, so that before any flip the box's least
 * corner lands on 0, 0.
 */
#include "core/src/vision/mosaic/still/output/MosaicLayout.h"

#include <Eigen/Geometry>

#include "libs/multiview/geometry/PolygonUtils.h"
#include "quarnel/base/ConversionUtilities.h"

namespace quarnel::vision::sim {
namespace {

using PolygonUtils::Polygon;

/// An outline's bounding box along turned axes.
struct TurnedBox {
    TurnedBox(const Polygon& outline, double degrees)
        : rotation(Eigen::Rotation2Dd(-ConversionUtilities::convertDegreesToRadians(degrees))
                       .toRotationMatrix()) {
        for (const tnl_vector_2& point : outline) box.extend(rotation * point);
    }

    tnl_matrix_2x2 rotation;
    Eigen::AlignedBox2d box;
};

TurnedBox findSmallestWideBox(const Polygon& outline) {
    TurnedBox best(outline, 0);
    // Starts at infinity rather than at the area of `best`, so the first box that is not higher
    // than wide replaces the unturned one even if it is larger.
    double leastArea = std::numeric_limits<double>::infinity();
    for (int degrees = -90; degrees < 90; degrees += 5) {
        const TurnedBox turned(outline, degrees);
        if (turned.box.volume() < leastArea && turned.box.sizes().x() >= turned.box.sizes().y()) {
            best = turned;
            leastArea = turned.box.volume();
        }
    }
    return best;
}

}  // namespace

MosaicLayout layOutMosaic(std::span<const Cell> cells, double finestResolution,
                          const LayoutOptions& options) {
    if (cells.empty()) return {};
    Polygon footprints, outline;
    for (const Cell& cell : cells) {
        footprints.insert(footprints.end(), cell.destination.begin(), cell.destination.end());
    }
    PolygonUtils::ConvexHull(footprints, outline);
    const auto [rotation, box] =
        options.rotateToFit ? findSmallestWideBox(outline) : TurnedBox(outline, 0);

    const double scale = options.scaleFactor * finestResolution;
    const tnl_vector_2 size = scale * box.sizes();

    tnl_matrix_3x3 map = makeShift(-scale * box.min());
    map.topLeftCorner<2, 2>() = scale * rotation;
    // Measures y from the other edge: in a mosaic 100 pixels high, 30 becomes 70.
    if (options.flipVertical) map.row(1) = size.y() * map.row(2) - map.row(1);
    return {map, std::trunc(size.x()), std::trunc(size.y())};
}

}  // namespace quarnel::vision::sim
