/*
 * Builds image pyramids and uses them to follow features from one frame to the next. Level 0 is
 * made from the source, and `reduceLevels` derives each further level from the one before. A
 * `TrackingContext` must pass through `initializeTrackingPyramids`, which leaves it without a
 * previous frame, and then `updateTrackingPyramids`, before `trackFeatures` can search between its
 * two frames. `computeMinEigenValues` stands apart: it measures one grey region and uses no
 * pyramid. Failures come back as false or null.
 */
#include "core/src/image/kernels/TrackingKernels.h"

#include <algorithm>

#include "core/src/image/PlaneViews.h"
#include "core/src/image/kernels/Geometry.h"
#include "core/src/image/kernels/PointFlow.h"
#include "libs/checks/Guarded.h"
#include "libs/imagecore/primitives/tic_ipp_filters.h"
#include "libs/imagecore/pyramid/tic_decimate.h"

namespace quarnel {
namespace {

using Levels = std::vector<std::unique_ptr<Image>>;

// Cuts a four-byte pixel to three in its own channel order: red at offset 0 gives `RGB24`, another
// offset `BGR24`. A source that is neither YUV nor four bytes wide is copied as it is.
bool makeBaseLevel(Image& level, const Image& source) {
    if (source.isYUV()) return source.toGreyscale(level);
    if (source.getBytesPerPixel() != 4) return source.copy(level);
    return source.convert(level, source.getRedOffset() == 0 ? Image::RGB24 : Image::BGR24);
}

// Fills only the empty slots, so the images of an earlier build stay and serve again.
void resize(Levels& levels, unsigned int count) {
    levels.resize(count);
    for (auto& level : levels) {
        if (!level) level = std::make_unique<Image>();
    }
}

/// Computes every level but the first from the one before.
bool reduceLevels(Levels& levels) {
    for (std::size_t i = 1; i < levels.size(); ++i) {
        const Image& larger = *levels[i - 1];
        Image& smaller = *levels[i];
        // Adding 1 rounds up: a side of 5 becomes 3, and a side of 1 stays 1 instead of vanishing,
        // however many levels are asked for.
        const Size half((larger.getWidth() + 1) / 2, (larger.getHeight() + 1) / 2);
        if (!smaller.setParameters(half, larger.getColorSpace(), larger.getOrigin()) ||
            !checks::guarded(
                [&] { tic_reduce(geometry::pixelsOf(larger), geometry::pixelsOf(smaller)); })) {
            return false;
        }
    }
    return true;
}

bool makeGreyLevel(Image& level, const Image& source) {
    if (source.getColorSpace() == Image::GREYSCALE) return source.copy(level);
    // The weighted sum refuses `YUV444`, so such a source becomes `RGB24` first and then passes
    // through this function once more.
    if (source.getColorSpace() == Image::YUV444) {
        Image colours;
        return source.convert(colours, Image::RGB24) && makeGreyLevel(level, colours);
    }
    return level.setParameters(source.getSize(), Image::GREYSCALE, source.getOrigin()) &&
           RegionKernels::convertToWeightedGrey(level.getBaseAddress(), level.getStride(), source,
                                                planes::kLumaWeights);
}

bool buildGreyLevels(Levels& levels, const Image& source, unsigned int count) {
    // With a count of 0 there would be no first level for `front()` to return.
    if (count == 0 || planes::isEmpty(source)) return false;
    resize(levels, count);
    return makeGreyLevel(*levels.front(), source) && reduceLevels(levels);
}

/// The largest extent of a feature, within what the frame and the tracker allow.
int chooseWindow(const std::list<vision::Feature>& features, const Image& frame) {
    unsigned int window = 0;
    for (const vision::Feature& feature : features) {
        window = std::max({window, feature.getWidth(), feature.getHeight()});
    }
    // The longer side of the frame caps the window, and 3 is its floor even in a smaller frame.
    // Features of 15 x 9 and 7 x 21 in a frame of 640 x 480 give 21; features without extent give
    // 3.
    window = std::min(window, std::max(frame.getWidth(), frame.getHeight()));
    return static_cast<int>(std::max(window, 3U));
}

tic_grey_pyramid borrowLevels(const TrackingPyramid& pyramid) {
    std::vector<tic_grey_image> levels;
    for (const auto& level : pyramid.levels) levels.emplace_back(geometry::pixelsOf(*level));
    return tic_grey_pyramid(std::move(levels));
}

}  // namespace

bool TrackingKernels::buildGaussianLevels(Levels& levels, const Image& source, unsigned int count) {
    // Checked before the resize, so a source refused here leaves `levels` as they were.
    if (count == 0 || source.getBytesPerPixel() == 0 || planes::isEmpty(source)) return false;
    resize(levels, count);
    return makeBaseLevel(*levels.front(), source) && reduceLevels(levels);
}

std::unique_ptr<TrackingPyramid> TrackingKernels::buildTrackingPyramid(const Image& source,
                                                                       unsigned int count) {
    auto pyramid = std::make_unique<TrackingPyramid>();
    return buildGreyLevels(pyramid->levels, source, count) ? std::move(pyramid) : nullptr;
}

bool TrackingKernels::initializeTrackingPyramids(const Image& source, unsigned int count,
                                                 TrackingContext& context) {
    auto pyramid = buildTrackingPyramid(source, count);
    if (!pyramid) return false;
    // Replaced only after a successful build, so a failure keeps both old frames. Without a
    // previous frame, `trackFeatures` refuses any list that is not empty until an update has
    // succeeded.
    context = {nullptr, std::move(pyramid)};
    return true;
}

bool TrackingKernels::updateTrackingPyramids(const Image& source, TrackingContext& context) {
    if (!context.current || planes::isEmpty(source)) return false;
    // The memory of the frame before the last serves again; new memory would take as long to get
    // as the pyramid takes to compute.
    auto pyramid = std::move(context.previous);
    if (!pyramid) pyramid = std::make_unique<TrackingPyramid>();
    // Taking the count from the current pyramid gives both frames equally many levels. If this
    // build fails, the current frame stays, but the previous one has already left the context.
    if (!buildGreyLevels(pyramid->levels, source, context.current->levels.size())) return false;
    context = {std::move(context.current), std::move(pyramid)};
    return true;
}

bool TrackingKernels::trackFeatures(std::list<vision::Feature>& features,
                                    unsigned int maximumIterations, double minimumDisplacement,
                                    double maximumResidue, const TrackingContext& context,
                                    const Point<double>* offset, std::list<double>* distances) {
    // Comes before the early returns, so none of them leaves the distances of an earlier call
    // behind.
    if (distances) distances->clear();
    if (features.empty()) return true;
    if (!context.previous || !context.current) return false;
    const Image& frame = *context.current->levels.front();
    // The first levels are enough to compare, since the size of each further level follows from
    // them.
    if (context.previous->levels.front()->getSize() != frame.getSize()) return false;

    tic_multiscale_lucas_kanade_ipp search;
    search.set_window_size(chooseWindow(features, frame));
    // Clamps a count above the largest int, which a plain cast would turn negative.
    search.set_max_iterations(cv::saturate_cast<int>(maximumIterations));
    search.set_threshold(static_cast<float>(minimumDisplacement));
    const tnl_vector_2 shift(offset ? offset->getX() : 0, offset ? offset->getY() : 0);
    return checks::guarded([&] {
        PointFlow::Points starts, guesses;
        for (const vision::Feature& feature : features) {
            starts.emplace_back(feature.getU(), feature.getV());
            // The offset moves only the guess. The start stays on the feature, where the previous
            // frame shows it.
            guesses.push_back(starts.back() + shift);
        }
        const PointFlow flow(search, borrowLevels(*context.previous),
                             borrowLevels(*context.current));
        const std::vector<PointFlow::Track> tracks = flow.follow(starts, guesses);
        // Relies on the tracks being in the order of `starts`, which is that of the list. `follow`
        // has finished for all features before the first one is changed.
        auto track = tracks.begin();
        for (vision::Feature& feature : features) {
            feature.setPosition({track->end.x(), track->end.y()});
            feature.setResidue(track->residue);
            // A lost feature has received its new position and residue too, so only this flag
            // tells it apart. A residue equal to the maximum already fails, and so does one that
            // is no number.
            feature.setTracked(track->isSure() && track->residue < maximumResidue);
            if (distances) distances->push_back(track->wayBack);
            ++track;
        }
    });
}

bool TrackingKernels::computeMinEigenValues(float* output, const Image& image,
                                            const Rectangle& region, int apertureSize,
                                            int averagingWindow) {
    if (image.getColorSpace() != Image::GREYSCALE || !geometry::isWindowOf(image, region)) {
        return false;
    }
    const tic_rectangle<int> box = geometry::toBox(region);
    // The responses go straight into `output`, which needs room for width x height floats: a
    // region of 10 x 4 has rows of 40 bytes and fills 160.
    const tic_image_base responses =
        tic_image_base::borrow(output, box.width(), box.height(), box.width() * sizeof(float));
    return tic_ipp::min_eigen_val_of_part(geometry::pixelsOf(image), box, responses,
                                          tic_ipp_kernel_sobel, apertureSize,
                                          averagingWindow) == tic_ipp_ok;
}

}  // namespace quarnel
