/*
 * Copies tiles into one image of the whole mosaic and writes that at the end, with a KML overlay
 * if the extent is known.
 */
#include "core/src/vision/mosaic/still/targets/RenderTargetSimpleKML.h"

#include "core/src/vision/mosaic/still/targets/Kml.h"
#include "libs/imagecore/ops/tic_crop.h"

namespace quarnel::vision::sim {

bool RenderTargetSimpleKML::allocate(int width, int height, PixelFormat format) {
    constexpr std::int64_t kMostPixels = std::int64_t{1} << 31;
    // Comes first, so that after a refusal the mosaic is empty and tiles are turned away.
    _mosaic.release();
    // The product is taken in 64 bits: 50000 x 42949 still passes, 50000 x 42950 does not.
    if (!accepts(format) || width <= 0 || height <= 0 ||
        std::int64_t{width} * height > kMostPixels) {
        return false;
    }
    try {
        _mosaic.allocate(width, height, format == PixelFormat::Colour24 ? tic_colour : tic_grey,
                         format == PixelFormat::Grey16 ? tic_16u : tic_8u);
    } catch (const std::exception&) {
        return false;
    }
    return RenderTarget::allocate(width, height, format);
}

bool RenderTargetSimpleKML::writeTile(const tic_image_base& tile, int x, int y) {
    if (_mosaic.empty() || tile.format() != _mosaic.format() ||
        tile.pixel_type() != _mosaic.pixel_type()) {
        return false;
    }
    tic_copy_rect_clipped(tile, 0, 0, tile.width(), tile.height(), _mosaic, x, y);
    return true;
}

bool RenderTargetSimpleKML::finish() {
    const bool written = writeGeoTIFF(announce(_basePath + ".tif"), _mosaic, _extent,
                                      {.hidden = kKeyColour, .forEach = _forEach});
    // Done before the result is looked at, so the memory is given back after a failed write too.
    _mosaic.release();
    return written &&
           (!_extent || kml::writeGroundOverlay(announce(_basePath + ".kml"), _basePath, *_extent));
}

}  // namespace quarnel::vision::sim
