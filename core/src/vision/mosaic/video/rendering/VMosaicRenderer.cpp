/*
 * Renders a mosaic from a movie and a layout, and hands it to a callback tile by tile. `execute`
 * checks the settings and builds a Plan, which scales the homographies and cuts the mosaic into
 * tiles. `render` then takes the frame size from the first readable frame, derives the weights
 * from it, and composites and delivers the tiles in order. That order matters, because a frame is
 * kept in the FrameStore only if a later tile needs it. Aborts are noticed between tiles, not
 * within one.
 */
#include "core/src/base/text/Format.h"
#include "core/src/vision/mosaic/video/layout/VLayout.h"
#include "core/src/vision/mosaic/video/rendering/FrameStore.h"
#include "core/src/vision/mosaic/video/rendering/TileCompositor.h"
#include "core/src/vision/mosaic/video/rendering/Tiling.h"
#include "core/src/vision/mosaic/video/support/NewOrNull.h"
#include "core/src/vision/mosaic/video/support/ServerSideImage.h"
#include "core/src/vision/mosaic/video/support/VAlgorithm.h"
#include "libs/checks/Check.h"

namespace Tarrow {
namespace {

/// A layout at the scale of the output, cut into tiles.
struct Plan {
    FrameRect activeArea;
    Homographies frameToMosaic;
    Box box;
    std::vector<Box> tiles;

    Plan(const VLayout& layout, double scale, double tileLimit)
        : activeArea(toFrameRect(layout.GetActiveArea())), frameToMosaic(layout.GetHomographies()) {
        // Zero, a negative scale and NaN all ask for the automatic scale. It is worked out from
        // the box at the layout's own size, so this has to come before the homographies are
        // scaled.
        if (!(scale > 0)) {
            scale = AutomaticScale(MosaicBoundingBox(activeArea, frameToMosaic), tileLimit);
        }
        // The scale is multiplied from the left, so it acts on mosaic coordinates. Frame
        // coordinates, and with them the active area, stay as they are.
        for (Homography& H : frameToMosaic) H = scaleAndShift(scale) * H;
        box = MosaicBoundingBox(activeArea, frameToMosaic);
        tiles = SplitIntoTiles(box, tileLimit);
    }

    int tileCount() const { return static_cast<int>(tiles.size()); }

    // Uses the same footprint as TileCompositor::add, so a frame that is skipped here would have
    // had no pixels to add.
    bool reaches(int frame, int tile) const {
        return FootprintInTile(tiles[tile], frameToMosaic[frame], activeArea).valid;
    }

    // Looks at later tiles only, since the earlier ones are finished. For the last tile the answer
    // is false, and the frame is not kept.
    bool reachesBeyond(int frame, int tile) const {
        while (++tile < tileCount()) {
            if (reaches(frame, tile)) return true;
        }
        return false;
    }
};

class VMosaicRenderer final : public VAlgorithm<IMosaicRenderer> {
public:
    VMosaicRenderer() : VAlgorithm("MosaicRenderer: ") {}

    void setMovieSource(IMovieSource* source) override { _movieSource = source; }
    // Copies the layout into the renderer. Null, or a layout of another type, puts a default
    // VLayout in its place, so an earlier layout does not stay in force.
    void setLayout(const ILayout* given) override {
        const auto* layout = dynamic_cast<const VLayout*>(given);
        _layout = QUARNEL_CHECK(layout) ? *layout : VLayout();
    }
    // The mask is copied as grey. Null changes nothing, so a mask that was set before stays in
    // force.
    void setMask(const IImageWrapper* mask) override {
        if (mask) copyAsGrey(*mask, _mask);
    }
    void setScaleFactor(double scale) override { _scale = scale; }
    void setMaximumTileArea(double area) override { _maximumTileArea = area; }
    void setRenderCallback(IRenderCallback* callback) override { _renderCallback = callback; }

private:
    EResult execute() override {
        if (!_movieSource) return fail("ERROR: No movie source set");
        if (!_renderCallback) return fail("ERROR: No render callback set");
        if (_layout.getFrameCount() == 0) return fail("Error: Layout is empty or not set");
        // Negated so that NaN is refused as well.
        if (!(_maximumTileArea > 0)) return fail("ERROR: The maximum tile area is not positive");
        if (takeAbort()) return EAborted;

        // The area is set in millions of pixels: the default of 10 allows tiles of 10,000,000
        // pixels.
        const Plan plan(_layout, _scale, _maximumTileArea * 1e6);
        if (plan.tiles.empty()) return fail("ERROR: The mosaic is too large for its tiles");
        if (std::min(plan.box.width(), plan.box.height()) < 1) {
            return fail("ERROR: The mosaic is less than a pixel wide or high");
        }
        logSummary(plan);
        progress(0);
        return render(plan);
    }

