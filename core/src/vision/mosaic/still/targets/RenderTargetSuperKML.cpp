/*
 * Cuts a mosaic into PNG tiles on several levels, each half as large as the one before, and links
 * them by KML documents. An incoming piece is halved level by level; tiles it fills are written at
 * once, while those it fills partly wait until the end for the rest. Tiles with content are
 * remembered, and finishing walks down from the coarsest level to write their documents, then the
 * root document. Allocation has to come before the first piece, as it sets the number of levels.
 */
#include "core/src/vision/mosaic/still/targets/RenderTargetSuperKML.h"

#include <atomic>
#include <filesystem>

#include "core/src/base/files/File.h"
#include "core/src/base/text/Format.h"
#include "core/src/vision/mosaic/still/files/PngWriter.h"
#include "core/src/vision/mosaic/still/targets/Kml.h"
#include "libs/imagecore/ops/tic_crop.h"
#include "libs/imagecore/pyramid/tic_decimate.h"

namespace quarnel::vision::sim {
namespace {

using Box = tic_rectangle<int>;

// A macro-tile of 4096 holds whole tiles up to level 4, where it is 256 wide. On coarser levels
// several share one tile.
constexpr int kTileSize = 256;
constexpr int kUnlimited = -1;

/// Judged by every sixteenth pixel of every sixteenth row.
bool hasContent(const tic_colour_image& image) {
    constexpr int kStep = 16;
    for (int y = 0; y < image.height(); y += kStep) {
        for (int x = 0; x < image.width(); x += kStep) {
            if (!hasColour(&image(x, y), kKeyColour)) return true;
        }
    }
    return false;
}

/// Half as large, rounded down.
tic_colour_image reduce(const tic_colour_image& image) {
    if (image.width() < 2 || image.height() < 2) return {};
    // The buffer is rounded up and the view down: 5 pixels go through 3 to 2, which agrees with
    // the mosaic's size shifted by the level.
    tic_colour_image half((image.width() + 1) / 2, (image.height() + 1) / 2);
    tic_reduce(image, half);
    return half.view(0, 0, image.width() / 2, image.height() / 2);
}

// A viewer shows a region while its box takes up between 128 and mostPixels pixels on the screen;
// -1 lifts the upper limit.
std::string region(const GeoExtent& extent, int mostPixels) {
    const std::string detail =
        kml::value("minLodPixels", "128") + kml::value("maxLodPixels", std::to_string(mostPixels));
    return kml::element("Region", kml::box("LatLonAltBox", extent) + kml::element("Lod", detail));
}

std::string networkLink(const std::string& region, const std::string& path) {
    const std::string link = kml::href(path + ".kml") + kml::value("viewRefreshMode", "onRegion");
    return kml::element("NetworkLink", region + kml::element("Link", link));
}

}  // namespace

Box RenderTargetSuperKML::TileKey::pixels() const {
    return Box::from_size(column * kTileSize, row * kTileSize, kTileSize, kTileSize);
}

std::string RenderTargetSuperKML::TileKey::path() const {
    return formatText("/Level%i/%i/%i", level, column, row);
}

bool RenderTargetSuperKML::allocate(int width, int height, PixelFormat format) {
    // A shorter side of 4000 gives 4 levels, with 500 on the coarsest; one more would have 250,
    // less than a tile.
    _levelCount = 1;
    while (std::min(width, height) >> _levelCount >= kTileSize) ++_levelCount;
    _tilesWithContent.clear();
    _partialTiles.clear();
    return RenderTarget::allocate(width, height, format);
}

bool RenderTargetSuperKML::writeTile(const tic_image_base& tile, int x, int y) {
    if (tile.format() != tic_colour || tile.pixel_type() != tic_8u) return false;
    tic_colour_image piece = tile;
    for (int level = 0; level < _levelCount; ++level) {
        if (level > 0) piece = reduce(piece);
        if (!writeImages(cut(piece, level, x >> level, y >> level))) return false;
    }
    return true;
}

auto RenderTargetSuperKML::cut(const tic_colour_image& piece, int level, int x, int y) -> Tiles {
    const Box covered = Box::shared_area(Box::from_size(x, y, piece.width(), piece.height()),
                                         {0, 0, _width >> level, _height >> level});
    Tiles complete;
    for (int row = covered.y0 / kTileSize; row * kTileSize < covered.y1; ++row) {
        for (int column = covered.x0 / kTileSize; column * kTileSize < covered.x1; ++column) {
            const TileKey key{level, column, row};
            const Box overlap = Box::shared_area(key.pixels(), covered);
            const tic_colour_image part =
                piece.view(overlap.x0 - x, overlap.y0 - y, overlap.width(), overlap.height());
            // Unless another piece adds to it, such a tile gets no image, document or link.
            if (!hasContent(part)) continue;

            _tilesWithContent.insert(key);
            if (overlap == key.pixels()) {
                complete.emplace_back(key, part);
                continue;
            }
            // Neighbouring pieces add to the same buffer, which is filled with the key colour just
            // once so as not to wipe out earlier parts.
            const auto [entry, isNew] = _partialTiles.try_emplace(key, kTileSize, kTileSize);
            if (isNew) entry->second.fill(kKeyColour[0], kKeyColour[1], kKeyColour[2]);
            tic_copy_rect_clipped(part, 0, 0, part.width(), part.height(), entry->second,
                                  overlap.x0 % kTileSize, overlap.y0 % kTileSize);
        }
    }
    return complete;
}

bool RenderTargetSuperKML::writeImages(const Tiles& tiles) const {
    // Dropped calls, as after an abort, count as failures, since the sum then falls short of the
    // number of tiles.
    std::atomic<std::size_t> written = 0;
    _forEach(tiles.size(), [&](std::size_t index) {
        // A tile may be a view of the piece that the next level is reduced from, so the key colour
        // is cleaned in a copy.
        tic_colour_image image = tiles[index].second.clone();
        cleanKeyColour(image, kKeyColour);
        const std::filesystem::path path = _basePath + tiles[index].first.path() + ".png";
        written += files::createDirectories(path.parent_path()) &&
                   writeKeyedPNG(announce(path), image, kKeyColour);
    });
    return written == tiles.size();
}

GeoExtent RenderTargetSuperKML::locateTile(const TileKey& key) const {
    return locate(key.pixels(), _width >> key.level, _height >> key.level);
}

bool RenderTargetSuperKML::writeDocument(const std::string& path, const std::string& lines) const {
    return kml::write(announce(path + ".kml"), kml::kVersion21, kml::element("Document", lines));
}

/// That of the tile, and then those of all below it.
bool RenderTargetSuperKML::writeDocuments(const TileKey& key) const {
    const GeoExtent extent = locateTile(key);
    const std::string icon = kml::element("Icon", kml::href(std::to_string(key.row) + ".png"));
    std::string lines = region(extent, kUnlimited) +
                        kml::element("GroundOverlay", kml::value("drawOrder", "5") + icon +
                                                          kml::box("LatLonBox", extent));
    std::vector<TileKey> children;
    // Tile (3, 1) covers columns 6 and 7 and rows 2 and 3 of the finer level. Below level 0 the
    // set has nothing, which ends the recursion.
    for (int i = 0; i < 4; ++i) {
        const TileKey child{key.level - 1, 2 * key.column + i % 2, 2 * key.row + i / 2};
        if (!_tilesWithContent.contains(child)) continue;
        // Documents lie two folders below the base path, so the link climbs both before it goes
        // down.
        lines += networkLink(region(locateTile(child), kTileSize), "../.." + child.path());
        children.push_back(child);
    }
    return writeDocument(_basePath + key.path(), lines) &&
           std::ranges::all_of(children,
                               [&](const TileKey& child) { return writeDocuments(child); });
}

bool RenderTargetSuperKML::finish() {
    if (!writeImages({_partialTiles.begin(), _partialTiles.end()})) return false;
    _partialTiles.clear();

    // The root document lies beside the folder, so its links begin with the folder's name.
    const std::string folder = std::filesystem::path(_basePath).filename();
    std::string links;
    for (const TileKey& key : _tilesWithContent) {
        // Finer tiles are reached through their parents' links.
        if (key.level != _levelCount - 1) continue;
        if (!writeDocuments(key)) return false;
        links +=
            networkLink(region(_extent.value_or(GeoExtent()), kUnlimited), folder + key.path());
    }
    return writeDocument(_basePath, links);
}

}  // namespace quarnel::vision::sim
