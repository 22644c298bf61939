/*
 * Warps and blends the images of a mosaic into one macro-tile at a time. The constructor cuts each
 * image's cells down to patches and notes which tiles they may touch. Rendering a tile loads the
 * images listed for it in batches, splits them into two bands, adds them to horizontal strips in
 * parallel and composes the strips after the last batch. A tile's number is struck off an image
 * once that is blended, and the numbers left decide which bands stay in memory, so a tile can be
 * rendered only once.
 */
#include "core/src/vision/mosaic/still/output/TileRenderer.h"

#include <Eigen/Geometry>

#include "core/src/vision/mosaic/still/output/Brightness.h"
#include "core/src/vision/mosaic/still/targets/RenderTarget.h"
#include "libs/imagecore/ops/tic_convert.h"

namespace quarnel::vision::sim {
namespace {

using Box = tic_rectangle<int>;

constexpr int kStripHeight = 128;
/// Bytes for the images that are being loaded at once, and for those kept for later tiles.
constexpr std::size_t kLoadingBudget = 768 << 20;
constexpr std::size_t kKeepingBudget = 512 << 20;

template <class Image>
constexpr bool kIsColour = std::is_same_v<Image, tic_colour_image>;
template <class Image>
constexpr bool kHasByteSamples = sizeof(typename Image::value_type) == 1;

/// The coarsest level is 128 to 255 pixels wide.
int countPyramidLevels(int width) {
    // A width of 4000 gives 5, the last level being 4000 >> 4 = 250 wide. Below 128 there are
    // none.
    int levels = 0;
    while (width >> levels >= 128) ++levels;
    return levels;
}

/// Grey pictures and coloured ones make one mosaic. Empty if the picture is unreadable or has
/// samples of another depth.
template <class Image>
Image loadPixels(const std::string& path) {
    ImageFile file;
    Image pixels;
    if (!file.load(path)) return pixels;
    file.getView(pixels);
    if constexpr (kIsColour<Image>) {
        tic_grey_image grey;
        file.getView(grey);
        if (!grey.empty()) tic_merge_channels(grey, grey, grey, pixels);
    } else if constexpr (kHasByteSamples<Image>) {
        tic_colour_image colour;
        file.getView(colour);
        if (!colour.empty()) pixels = tic_to_uchar1(colour);
    }
    return pixels;
}

/// Only where `coverage` is not 0, or the key colour would be lost.
template <class Image>
void applyCurves(Image& image, const std::vector<tic_lut>& curves, const tic_grey_image& coverage) {
    if (curves.empty() || !kHasByteSamples<Image>) return;
    for (int y = 0; y < image.height(); ++y) {
        for (int x = 0; x < image.width(); ++x) {
            if (coverage(x, y) == 0) continue;
            for (int c = 0; c < (kIsColour<Image> ? 3 : 1); ++c) {
                image(x, y, c) = curves[c][image(x, y, c)];
            }
        }
    }
}

/// Where the pixels of `box` land.
Box mapBounds(const Box& box, const tnl_matrix_3x3& homography) {
    const auto map = [&](int x, int y) -> tnl_vector_2 {
        return (homography * tnl_vector_3(x, y, 1)).hnormalized();
    };
    // The ends of the box are exclusive, so the last pixel is one less. The corners are enough,
    // since a homography keeps straight edges straight, provided the box does not cross its
    // horizon.
    const int right = box.x1 - 1, bottom = box.y1 - 1;
    return cellBounds(
        {map(box.x0, box.y0), map(right, box.y0), map(box.x0, bottom), map(right, bottom)});
}

// Compares each cell's diagonal in the image with its extent in the mosaic: 400 pixels shown over
// 200 give 2. The smallest ratio wins, so that smoothing does not blur the place where the image
// appears largest. Without cells it is 1, not infinity.
double findReduction(const std::vector<Cell>& cells) {
    double least = std::numeric_limits<double>::infinity();
    for (const Cell& cell : cells) {
        least = std::min(least, (cell.source[3] - cell.source[0]).norm() / cell.getExtent());
    }
    return cells.empty() ? 1 : least;
}

int countTiles(int pixels) {
    return (pixels + kMacroTileSize - 1) / kMacroTileSize;
}

}  // namespace

int MosaicPlan::getTileColumns() const {
    return countTiles(width);
}

int MosaicPlan::getTileCount() const {
    return countTiles(width) * countTiles(height);
}

// In a mosaic 10000 wide there are 3 columns, so tile 5 is in column 2 of row 1: x runs from 8192
// to 10000, cut short of 12288, and y starts at 4096.
Box MosaicPlan::getTileBox(int index) const {
    const int x = index % getTileColumns() * kMacroTileSize;
    const int y = index / getTileColumns() * kMacroTileSize;
    return {x, y, std::min(x + kMacroTileSize, width), std::min(y + kMacroTileSize, height)};
}

template <class Image>
TileRenderer<Image>::TileRenderer(const MosaicPlan& plan, StageContext& context)
    : _plan(plan), _context(context), _log{context, "renderTile", "Renderer"} {
    // Sources point into the plan's images, so that list must not change while the renderer lives.
    // After this, _sources keeps its size, and pointers to its elements stay valid.
    for (const PlacedImage& image : plan.images) _sources.push_back(prepare(image));
}

template <class Image>
auto TileRenderer<Image>::prepare(const PlacedImage& image) -> Source {
    const auto alike = std::ranges::find_if(
        _sources, [&](const Source& other) { return other.image->size == image.size; });
    Source source{&image,
                  findReduction(image.cells),
                  alike != _sources.end()
                      ? alike->weights
                      : mosaic::makeCentreWeights(image.size.width, image.size.height, 1, 254),
                  {},
                  {},
                  {}};
    for (const Cell& cell : image.cells) {
        const tnl_matrix_3x3 homography = cell.fit();
        const Box from = Box::shared_area(cellBounds(cell.source), source.weights.bounds());
        const Box to =
            Box::shared_area(mapBounds(from, homography), {0, 0, _plan.width, _plan.height});
        if (!to.valid) continue;
        source.patches.push_back({from, to, homography});
        // The upper ends are exclusive: x from 4000 to 4100 gives columns 0 and 1. This goes by
        // bounding boxes, so a tile may be listed that the warped cell just misses.
        for (int row = to.y0 / kMacroTileSize; row < countTiles(to.y1); ++row) {
            for (int column = to.x0 / kMacroTileSize; column < countTiles(to.x1); ++column) {
                source.tiles.insert(row * _plan.getTileColumns() + column);
            }
        }
    }
    return source;
}

template <class Image>
Image TileRenderer<Image>::renderTile(int index) {
    const Box box = _plan.getTileBox(index);
    Image tile(box.width(), box.height());
    if constexpr (kIsColour<Image>) tile.fill(kKeyColour[0], kKeyColour[1], kKeyColour[2]);
    std::vector<Strip> strips;
    for (int y = 0; y < box.height(); y += kStripHeight) {
        const int rows = std::min(kStripHeight, box.height() - y);
        strips.push_back({Box::from_size(box.x0, box.y0 + y, box.width(), rows),
                          tile.view(0, y, box.width(), rows), std::nullopt});
    }

    std::vector<Source*> needed;
    for (Source& source : _sources) {
        if (source.tiles.contains(index)) needed.push_back(&source);
    }
    // While it is loaded, an image is in memory beside its two bands.
    const std::size_t batchSize =
        std::clamp<std::size_t>(kLoadingBudget / (3 * getLargestImageBytes()), 1,
                                std::max(_context.getNumberOfThreads(), 1));
    // An image of 20 million colour pixels takes 60,000,000 bytes. Three times that goes 4 times
    // into the loading budget, so a batch has 4 images if there are as many threads. One is loaded
    // even if it exceeds the budget.
    for (std::span rest(needed); !rest.empty() && !_context.isAborted();) {
        const std::span batch = rest.first(std::min(batchSize, rest.size()));
        rest = rest.subspan(batch.size());
        load(batch);
        // Each strip takes the images in the order of the plan, whatever the batch size, which
        // keeps the pixels independent of the number of threads.
        _context.forEach(strips.size(), [&](std::size_t i) {
            for (const Source* source : batch) blend(*source, strips[i]);
        });
        // Has to precede the release, which ranks images by their next tile.
        for (Source* source : batch) source->tiles.erase(index);
        releaseUnneededBands();
    }
    _context.forEach(strips.size(), [&](std::size_t i) { compose(strips[i]); });
    return tile;
}

template <class Image>
void TileRenderer<Image>::load(std::span<Source*> batch) {
    // Spares are handed out here, before the threads start, because _spareBands has no lock.
    // Images that still have their bands take none.
    std::vector<mosaic::Bands<Image>> spares(batch.size());
    for (std::size_t i = 0; i < batch.size() && !_spareBands.empty(); ++i) {
        if (batch[i]->bands) continue;
        spares[i] = _spareBands.back();
        _spareBands.pop_back();
    }
    _context.forEach(batch.size(), [&](std::size_t i) { load(*batch[i], spares[i]); });
}

template <class Image>
void TileRenderer<Image>::load(Source& source, const mosaic::Bands<Image>& spare) const {
    if (source.bands || _context.isAborted()) return;
    Image pixels = loadPixels<Image>(source.image->path);
    if (pixels.ipp_size() != source.weights.ipp_size()) {
        _log.error("Leaving out the image " + source.image->path +
                   " : it is unreadable, or of another size or depth");
        // Keeps later tiles from trying and logging again.
        source.tiles.clear();
        return;
    }
    evenOut(pixels, source.image->falloff, source.image->gain);
    // The warp takes the nearest pixel, so detail too fine for the mosaic has to go first, or it
    // would alias.
    mosaic::smoothForReduction(pixels, source.reduction, spare.high);
    source.bands =
        mosaic::splitBands(pixels, countPyramidLevels(pixels.width()), {spare.low, pixels});
}

template <class Image>
void TileRenderer<Image>::blend(const Source& source, Strip& strip) const {
    if (!source.bands || _context.isAborted()) return;
    const int left = strip.box.x0, top = strip.box.y0;
    for (const Patch& patch : source.patches) {
        const Box box = Box::shared_area(patch.destination, strip.box);
        if (!box.valid) continue;
        // Strips that no patch reaches get no blender and keep their initial fill.
        if (!strip.blender) strip.blender.emplace(strip.pixels);

        imagecore::Projection toStrip;
        // The homography leads to mosaic pixels, and the shift is applied after it: in a strip at
        // (4096, 128), the point (4100, 130) becomes (4, 2).
        tnl_matrix_3x3::Map(toStrip.data()) = makeShift({-left, -top}) * patch.homography;
        const imagecore::WarpResult result = strip.blender->add(
            *source.bands, source.weights, patch.source,
            Box::from_size(box.x0 - left, box.y0 - top, box.width(), box.height()), toStrip,
            imagecore::Interpolation::Nearest);
        // The weights are warped first, and the bands by the same map.
        if (result != imagecore::WarpResult::Done) {
            _log.error("Failed to warp distance mask: the transform is singular");
        }
    }
}

template <class Image>
void TileRenderer<Image>::compose(Strip& strip) const {
    if (!strip.blender || _context.isAborted()) return;
    // On purpose, this makes the mosaic one level brighter than its images.
    strip.blender->compose(strip.pixels.bounds(), mosaic::Bands<Image>::kNoDetail - 1);
    // Weights are at least 1 inside an image, so the best of them serve as coverage. They come
    // from the blender and are needed before it is reset.
    applyCurves(strip.pixels, _plan.levelCurves, strip.blender->getBestWeights());
    strip.blender.reset();
}

/// Keeps those that are needed soonest.
template <class Image>
void TileRenderer<Image>::releaseUnneededBands() {
    const auto release = [&](Source& source) {
        if (source.bands) _spareBands.push_back(*source.bands);
        source.bands.reset();
    };
    std::vector<Source*> kept;
    for (Source& source : _sources) {
        if (source.tiles.empty()) release(source);
        if (source.bands) kept.push_back(&source);
    }
    // Images without tiles were released above, so there is a first one to read. Tiles with lower
    // numbers count as sooner.
    std::ranges::stable_sort(kept, {}, [](const Source* source) { return *source->tiles.begin(); });
    for (std::size_t i = kKeepingBudget / (2 * getLargestImageBytes()); i < kept.size(); ++i) {
        release(*kept[i]);
    }
}

template <class Image>
std::size_t TileRenderer<Image>::getLargestImageBytes() const {
    std::size_t pixels = 1;
    for (const Source& source : _sources) pixels = std::max(pixels, source.weights.size());
    return pixels * (kIsColour<Image> ? 3 : sizeof(typename Image::value_type));
}

// The members are defined here and not in the header, so a further pixel type must be added to
// this list to link.
template class TileRenderer<tic_grey_image>;
template class TileRenderer<tic_colour_image>;
template class TileRenderer<tic_ushort_image>;

}  // namespace quarnel::vision::sim