    EResult render(const Plan& plan) {
        FrameStore frames(*_movieSource);
        // The first readable frame sets the size that the others must have. Timestamps that fail
        // on the way are remembered by `frames`, so compositing does not try them again.
        const tic_rectangle<int> frame = firstReadableFrame(frames).bounds();
        if (frame.is_empty()) return fail("ERROR: No frame of the layout can be read");
        // FrameWeights looks up the mask at each pixel of the frame, so a smaller mask would be
        // read out of bounds.
        if (!_mask.empty() && !_mask.bounds().contains(frame)) {
            return fail("ERROR: The mask is smaller than the frames");
        }
        const tic_grey_image weights = FrameWeights({frame.width(), frame.height()}, _mask);

        for (int tile = 0; tile < plan.tileCount(); ++tile) {
            if (takeAbort()) return EAborted;
            deliver(plan, tile, composite(plan, tile, frames, weights));
        }
        if (takeAbort()) return EAborted;
        progress(1);
        return ESuccess;
    }

    tic_colour_image firstReadableFrame(FrameStore& frames) const {
        // Asks for the frame to be kept, because compositing will probably fetch it again.
        for (const Ticks timestamp : _layout.GetTimestamps()) {
            const tic_colour_image frame = frames.get(timestamp, true);
            if (!frame.empty()) return frame;
        }
        return {};
    }

    tic_colour_image composite(const Plan& plan, int tile, FrameStore& frames,
                               const tic_grey_image& weights) {
        // Spreads the progress evenly over the tiles: halfway through the second of four, it is (1
        // + 0.5) / 4 = 0.375.
        const auto report = [&](double share) { progress((tile + share) / plan.tileCount()); };
        const int count = _layout.getFrameCount();
        TileCompositor compositor(plan.tiles[tile], plan.activeArea);
        for (int i = 0; i < count; ++i) {
            if (!plan.reaches(i, tile)) continue;
            const tic_colour_image frame =
                frames.get(_layout.GetTimestamps()[i], plan.reachesBeyond(i, tile));
            // A frame that cannot be used is logged and left out, and the tile is made from the
            // others.
            if (frame.empty()) {
                log() << "ERROR: Movie seek failed\n";
            } else if (frame.ipp_size() != weights.ipp_size()) {
                // The weights were made for the first readable frame and fit no other size.
                log() << "ERROR: The frame size has changed\n";
            } else {
                compositor.add(frame, weights, plan.frameToMosaic[i]);
                report(static_cast<double>(i) / count);
            }
        }
        // `finish` returns a reference to a member of `compositor`, which ends with this method,
        // so the result has to be an image object of its own.
        const tic_colour_image result = compositor.finish();
        report(1);
        return result;
    }

    void deliver(const Plan& plan, int tile, const tic_colour_image& pixels) const {
        // The wrapper lives on the stack, so the callback may use the pointer only during the
        // call. Tiles are numbered from 1 for the callback.
        const ServerSideImage image(pixels);
        if (_layout.isGeoregistered()) {
            _renderCallback->georegisteredTileRendered(
                tile + 1, plan.tileCount(), &image,
                TileExtent(plan.tiles[tile], plan.box, _layout.getGeoBounds()));
        } else {
            _renderCallback->tileRendered(tile + 1, plan.tileCount(), &image);
        }
    }

    void logSummary(const Plan& plan) {
        Ticks first = 0, last = 0;
        int width = 0, height = 0;
        _layout.getTimeRange(first, last);
        _layout.getSize(width, height);
        // The duration is the span in ticks over the ticks per second: 90,000 ticks at 30,000 per
        // second print as 3.00s.
        log() << quarnel::formatText(
            "Images %3d, duration %5.2fs, native (%4dx%4d), render (%4dx%4d), %2d tiles",
            _layout.getFrameCount(),
            static_cast<double>(last - first) / _movieSource->getTimestampTicksPerSecond(), width,
            height, tic_truncate(plan.box.width()), tic_truncate(plan.box.height()),
            plan.tileCount());
        if (_layout.isGeoregistered()) {
            const GeoBounds geo = _layout.getGeoBounds();
            double eastWest = 0, northSouth = 0;
            _layout.GetGroundSize(eastWest, northSouth);
            log() << quarnel::formatText(", geo [%.5f %.5f %.5f %.5f] %im x %im", geo.west,
                                         geo.east, geo.north, geo.south, tic_truncate(eastWest),
                                         tic_truncate(northSouth));
        }
        log() << '\n';
    }

    IMovieSource* _movieSource = nullptr;
    double _scale = 1.0;
    double _maximumTileArea = 10.0;
    tic_grey_image _mask;
    VLayout _layout;
    IRenderCallback* _renderCallback = nullptr;
};

}  // namespace

IMosaicRenderer* createMosaicRenderer() {
    return newOrNull<VMosaicRenderer>();
}

}  // namespace Tarrow
