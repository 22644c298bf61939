#pragma once

#include <optional>
#include <set>
#include <span>
#include <string>

#include "core/src/vision/mosaic/TwoBandBlender.h"
#include "core/src/vision/mosaic/still/input/ImageMetadata.h"
#include "core/src/vision/mosaic/still/output/CellGrid.h"
#include "core/src/vision/mosaic/still/stage/Falloff.h"
#include "core/src/vision/mosaic/still/stage/StageContext.h"
#include "libs/imagecore/ops/tic_tone.h"

namespace quarnel::vision::sim {

struct PlacedImage {
    std::string path;
    ImageSize size;
    /// Not applied to 16-bit images.
    double gain = 1;
    /// The same.
    Falloff falloff;
    /// With destinations in the pixels of the mosaic.
    std::vector<Cell> cells;
};

/// Images, and the mosaic that they make.
struct MosaicPlan {
    int width = 0;
    int height = 0;
    std::vector<PlacedImage> images;
    /// None, or one for each channel. Not applied to 16-bit images.
    std::vector<tic_lut> levelCurves;

    /// Macro-tiles are numbered row by row.
    int getTileColumns() const;
    int getTileCount() const;
    tic_rectangle<int> getTileBox(int index) const;
};

/// Warps and blends the images of a mosaic, one macro-tile after another, on the context's threads.
/// The pixels do not depend on the number of those. An image stays in memory for the next tile that
/// needs it, as far as a fixed budget allows.
template <class Image>
class TileRenderer {
public:
    /// Borrows both.
    TileRenderer(const MosaicPlan& plan, StageContext& context);

    /// Pixels that no image covers are 0, or `kKeyColour`. An image that cannot be read, or is not
    /// of its size and the others' depth, is left out with a log line. Incomplete if the job was
    /// aborted.
    Image renderTile(int index);

private:
    /// A cell, ready to be warped.
    struct Patch {
        tic_rectangle<int> source;
        tic_rectangle<int> destination;
        tnl_matrix_3x3 homography;
    };

    struct Source {
        const PlacedImage* image = nullptr;
        /// How many times smaller the mosaic shows it, where it does so largest.
        double reduction = 1;
        /// 255 at the centre, and 1 in the first row and column.
        tic_grey_image weights;
        std::vector<Patch> patches;
        /// The macro-tiles that still need it.
        std::set<int> tiles;
        std::optional<mosaic::Bands<Image>> bands;
    };

    /// Rows of a tile, which one thread blends at a time.
    struct Strip {
        tic_rectangle<int> box;  ///< In the mosaic.
        Image pixels;
        std::optional<mosaic::TwoBandBlender<Image>> blender;  ///< Once an image reaches it.
    };

    Source prepare(const PlacedImage& image);
    void load(std::span<Source*> batch);
    void load(Source& source, const mosaic::Bands<Image>& spare) const;
    void blend(const Source& source, Strip& strip) const;
    void compose(Strip& strip) const;
    void releaseUnneededBands();
    std::size_t getLargestImageBytes() const;

    const MosaicPlan& _plan;
    StageContext& _context;
    StageLog _log;
    std::vector<Source> _sources;
    /// Pixels to use again, since fresh pages are slow to come by.
    std::vector<mosaic::Bands<Image>> _spareBands;
};

}  // namespace quarnel::vision::sim
