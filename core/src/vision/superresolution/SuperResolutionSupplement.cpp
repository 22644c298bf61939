#include "core/src/vision/superresolution/SuperResolutionSupplement.h"

#include <algorithm>
#include <cstdint>
#include <opencv2/imgproc.hpp>
#include <utility>

#include "core/src/vision/superresolution/lorim/Deblur.h"
#include "core/src/vision/superresolution/lorim/FrameWarper.h"
#include "core/src/vision/superresolution/lorim/PhotoCorrection.h"
#include "core/src/vision/superresolution/lorim/Planes.h"
#include "core/src/vision/superresolution/lorim/RegistrationRefiner.h"
#include "core/src/vision/superresolution/lorim/Resampler.h"
#include "core/src/vision/superresolution/lorim/Tracker.h"
#include "libs/imagecore/ops/tic_filter.h"
#include "libs/imagecore/primitives/Views.h"
#include "libs/parallel/ForEach.h"
#include "quarnel/vision/ColorEnhancer.h"
#include "quarnel/vision/SuperResolutionListener.h"

namespace quarnel::vision {
namespace {

using namespace Lorim;
using enum SuperResolution::ResultEnum;

constexpr int kFactor = 2;
/// How far around the region its picture is made as well. At the very edge it rests on few pixels,
/// and that part is cut off again.
constexpr int kRim = 2;

/// Unwinds a run from the checkpoint that finds it cancelled.
struct Cancellation {};

/// Tells a run's listener how far it is, and ends the run when that is asked for.
struct Reporter {
    const SuperResolutionSupplement::Controls& controls;
    SuperResolutionListener* listener;

