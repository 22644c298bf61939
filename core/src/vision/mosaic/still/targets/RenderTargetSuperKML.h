#pragma once

#include <compare>
#include <map>
#include <set>
#include <vector>

#include "core/src/vision/mosaic/still/targets/RenderTarget.h"

namespace quarnel::vision::sim {

/// Writes a colour mosaic as a KML super-overlay: a pyramid of PNG tiles, each with a document that
/// links the finer ones, in "<base path>/Level<level>/<column>/<row>.*". The root document is the
/// base path plus ".kml".
class RenderTargetSuperKML : public RenderTarget {
public:
    using RenderTarget::RenderTarget;

    bool accepts(PixelFormat format) const override { return format == PixelFormat::Colour24; }
    bool allocate(int width, int height, PixelFormat format) override;
    bool writeTile(const tic_image_base& tile, int x, int y) override;
    bool finish() override;

private:
    struct TileKey {
        int level;  ///< 0 is the finest.
        int column;
        int row;

        auto operator<=>(const TileKey&) const = default;
        tic_rectangle<int> pixels() const;
        /// From the base path, without an extension.
        std::string path() const;
    };
    using Tiles = std::vector<std::pair<TileKey, tic_colour_image>>;

    /// Takes a piece of one level that lies at (x, y). Returns the tiles that it covers whole.
    Tiles cut(const tic_colour_image& piece, int level, int x, int y);
    bool writeImages(const Tiles& tiles) const;
    bool writeDocument(const std::string& path, const std::string& lines) const;
    bool writeDocuments(const TileKey& key) const;
    GeoExtent locateTile(const TileKey& key) const;

    int _levelCount = 0;
    std::set<TileKey> _tilesWithContent;
    std::map<TileKey, tic_colour_image> _partialTiles;
};

}  // namespace quarnel::vision::sim
