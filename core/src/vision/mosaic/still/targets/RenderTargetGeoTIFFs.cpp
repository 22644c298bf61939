/*
 * Writes each tile at once as a GeoTIFF and a KML overlay, keeping no pixels between tiles.
 */
#include "core/src/vision/mosaic/still/targets/RenderTargetGeoTIFFs.h"

#include "core/src/base/files/File.h"
#include "core/src/base/text/Format.h"
#include "core/src/vision/mosaic/still/targets/Kml.h"

namespace quarnel::vision::sim {

bool RenderTargetGeoTIFFs::writeTile(const tic_image_base& tile, int x, int y) {
    // A tile may reach beyond the mosaic: with a width of 5000, the one at x = 4096 is cut to 904
    // columns.
    const int width = std::min(_width - x, tile.width());
    const int height = std::min(_height - y, tile.height());
    if (width <= 0 || height <= 0 || !files::createDirectories(_basePath)) return false;

    const GeoExtent extent = locate({x, y, x + width, y + height}, _width, _height);
    // For example, x = 8192 and y = 4096 give Tile_02_01.
    const std::string name = formatText("Tile_%02d_%02d", x / kMacroTileSize, y / kMacroTileSize);
    const std::string path = _basePath + '/' + name;
    return writeGeoTIFF(announce(path + ".tif"), tile.view(0, 0, width, height), extent,
                        {.forEach = _forEach}) &&
           kml::writeGroundOverlay(announce(path + ".kml"), name, extent);
}

}  // namespace quarnel::vision::sim
