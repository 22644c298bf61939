#pragma once

#include <string>

#include "core/src/vision/mosaic/still/files/ImageFile.h"
#include "core/src/vision/mosaic/still/files/TiffWriter.h"

namespace quarnel::vision::sim {

/// The side of the tiles in which a mosaic is rendered.
inline constexpr int kMacroTileSize = 4096;

/// Turns the tiles of a mosaic into files. The operations are called in the order declared, and
/// all but `setBasePath` again for each mosaic. One that writes is false unless all was written.
class RenderTarget {
public:
    /// Hears of each file before it is written, perhaps on several threads.
    using FileNotice = std::function<void(const std::string& path)>;

    explicit RenderTarget(
        ParallelLoop forEach = runInOrder, FileNotice notice = [](const std::string&) {})
        : _forEach(std::move(forEach)), _notice(std::move(notice)) {}
    virtual ~RenderTarget() = default;

    /// The path of the output without an extension. Forgets the size.
    bool setBasePath(const std::string& path) {
        _basePath = path;
        _width = _height = 0;
        return true;
    }

    virtual bool accepts(PixelFormat format) const {
        return format == PixelFormat::Grey8 || format == PixelFormat::Grey16 ||
               format == PixelFormat::Colour24;
    }

    /// False when the mosaic is too large. Forgets the extent.
    virtual bool allocate(int width, int height, PixelFormat /*format*/) {
        _width = width;
        _height = height;
        _extent.reset();
        return true;
    }

    /// Only for a mosaic that is georegistered.
    bool setExtent(double north, double south, double east, double west) {
        _extent = {north, south, east, west};
        return true;
    }

    /// `tile` has its top-left corner at (x, y), and may reach beyond the mosaic. In a colour tile,
    /// `kKeyColour` becomes transparent.
    virtual bool writeTile(const tic_image_base& tile, int x, int y) = 0;
    virtual bool finish() = 0;

protected:
    /// Gives notice of a file that is about to be written.
    const std::string& announce(const std::string& path) const {
        _notice(path);
        return path;
    }

    /// Where `box` lies, in the pixels of the mosaic reduced to `width` x `height`. All 0 without
    /// an extent.
    GeoExtent locate(const tic_rectangle<int>& box, int width, int height) const {
        const GeoExtent whole = _extent.value_or(GeoExtent());
        const double dy = (whole.south - whole.north) / height;
        const double dx = (whole.east - whole.west) / width;
        return {whole.north + box.y0 * dy, whole.north + box.y1 * dy, whole.west + box.x1 * dx,
                whole.west + box.x0 * dx};
    }

    ParallelLoop _forEach;
    FileNotice _notice;
    std::string _basePath;
    int _width = 0;
    int _height = 0;
    std::optional<GeoExtent> _extent;
};

}  // namespace quarnel::vision::sim
