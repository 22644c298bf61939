/*
 * Samples frames spread over a movie and derives two things from them: the active area of the
 * picture and a mask of its overlays. execute() has sample() fill a Survey with half-size
 * statistics, then hands it to findMask() and scales both results back to full size. A movie
 * source must be set before that, and getMask() and getActiveArea() give what the last completed
 * run left, since an aborted one returns before it touches either.
 */
#include "core/src/vision/mosaic/video/support/Homographies.h"
#include "core/src/vision/mosaic/video/support/NewOrNull.h"
#include "core/src/vision/mosaic/video/support/ServerSideImage.h"
#include "core/src/vision/mosaic/video/support/VAlgorithm.h"
#include "libs/imagecore/ops/tic_accumulators.h"
#include "libs/imagecore/ops/tic_crop.h"
#include "libs/imagecore/pyramid/tic_decimate.h"

namespace Tarrow {
namespace {

/// Statistics of frames at half their size.
struct Survey {
    tic_max_accumulator brightest;
    tic_overlay_accumulator overlays;
    // The last frame taken in, at full size. Its size decides which later frames count and how
    // large the final mask is.
    tic_grey_image frame;

    /// Passes over a frame of another size than the first.
    void add(const IImageWrapper& image) {
        const tic_ipp_size size = sizeOf(image);
        if (size.width < 2 || size.height < 2) return;
        if (!frame.empty() && size != frame.ipp_size()) return;
        copyAsGrey(image, frame);
        frame.deinterlace(true);
        tic_grey_image roundedUp;
        tic_decimate(frame, 1, roundedUp);
        // Leaves out the odd last column and row: of a frame 641 wide, 320 columns count, so
        // doubled coordinates up to 320 stay within the frame.
        const tic_grey_image half = roundedUp.view(0, 0, size.width / 2, size.height / 2);
        brightest.add(half);
        overlays.add(half);
    }
};

// Repeats each pixel in a block of two by two. In a frame 641 wide, column 640 would ask for
// column 320 of a half that ends at 319, so the index is held at the last one.
tic_grey_image enlarged(const tic_grey_image& half, tic_ipp_size size) {
    tic_grey_image full(size.width, size.height);
    for (int y = 0; y < size.height; ++y) {
        const std::uint8_t* row = half.row(std::min(y / 2, half.height() - 1));
        for (int x = 0; x < size.width; ++x) full(x, y) = row[std::min(x / 2, half.width() - 1)];
    }
    return full;
}

class VOverlayDetector final : public VAlgorithm<IOverlayDetector> {
public:
    VOverlayDetector() : VAlgorithm("OverlayDetector: ") {}

    void setMovieSource(IMovieSource* source) override { _movieSource = source; }
    void setSampleCount(int count) override { _sampleCount = count; }
    const IImageWrapper* getMask() const override { return &_mask; }
    AreaRect getActiveArea() const override {
        return {double(_area.x0), double(_area.y0), double(_area.width()), double(_area.height())};
    }

private:
    EResult execute() override {
        if (!_movieSource) return fail("ERROR: No movie source");
        Survey survey;
        if (!sample(survey)) return EAborted;

        const FrameRect half = survey.brightest.active_area();
        // Takes the area in half-size pixels, as the mask still has that size, too; only _area is
        // doubled.
        findMask(survey, half);
        _area = {2 * half.x0, 2 * half.y0, 2 * half.x1, 2 * half.y1};
        log() << "Active Area (" << _area.x0 << ',' << _area.y0 << ")->(" << _area.x1 << ','
              << _area.y1 << ")\n";
        return ESuccess;
    }

    /// A second apart when the movie's length is not known. False when aborted.
    bool sample(Survey& survey) {
        log() << "Sampling " << _sampleCount << " frames\n";
        const double duration = _movieSource->getDurationSeconds();
        // As a double, it keeps i / count below from being cut to 0.
        const double count = _sampleCount;
        Ticks last = 0;
        progress(0);
        for (int i = 0; i < _sampleCount; ++i) {
            if (takeAbort()) return false;
            IImageWrapper* image = nullptr;
            Ticks timestamp = 0;
            // Stays clear of both ends of the movie: 50 samples of 104 seconds lie 2 seconds
            // apart, from 2 to 100.
            const double seconds = duration > 0 ? (i + 1) * duration / (count + 2) : i;
            // A frame that cannot be had is passed over, and the run goes on with fewer samples.
            if (!_movieSource->getImageAtTime(seconds, image, timestamp)) continue;
            // In a frame that counts twice, the scene looks as fixed as an overlay.
            if (i == 0 || timestamp != last) survey.add(*image);
            last = timestamp;
            progress(i / count);
        }
        progress(1);
        return true;
    }

    void findMask(const Survey& survey, const FrameRect& area) {
        // Comes first, so that no mask of an earlier run is left when this one finds none.
        _mask = {};
        tic_grey_image mask;
        if (!survey.overlays.mask(mask)) {
            log() << "Not enough images to detect a mask. A mask will not be used.\n";
            return;
        }
        // Two pixels here are four of the full frame.
        const FrameRect shrunk = area.grown(-2);
        const auto inner = FrameRect::from_corners(shrunk.x0, shrunk.y0, shrunk.x1, shrunk.y1);
        tic_clear_border(mask, inner.x0, inner.y0, inner.x1, inner.y1);
        // Doubling the mask's own size would lose the odd last column or row, so the size comes
        // from the full frame.
        _mask = ServerSideImage(enlarged(mask, survey.frame.ipp_size()));
    }

    // Not deleted here, so it must stay valid while execute() runs.
    IMovieSource* _movieSource = nullptr;
    int _sampleCount = 50;
    FrameRect _area;
    ServerSideImage _mask;
};

}  // namespace

IOverlayDetector* createOverlayDetector() {
    return newOrNull<VOverlayDetector>();
}

}  // namespace Tarrow
