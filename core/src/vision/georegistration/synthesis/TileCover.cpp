/*
 * Chooses the map tiles under a footprint. The map client first proposes tiles for the box around
 * the four corners, and those that do not meet the outline itself are then removed. Longitudes are
 * shifted by whole turns towards a common centre, so a footprint across the antimeridian stays in
 * one piece.
 */
#include "core/src/vision/georegistration/synthesis/TileCover.h"

#include <Eigen/Geometry>
#include <cmath>

#include "libs/multiview/geometry/PolygonUtils.h"

namespace quarnel::vision {
namespace {

/// Of the footprint's larger span: terrain between the corners bends its sides outwards.
constexpr double kMargin = 0.01;

// Adds or takes whole turns until the two are at most 180 degrees apart: -179 near 179 becomes
// 181.
double longitudeNear(double longitude, double other) {
    return longitude - 360 * std::round((longitude - other) / 360);
}

/// (longitude, latitude), without a jump at the antimeridian.
PolygonUtils::Polygon outlineOf(const gis::FourCorners& footprint) {
    using enum gis::FourCorners::PositionEnum;
    gis::GeoCoordinate centre, corner;
    footprint.getLocation(centre, CENTER);
    PolygonUtils::Polygon outline;
    for (const auto position : {UPPER_LEFT, UPPER_RIGHT, LOWER_RIGHT, LOWER_LEFT}) {
        footprint.getLocation(corner, position);
        outline.emplace_back(longitudeNear(corner.getLongitude(), centre.getLongitude()),
                             corner.getLatitude());
    }
    return outline;
}

std::vector<gis::TileTag> tilesOfBox(const Eigen::AlignedBox2d& box,
                                     const gis::MapClient& mapClient, const Size& size) {
    std::vector<gis::TileTag> tiles;
    int columns = 0;
    // The box has longitude as x, while coordinates take latitude first. The corners given are the
    // north-western and the south-eastern.
    mapClient.computeCoveringTileSet(
        tiles, columns, {{box.max().y(), box.min().x()}, {box.min().y(), box.max().x()}}, size);
    return tiles;
}

}  // namespace

std::vector<gis::TileTag> tilesUnder(const gis::FourCorners& footprint,
                                     const gis::MapClient& mapClient, const Size& size) {
    const PolygonUtils::Polygon outline = outlineOf(footprint);
    Eigen::AlignedBox2d box;
    for (const tnl_vector_2& corner : outline) box.extend(corner);
    // In degrees: a footprint of 0.5 by 0.2 degrees gets a margin of 0.005.
    const double margin = kMargin * box.sizes().maxCoeff();

    std::vector<gis::TileTag> tiles = tilesOfBox(box, mapClient, size);
    // A footprint that lies askew leaves the corners of its box empty, and the tiles there need
    // not be fetched.
    std::erase_if(tiles, [&](const gis::TileTag& tile) {
        double north = 0, south = 0, west = 0, east = 0;
        mapClient.getTileBounds(north, south, west, east, tile);
        // The tile's longitude may be a whole turn away from the outline's and is brought to the
        // same side first. The margin widens the tile on both sides, hence twice in its width and
        // height.
        const auto bounds = PolygonUtils::RectangleCorners(
            longitudeNear(west, box.center().x()) - margin, south - margin,
            east - west + 2 * margin, north - south + 2 * margin);
        // The outline is the subject, since on rough ground it need not be convex.
        PolygonUtils::Polygon shared;
        return !PolygonUtils::Clip(bounds, outline, shared);
    });
    return tiles;
}

}  // namespace quarnel::vision