    void progress(double fraction) const {
        if (listener) listener->progress(fraction);
    }
    void checkpoint() const {
        if (controls.cancelled) throw Cancellation();
    }
    void begin(double fraction) const {
        checkpoint();
        progress(fraction);
    }
};

/// The frames through which the region, with its rim, was followed.
struct Track {
    std::vector<tic_colour_image> chunks;
    std::vector<tic_grey_image> maskChunks;
    std::vector<tnl_matrix_3x3> homographies;
    std::vector<int> fieldModes;
    std::size_t reference;  ///< Its position in the lists.
    int width, height;      ///< Of the region and its rim.
};

std::size_t FindRefIdx(int number, const std::vector<int>& kept) {
    const auto found = std::ranges::find(kept, number);
    return found == kept.end() ? 0 : found - kept.begin();
}

Track doTracking(const SuperResolutionRequest& request) {
    std::vector<tic_colour_image> frames;
    for (const Image* frame : request.frames) {
        frames.push_back(tic_image_base::borrow(frame->getBaseAddress(), frame->getWidth(),
                                                frame->getHeight(), frame->getStride(), 3));
    }
    const int width = request.region.getWidth(), height = request.region.getHeight();
    const int reference = request.referenceIndex;

    Tracker tracker;
    tracker.SetImages(frames);
    tracker.SetImageSize(frames[0].width(), frames[0].height(), request.interlaced);
    tracker.SetReference(reference);
    tracker.SetROI(request.region.getX(), request.region.getY(), width, height);
    if (!request.excluded.empty()) tracker.SetMask(request.excluded);
    tracker.Track();  // Failure shows as too few chunks.
    std::vector<tnl_matrix_3x3> homographies = tracker.GetHomographies();
    for (tnl_matrix_3x3& toChunk : homographies) toChunk *= Translation(-kRim, -kRim);
    return {tracker.GetChunks(),
            tracker.GetMaskChunks(),
            std::move(homographies),
            tracker.GetFieldModes(),
            FindRefIdx(request.interlaced ? 2 * reference : reference, tracker.GetFrameIndices()),
            width + 2 * kRim,
            height + 2 * kRim};
}

void fillMaskedGaps(Track& track) {
    for (std::size_t i = 0; i < track.maskChunks.size(); ++i) {
        tic_fill_masked_runs(track.chunks[i], track.maskChunks[i], 0, track.chunks[i].bounds());
    }
}

std::vector<tic_colour_image> warpOntoRegion(const Track& track) {
    FrameWarper warper;
    warper.SetSize(track.width, track.height);
    warper.SetHomographies(track.homographies);
    warper.SetChunks(track.chunks);
    std::vector<tic_colour_image> registered;
    warper.Warp(registered);
    return registered;
}

/// Gives the chunks and the registered frames the brightness of the reference.
void ComputePhotoCorrection(Track& track, std::vector<tic_colour_image>& registered,
                            unsigned int threads) {
    const tic_colour_image reference = registered[track.reference].clone();
    parallel::forEach(registered.size(), threads, [&](std::size_t i) {
        PhotoCorrection correction;
        ChannelValues identityErrors, fitErrors;
        EstimatePhotoCorrection(reference, registered[i], correction, identityErrors, fitErrors);
        ApplyPhotoCorrection(correction.gains, correction.offsets, registered[i]);
        ApplyPhotoCorrection(correction.gains, correction.offsets, track.chunks[i]);
    });
}

/// The pixels of the region that the mask excludes in the reference frame.
cv::Mat excludedInReference(const Track& track) {
    if (track.maskChunks.empty()) return cv::Mat1b::zeros(track.height, track.width);
    const tnl_matrix_3x3& toChunk = track.homographies[track.reference];  // only a shift
    const cv::Point corner(static_cast<int>(toChunk(0, 2)), static_cast<int>(toChunk(1, 2)));
    return tic_ipp::mat(track.maskChunks[track.reference])(
        cv::Rect(corner, cv::Size(track.width, track.height)));
}

/// Of each pixel, the channel with the highest value.
cv::Mat1b highestChannel(const cv::Mat& colors) {
    cv::Mat highest;
    cv::reduce(colors.reshape(1, static_cast<int>(colors.total())), highest, 1, cv::REDUCE_MAX);
    return highest.reshape(1, colors.rows);
}

/// Marks the pixels around which the reference frame shows something that the median does not.
cv::Mat1b findMovingThings(const tic_colour_image& median, const tic_colour_image& reference) {
    const cv::Mat still = tic_ipp::mat(median);
    cv::Mat smoothStill, smoothShown, apart, brightest, darkest;
    cv::blur(still, smoothStill, {3, 3});  // noise alone is no motion
    cv::blur(tic_ipp::mat(reference), smoothShown, {3, 3});
    cv::absdiff(smoothStill, smoothShown, apart);
    const cv::Mat1b difference = highestChannel(apart);

    // Most of a region is still, and tells what noise and coding make of it. At dusk that is
    // little, and what moves is dim. Edges differ by more, as each frame samples them elsewhere.
    constexpr double kTimesUsual = 6, kLeast = 4, kMost = 20, kShareOfEdge = 0.3;
    std::vector<std::uint8_t> levels(difference.begin(), difference.end());
    const double usual = std::max(kTimesUsual * Median(levels), kLeast);
    cv::dilate(still, brightest, {});
    cv::erode(still, darkest, {});
    const cv::Mat1b edges = highestChannel(brightest - darkest);
    const cv::Mat1b threshold = cv::min(cv::max(edges * kShareOfEdge, usual), kMost);
    cv::Mat moved;
    cv::dilate(difference > threshold, moved, {});
    return moved;
}

/// Shows what moves as the reference frame does: it is not in the median, and elsewhere in the
/// other frames. `moved` is 255 where there is such a thing.
void restoreMovingThings(Track& track, tic_colour_image& median, const tic_colour_image& reference,
                         const cv::Mat1b& moved) {
    tic_ipp::mat(reference).copyTo(tic_ipp::mat(median), moved);
    if (cv::countNonZero(moved) == 0) return;
    track.maskChunks.resize(track.chunks.size());
    for (std::size_t i = 0; i < track.chunks.size(); ++i) {
        const tic_colour_image& chunk = track.chunks[i];
        tic_grey_image& mask = track.maskChunks[i];
        if (mask.empty()) mask = tic_grey_image(chunk.width(), chunk.height());
        if (i == track.reference) continue;
        cv::Mat inChunk;
        cv::warpPerspective(moved, inChunk, cv::Matx33d(track.homographies[i].data()),
                            {chunk.width(), chunk.height()}, cv::INTER_NEAREST);
        cv::Mat pixels = tic_ipp::mat(mask);
        pixels.setTo(255, inChunk);
    }
}

/// How far a frame may be from the model before it shows something else there, out of 1. In dim
/// light all differences are small.
double outlierThreshold(const tic_grey_image& model) {
    constexpr double kLeast = 4, kMost = 20;
    cv::Scalar mean, deviation;
    cv::meanStdDev(tic_ipp::mat(model), mean, deviation);
    return std::clamp(deviation[0], kLeast, kMost) / 255;
}

/// The maps from the fine grid of `model` to the chunks.
std::vector<tnl_matrix_3x3> ComputeRefinedRegistration(const Track& track,
                                                       const tic_grey_image& model,
                                                       double threshold, unsigned int threads) {
    std::vector<tnl_matrix_3x3> refined(track.chunks.size());
    parallel::forEach(refined.size(), threads, [&](std::size_t i) {
        tic_grey_image observed;
        FirstPlane(track.chunks[i], observed);
        RegistrationRefiner refiner;
        refiner.SetModelImage(model);
        refiner.SetObservedImage(observed, track.fieldModes[i]);
        refiner.SetHomography(track.homographies[i] * Scaling(1.0 / kFactor));
        refiner.SetOutlierThreshold(threshold);
        refiner.Refine();
        refined[i] = refiner.GetHomography();
    });
    return refined;
}

tic_colour_image doSuperResolution(Track& track, const Reporter& reporter) {
    const SuperResolutionSupplement::Controls& controls = reporter.controls;
    fillMaskedGaps(track);
    std::vector<tic_colour_image> registered = warpOntoRegion(track);

    reporter.begin(0.3);
    ComputePhotoCorrection(track, registered, controls.maximumThreads);

    reporter.begin(0.4);
    tic_colour_image median;
    TemporalMedian(registered, median);
    const tic_colour_image& reference = registered[track.reference];
    const cv::Mat excluded = excludedInReference(track);
    restoreMovingThings(track, median, reference,
                        findMovingThings(median, reference) & (excluded == 0));

    reporter.begin(0.5);
    tic_colour_image picture = UpscaleBicubic(median, kFactor);
    // Detail is in the luma. Chroma keeps the median.
    ToLumaAndChroma(picture);
    std::ranges::for_each(track.chunks, ToLumaAndChroma);
    tic_grey_image luma, cr, cb;
    SplitPlanes(picture, luma, cr, cb);

    reporter.begin(0.55);
    const double threshold = outlierThreshold(luma);
    const auto gridToChunks =
        ComputeRefinedRegistration(track, luma, threshold, controls.maximumThreads);
    reporter.begin(0.7);

    reporter.begin(0.75);
    Resampler resampler;
    resampler.SetChunks(track.chunks, track.fieldModes);
    resampler.SetMasks(track.maskChunks);
    resampler.SetHomographies(gridToChunks);
    resampler.SetSize(picture.width(), picture.height());
    resampler.SetSmoothness(controls.smoothness);
    resampler.SetInitialEstimate(picture);
    resampler.SetOutlierThreshold(threshold);

    reporter.begin(0.77);
    resampler.Resample(luma);
    MergePlanes(luma, cr, cb, picture);
    reporter.progress(0.95);
    constexpr int kCut = kFactor * kRim;
    return picture
        .view(tic_rectangle<int>::from_size(kCut, kCut, picture.width() - 2 * kCut,
                                            picture.height() - 2 * kCut))
        .clone();
}

}  // namespace

SuperResolution::ResultEnum SuperResolutionSupplement::runPipeline(
    const SuperResolutionRequest& request) {
    try {
        return runSteps(request);
    } catch (const Cancellation&) {
        return CANCELLED;
    } catch (...) {
        return PROCESSING_ERROR;
    }
}

SuperResolution::ResultEnum SuperResolutionSupplement::runSteps(
    const SuperResolutionRequest& request) {
    const Reporter reporter{controls, request.listener};
    _superResolved.release();
    _origin = request.frames[request.referenceIndex]->getOrigin();
    reporter.progress(0.05);
    reporter.checkpoint();

    Track track = doTracking(request);
    reporter.progress(0.2);
    reporter.checkpoint();
    if (track.chunks.size() < SuperResolution::MINIMUM_NUMBER_OF_IMAGES) {
        return SUPER_RESOLUTION_FAILED;
    }

    _superResolved = doSuperResolution(track, reporter);
    reporter.checkpoint();

    const tic_colour_image deblurred = doDeblur();
    reporter.progress(0.99);
    reporter.checkpoint();

    if (!deliver(*request.output, deblurred, request.enhanceColors)) {
        return request.enhanceColors ? PROCESSING_ERROR : FAILED;
    }
    reporter.progress(1);
    return SUCCESS;
}

bool SuperResolutionSupplement::getResult(Image& output, bool deblur, bool enhanceColors) const {
    return !_superResolved.empty() &&
           deliver(output, deblur ? doDeblur() : _superResolved.clone(), enhanceColors);
}

tic_colour_image SuperResolutionSupplement::doDeblur() const {
    tic_grey_image luma, cr, cb;
    SplitPlanes(_superResolved, luma, cr, cb);
    DeblurWithoutRinging(controls.deblurRadius, controls.smoothness, luma);
    tic_colour_image deblurred;
    MergePlanes(luma, cr, cb, deblurred);
    return deblurred;
}

bool SuperResolutionSupplement::deliver(Image& output, tic_colour_image picture,
                                        bool enhanceColors) const {
    ToColors(picture);
    const Rectangle whole(0, 0, Size(picture.width(), picture.height()));
    Image view;
    if (!view.assignReference(picture.data(), whole.getSize(), Image::RGB24, picture.stride(),
                              _origin)) {
        return false;
    }
    if (!enhanceColors) return view.copy(output);
    ColorEnhancer enhancer;
    return enhancer.initialize() &&
           enhancer.enhance(output, whole, view, whole, 0.01, 0.99, 0.5, /*updateHistograms*/ true);
}

}  // namespace quarnel::vision
