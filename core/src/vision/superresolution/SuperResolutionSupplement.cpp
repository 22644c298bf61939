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
/// How far a frame may be from the model before it shows something else there, out of 1.
constexpr double kOutlierThreshold = 20.0 / 255;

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

/// The pixels of the region for which the reference frame does not speak: those that the mask
/// excludes, and the rows between those of its field.
cv::Mat1b unknownInReference(const Track& track) {
    const tnl_matrix_3x3& toChunk = track.homographies[track.reference];  // only a shift
    const cv::Rect place(static_cast<int>(toChunk(0, 2)), static_cast<int>(toChunk(1, 2)),
                         track.width, track.height);
    cv::Mat1b unknown = cv::Mat1b::zeros(place.size());
    if (!track.maskChunks.empty()) {
        tic_ipp::mat(track.maskChunks[track.reference])(place).copyTo(unknown);
    }
    if (const int fieldMode = track.fieldModes[track.reference]; fieldMode != AllRows) {
        const int first = (place.y + (fieldMode == OddRows ? 0 : 1)) % 2;
        for (int y = first; y < unknown.rows; y += 2) unknown.row(y) = 255;
    }
    return unknown;
}

cv::Mat3f meanAround(const cv::Mat3f& values) {
    cv::Mat3f mean;
    cv::blur(values, mean, {3, 3});
    return mean;
}

/// The variance of the noise in `picture`, told by second differences (Immerkaer, 1996). Their
/// median leaves out the few that show edges.
double noiseVariance(const cv::Mat3f& picture) {
    constexpr double kMedianOfNormal = 0.6745, kSquaredWeights = 36;
    cv::Mat3f differences;
    cv::filter2D(picture, differences, -1, cv::Matx33f(1, -2, 1, -2, 4, -2, 1, -2, 1));
    const cv::Mat1f values = differences.reshape(1);
    return MedianOfSquares(std::vector<double>(values.begin(), values.end())) /
           (kMedianOfNormal * kMedianOfNormal * kSquaredWeights);
}

/// What is left of `change` by a local Wiener filter against noise of that variance.
cv::Mat3f withoutNoise(const cv::Mat3f& change, double noise) {
    const cv::Mat3f power = meanAround(change.mul(change));
    const cv::Mat3f signal = cv::max(power - cv::Scalar::all(noise), 0);
    return change.mul(signal / cv::max(power, 1e-6));
}

cv::Mat3f enlarged(const cv::Mat3f& picture) {
    cv::Mat3f large;
    cv::warpAffine(picture, large, cv::Matx23d(kFactor, 0, 0, 0, kFactor, 0),
                   picture.size() * kFactor, cv::INTER_CUBIC, cv::BORDER_REFLECT_101);
    return large;
}

/// Makes `picture` show what the reference frame does, but for its noise. What moves, or does not
/// fit from frame to frame, is smeared in the reconstruction, whose finer detail then counts as far
/// as the rest explains the reference frame.
void restoreReference(tic_colour_image& picture, const tic_colour_image& reference,
                      const cv::Mat1b& unknown) {
    cv::Mat3f large, small, shown;
    tic_ipp::mat(picture).convertTo(large, CV_32F);
    tic_ipp::mat(reference).convertTo(shown, CV_32F);
    cv::resize(large, small, shown.size(), 0, 0, cv::INTER_NEAREST);
    cv::Mat3f missing = shown - small;
    missing.setTo(cv::Scalar(), unknown);
    // What does not fit from frame to frame looks like noise too.
    missing = withoutNoise(missing, noiseVariance(missing) / 2);

    const cv::Mat3f contrast = shown - meanAround(shown);
    const cv::Mat3f unexplained =
        meanAround(missing.mul(missing)) / cv::max(meanAround(contrast.mul(contrast)), 1e-6);
    const cv::Mat3f trust = cv::Scalar::all(1) - cv::min(unexplained, 1);
    const cv::Mat3f detail = large - enlarged(small);
    const cv::Mat3f restored = enlarged(small + missing) + detail.mul(enlarged(trust));
    restored.convertTo(tic_ipp::mat(picture), CV_8U);
}

/// The maps from the fine grid of `model` to the chunks.
std::vector<tnl_matrix_3x3> ComputeRefinedRegistration(const Track& track,
                                                       const tic_grey_image& model,
                                                       unsigned int threads) {
    std::vector<tnl_matrix_3x3> refined(track.chunks.size());
    parallel::forEach(refined.size(), threads, [&](std::size_t i) {
        tic_grey_image observed;
        FirstPlane(track.chunks[i], observed);
        RegistrationRefiner refiner;
        refiner.SetModelImage(model);
        refiner.SetObservedImage(observed, track.fieldModes[i]);
        refiner.SetHomography(track.homographies[i] * Scaling(1.0 / kFactor));
        refiner.SetOutlierThreshold(kOutlierThreshold);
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

    reporter.begin(0.5);
    tic_colour_image picture = UpscaleBicubic(median, kFactor);
    // Detail is in the luma. Chroma keeps the median.
    tic_colour_image estimate = picture.clone();
    ToLumaAndChroma(estimate);
    std::ranges::for_each(track.chunks, ToLumaAndChroma);
    tic_grey_image luma;
    FirstPlane(estimate, luma);

    reporter.begin(0.55);
    const auto gridToChunks = ComputeRefinedRegistration(track, luma, controls.maximumThreads);
    reporter.begin(0.7);

    reporter.begin(0.75);
    Resampler resampler;
    resampler.SetChunks(track.chunks, track.fieldModes);
    resampler.SetMasks(track.maskChunks);
    resampler.SetHomographies(gridToChunks);
    resampler.SetSize(picture.width(), picture.height());
    resampler.SetSmoothness(controls.smoothness);
    resampler.SetInitialEstimate(estimate);
    resampler.SetOutlierThreshold(kOutlierThreshold);

    reporter.begin(0.77);
    resampler.Resample(luma);
    ReplaceLuma(luma, picture);
    restoreReference(picture, registered[track.reference], unknownInReference(track));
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
    tic_grey_image luma = Luma(_superResolved);
    const auto deblur = controls.limitsRadius ? DeblurWithoutRinging : DeblurToTheEdges;
    deblur(controls.deblurRadius, controls.smoothness, luma);
    tic_colour_image deblurred = _superResolved.clone();
    ReplaceLuma(luma, deblurred);

    // In a smooth picture, what it changes is next to nothing, and mostly wrong.
    constexpr double kVarianceOfNothing = 2;
    const cv::Mat pixels = tic_ipp::mat(deblurred), before = tic_ipp::mat(_superResolved);
    cv::Mat3f change;
    cv::subtract(pixels, before, change, {}, CV_32F);
    cv::add(before, withoutNoise(change, kVarianceOfNothing), pixels, {}, CV_8U);
    return deblurred;
}

bool SuperResolutionSupplement::deliver(Image& output, tic_colour_image picture,
                                        bool enhanceColors) const {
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
