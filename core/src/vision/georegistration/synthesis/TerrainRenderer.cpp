/*
 * Renders the terrain that a camera sees, from map tiles and elevations. A synthesis finds the
 * footprint of the image on the ground, lists the tiles under it, fetches those not yet cached,
 * and paints them as one mesh in an east-north-up frame at the footprint's centre. The footprint
 * and image size stay behind for imageToGround(), which answers only after a synthesis that ran to
 * its end. Tiles stay cached between calls while the footprint still needs them and the colour
 * space and elevation model are the same.
 */
#include "core/src/vision/georegistration/synthesis/TerrainRenderer.h"

#include <algorithm>

#include "core/src/gis/fixed/QuarnelCompatVNL.h"
#include "core/src/vision/georegistration/synthesis/TerrainMesh.h"
#include "core/src/vision/georegistration/synthesis/TileCover.h"
#include "quarnel/base/Logger.h"

namespace quarnel::vision {
namespace {

using enum ImageSynthesizer::ResultEnum;

constexpr double kMaximumSlantRange = 50'000;
constexpr double kHorizonMargin = 5;

// The constant result lets a failure be logged at the end of an || chain.
bool failFootprint(const char* message) {
    Logger::log("TerrainRenderer", "updateFourCorners", message);
    return false;
}

// The corners are converted one by one, because a tile bounded by meridians and parallels is not
// an exact rectangle in the local plane. The height is left out, as the mesh takes it from the
// elevations.
TileCorners cornersOf(const gis::TileTag& tag, const gis::MapClient& mapClient,
                      const gis::Geodesy& geodesy, const gis::GeoCoordinate& origin) {
    double north = 0, south = 0, west = 0, east = 0;
    mapClient.getTileBounds(north, south, west, east, tag);
    const auto local = [&](double latitude, double longitude) {
        const Point<double> enu =
            geodesy.convertGeodeticToENU(origin, {latitude, longitude}, gis::Geodesy::GEOID);
        return tnl_vector_2(enu.getX(), enu.getY());
    };
    return {local(north, west), local(north, east), local(south, west), local(south, east)};
}

}  // namespace

TerrainRenderer::TerrainRenderer(gis::MapClient& mapClient, const gis::Geodesy& geodesy)
    : _mapClient(mapClient), _geodesy(geodesy) {
    _footprint.initialize(&geodesy);
    _footprint.setMaximumSlantRange(kMaximumSlantRange);
}

void TerrainRenderer::reset() {
    // Without a footprint there is nothing to look up, so imageToGround() must fail until the next
    // synthesis.
    _rendered = false;
    _footprint.reset();
    _renderList.clear();
    _tiles.clear();
}

void TerrainRenderer::setGrayScale(bool grayScale) {
    const Image::ColorSpaceEnum colorSpace = grayScale ? Image::GREYSCALE : Image::RGB24;
    // Cached tiles were converted to the old colour space and cannot be painted into an image of
    // the new one. Setting the same value again keeps them.
    if (colorSpace != _colorSpace) reset();
    _colorSpace = colorSpace;
}

TerrainRenderer::ResultEnum TerrainRenderer::synthesize(Image& image, const Size& size,
                                                        const gis::CameraMetadata& camera) {
    // Cleared before anything can fail, so that a failed call does not leave imageToGround()
    // answering for a footprint that has no image.
    _rendered = false;
    if (!camera.isCameraPoseSet()) return NOT_READY;
    return updateFourCorners(camera) ? renderTerrain(image, size, camera) : FOOTPRINT_ERROR;
}

TerrainRenderer::ResultEnum TerrainRenderer::synthesize(gis::CameraMetadata& camera, Image& image,
                                                        const Size& size) {
    _rendered = false;
    if (!camera.isCameraPoseSet()) return NOT_READY;
    // The camera may come back with a narrower field of view, and keeps it even if a later step
    // fails. The image is rendered with the narrowed camera.
    if (!updateFourCornersNarrowing(camera)) return FOOTPRINT_ERROR;
    return renderTerrain(image, size, camera);
}

bool TerrainRenderer::imageToGround(gis::GeoCoordinate& ground, const Point<double>& pixel) const {
    // The footprint has a vertical datum of its own, while callers get heights above the geoid.
    return _rendered && _footprint.imageToGround(ground, _imageSize, pixel) &&
           _geodesy.convertHeight(ground, _footprint.getVerticalDatum(), gis::Geodesy::GEOID);
}

bool TerrainRenderer::updateFourCorners(const gis::CameraMetadata& camera) {
    _footprint.reset();
    return (_footprint.update(camera) && _footprint.areAllPositionsValid()) ||
           failFootprint("Failed due to invalid corner intersections");
}

bool TerrainRenderer::updateFourCornersNarrowing(gis::CameraMetadata& camera) {
    _footprint.reset();
    if (!_footprint.update(camera)) {
        return failFootprint("Failed to calculate corner intersections");
    }
    // With all corners on the ground the camera is left untouched.
    if (_footprint.areAllPositionsValid()) return true;

    double horizontal = 0, vertical = 0;
    if (!_footprint.calculateFieldOfViewContraction(horizontal, vertical, kHorizonMargin)) {
        return failFootprint("Failed to shrink FoV below horizon");
    }
    double oldHorizontal = 0, oldVertical = 0;
    camera.getFOVHorizontal(oldHorizontal);
    camera.getFOVVertical(oldVertical);
    // Both angles must shrink: from 40 by 30 degrees, a proposal of 35 by 31 is refused. Written
    // as a negation, the test refuses NaN too.
    if (!(horizontal < oldHorizontal && vertical < oldVertical)) {
        return failFootprint(
            "Failed due to invalid corner intersections (too close to the horizon");
    }
    camera.setFOVHorizontal(horizontal);
    camera.setFOVVertical(vertical);
    // The footprint still belongs to the wide view and has to be worked out again.
    return (_footprint.update(camera) && _footprint.areAllPositionsValid()) ||
           failFootprint("Failed to calculate corner intersections after FoV shrinking");
}

TerrainRenderer::ResultEnum TerrainRenderer::updateTileCache(gis::DigitalElevationModel& model) {
    // The cached elevations come from the model, so another model makes them stale.
    if (&model != _modelOfTiles) _tiles.clear();
    _modelOfTiles = &model;

    _renderList = tilesUnder(_footprint, _mapClient, _imageSize);
    // Tiles that left the footprint are dropped before new ones are fetched, which bounds the
    // cache by the current list.
    std::erase_if(_tiles, [&](const auto& cached) {
        return std::ranges::find(_renderList, cached.first) == _renderList.end();
    });
    for (const gis::TileTag& tag : _renderList) {
        if (_tiles.contains(tag)) continue;
        // Tiles fetched before a failure stay cached, so a repeated call goes on from there.
        if (const ResultEnum result = fetch(tag, model); result != SUCCESS) return result;
    }
    return SUCCESS;
}

TerrainRenderer::ResultEnum TerrainRenderer::fetch(const gis::TileTag& tag,
                                                   gis::DigitalElevationModel& model) {
    Image received, upright;
    const auto status = _mapClient.getMapTile(&received, tag, _colorSpace == Image::GREYSCALE);
    if (status != gis::MapClient::SUCCESS || !received.getBaseAddress()) return MAP_ERROR;

    // A service chooses the colour space of its tiles.
    auto record = std::make_unique<TileRecord>();
    // The first row must be the northern one, because the mesh pairs it with the first row of
    // elevations.
    if (!received.moveOrigin(upright, Image::TOP_LEFT) ||
        !upright.convert(record->image, _colorSpace)) {
        return IMAGE_ERROR;
    }
    _mapClient.computeElevationGrid(record->elevations, tag, model);
    // Reached only with a complete record, so the cache holds no half-filled tiles.
    _tiles.emplace(tag, std::move(record));
    return SUCCESS;
}

TerrainRenderer::ResultEnum TerrainRenderer::renderTerrain(Image& output, const Size& size,
                                                           const gis::CameraMetadata& camera) {
    gis::DigitalElevationModel* model = _geodesy.getDigitalElevationModel();
    if (!model) {
        output.clear();
        return NOT_READY;
    }
    tnl_matrix_3x3 intrinsic;
    tnl_matrix_3x4 extrinsic;
    // Comes before the tiles, so nothing is fetched for a camera that has no matrices.
    if (!getCameraMatricesFixed(&_geodesy, size, camera, intrinsic, extrinsic)) return IMAGE_ERROR;

    // Must precede the update of the cache, which picks the tiles' level by this size.
    _imageSize = size;
    if (const ResultEnum result = updateTileCache(*model); result != SUCCESS) return result;
    if (!output.setParameters(size, _colorSpace, Image::TOP_LEFT)) return IMAGE_ERROR;
    // Pixels that no triangle covers keep this cleared value.
    output.clear();

    gis::GeoCoordinate origin;
    _footprint.getLocation(origin, gis::FourCorners::CENTER);
    // With the origin at height zero above the geoid, an elevation can serve directly as the up
    // coordinate.
    origin.setAltitude(0);
    tnl_matrix_4x4 enuToEcef = tnl_matrix_4x4::Identity();
    getTransformENUtoECEFFixed(enuToEcef, &_geodesy, origin, gis::Geodesy::GEOID);

    // Read from the right: local metres to ECEF, to the camera's frame, to pixels times depth.
    TerrainMesh mesh(intrinsic * extrinsic * enuToEcef);
    for (const gis::TileTag& tag : _renderList) {
        const TileRecord& tile = *_tiles.at(tag);
        // The mesh borrows the image from the cache, which must not change before the painting is
        // done.
        mesh.addTile(tile.image, tile.elevations, cornersOf(tag, _mapClient, _geodesy, origin));
    }
    mesh.paint(output);
    _rendered = true;
    return SUCCESS;
}

}  // namespace quarnel::vision
