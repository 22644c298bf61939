#include "core/src/vision/mosaic/still/targets/RenderTargetGeoTIFFs.h"

#include <filesystem>

#include "core/src/base/files/File.h"
#include "core/src/base/text/Format.h"
#include "core/src/vision/mosaic/still/targets/Kml.h"

namespace quarnel::vision::sim {
namespace {

std::string nameTile(int column, int row) {
    return formatText("Tile_%02d_%02d", column, row);
}

}  // namespace

bool RenderTargetGeoTIFFs::writeTile(const tic_image_base& tile, int x, int y) {
    const int width = std::min(_width - x, tile.width());
    const int height = std::min(_height - y, tile.height());
    if (width <= 0 || height <= 0 || !files::createDirectories(_basePath)) return false;

    const GeoExtent extent = locate({x, y, x + width, y + height}, _width, _height);
    const std::string name = nameTile(x / kMacroTileSize, y / kMacroTileSize);
    const std::string path = _basePath + '/' + name;
    return writeGeoTIFF(path + ".tif", tile.view(0, 0, width, height), extent,
                        {.forEach = _forEach}) &&
           kml::writeGroundOverlay(path, name, extent);
}

/// Removes the tiles of an earlier mosaic that this one has not replaced. Whoever opens the folder
/// as a whole would join them to it.
bool RenderTargetGeoTIFFs::finish() {
    namespace fs = std::filesystem;
    std::error_code ignored;
    const std::vector<fs::directory_entry> entries(fs::directory_iterator(_basePath, ignored), {});
    for (const fs::directory_entry& entry : entries) {
        unsigned short column = 0, row = 0;
        const fs::path file = entry.path();
        if (std::sscanf(file.stem().c_str(), "Tile_%hu_%hu", &column, &row) != 2) continue;
        const bool isTile = file.stem() == nameTile(column, row) &&
                            (file.extension() == ".tif" || file.extension() == ".kml");
        const bool isOurs = column * kMacroTileSize < _width && row * kMacroTileSize < _height;
        if (isTile && !isOurs) fs::remove(file, ignored);
    }
    return true;
}

}  // namespace quarnel::vision::sim
