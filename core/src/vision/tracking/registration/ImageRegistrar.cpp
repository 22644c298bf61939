/*
 * Finds the transform between two images from blobs that look alike in both. The public methods
 * hand their arguments to `State`, which detects blobs, matches them, fits a transform and, for
 * images, accepts it only if enough matches agree. A successful image registration makes the newer
 * image the reference and keeps its displacement as the prediction for the next one, so a sequence
 * can be followed image by image. Initialization comes first, and it resets the settings, so they
 * are to be set after it. An abort is a semaphore that the running call polls.
 */
#include "quarnel/vision/ImageRegistrar.h"

#include <algorithm>
#include <utility>

#include "core/src/image/Planes.h"
#include "core/src/vision/tracking/registration/TransformFit.h"
#include "libs/checks/Guarded.h"
#include "quarnel/base/Semaphore.h"
#include "quarnel/vision/FeatureDetector.h"

namespace quarnel::vision {
namespace {

using TransformType = ImageRegistrar::TransformTypeEnum;
using Features = std::list<Feature>;
using Displacement = Point<double>;

constexpr unsigned int kFewestBlobs = 100;
constexpr unsigned int kMostBlobs = 300;
/// Matches agree with a transform up to this share of the region's height.
constexpr double kAgreement = 0.02;
/// How many matches beyond the fewest must agree. Unrelated images have a few matches as well, and
/// some transform always fits the fewest.
constexpr unsigned int kConfirmingMatches = 2;

/// A region of an image, with a mask or null.
struct View {
    // A view refers to the image and the mask without owning them, so it must not outlive the call
    // that they were passed to.
    const Image& image;
    Rectangle region;
    const Mask* mask = nullptr;
};

/// What two images must share to be registered.
using Layout = std::pair<Image::ColorSpaceEnum, Image::OriginEnum>;

// Compared before any blobs are detected, so images that differ in color space or origin are
// turned down early.
Layout layoutOf(const Image& image) {
    return {image.getColorSpace(), image.getOrigin()};
}

struct Settings {
    MatchingSettings matching;
    Constraints constraints{Size(720, 480)};
    double featureThreshold = 0.0002;
    bool adaptThreshold = true;
    bool useOrientation = false;
    // What the caller has set no longer follows the size of the region.
    bool minimumDistanceSet = false;
    bool searchRadiusSet = false;
    bool constraintsSet = false;

    // A height of 480 gives a minimum distance of 19 and a search radius of 120. Heights below 4
    // give a radius of 0, which the matching takes as no limit.
    void fitDistancesTo(unsigned int height) {
        if (!minimumDistanceSet) matching.minimumDistance = height / 25;
        if (!searchRadiusSet) matching.searchRadius = height / 4;
    }
    // Replaces the constraints as a whole, which is why both setters of constraints must raise the
    // flag.
    void fitConstraintsTo(const Size& size) {
        if (!constraintsSet) constraints = Constraints(size);
    }
};

struct Blobs {
    Features features;
    Rectangle region;
};

// What the next image is compared with. The displacement is the one found when this image was
// registered, or zero if the caller has set it as the reference.
struct Reference {
    Blobs blobs;
    Layout layout;
    Displacement displacement;
};

struct Registration {
    Fit fit;
    Displacement displacement;
};

// The matching adds a displacement to a reference position to predict the current one, which is
// opposite to the transform's translation, hence the signs. Where the last row holds no
// perspective the divisor is 1, and a translation of (12, -5) predicts (-12, 5).
Displacement predictDisplacement(const Homography& h) {
    return Displacement(-h(0, 2), -h(1, 2)) * (1 / (200 * (h(2, 0) + h(2, 1)) + 1));
}

/// Runs a registration and hands its results, if any, to the caller's variables.
template <typename Run>
bool deliver(Homography& transform, double& medianError, Displacement& displacement, Run run) {
    // The variables are written only once there is a registration, so a failed one leaves them as
    // they were. It also lets `run` read the expected displacement from the same variable that
    // receives the new one.
    return checks::guarded([&] {
        const std::optional<Registration> registration = run();
        if (!registration) return false;
        transform = registration->fit.transform;
        medianError = registration->fit.medianError;
        displacement = registration->displacement;
        return true;
    });
}

template <typename Run>
bool deliver(Homography& transform, Run run) {
    double medianError = 0;
    Displacement displacement;
    return deliver(transform, medianError, displacement, run);
}

}  // namespace

struct ImageRegistrar::State {
    bool initialized = false;
    // Reading the signal uses it up, so `fit` notes here that it was raised. Otherwise
    // `fitToReference` would take an abort for a failed attempt and start a second one.
    bool aborted = false;
    Semaphore abortSignal{0, 1};
    Settings settings;
    FeatureDetector detector;
    std::optional<Reference> reference;

    /// Discards an abort that came while nothing ran.
    bool begin() {
        abortSignal.tryLock();
        return initialized;
    }

    // The region is kept with the blobs because `fitImages` needs its height and bounds later.
    // Without adaptation both bounds on the number of blobs are passed as 0.
    bool detect(Blobs& blobs, const View& view) {
        blobs.region = view.region;
        const unsigned int minimum = settings.adaptThreshold ? kFewestBlobs : 0;
        const unsigned int maximum = settings.adaptThreshold ? kMostBlobs : 0;
        // The pack is either one mask or empty, which selects the detector's overload with or
        // without a mask while the other arguments are written once.
        const auto run = [&](const auto&... mask) {
            return detector.detectBlobs(blobs.features, view.image, view.region, mask...,
                                        settings.featureThreshold, minimum, maximum,
                                        settings.useOrientation, false, false, true);
        };
        return view.mask ? run(*view.mask) : run();
    }

    std::optional<Registration> fit(const std::vector<Match>& matches, TransformType type,
                                    const std::optional<Regions>& regions) {
        const auto shouldStop = [&] {
            const bool raised = abortSignal.tryLock();
            aborted |= raised;
            return raised;
        };
        // No type can be determined by fewer than two matches. The signal is polled here and then
        // by the fitting itself, through the same function.
        if (matches.size() < 2 || shouldStop()) return std::nullopt;
        const std::optional<Fit> best =
            fitTransform(matches, type, settings.constraints, regions, shouldStop);
        if (!best) return std::nullopt;
        return Registration{*best, predictDisplacement(best->transform)};
    }

    /// None where the images seem to have nothing in common, or where most matches disagree: then
    /// the true transform may not keep to the constraints.
    std::optional<Registration> fitImages(const Blobs& before, const Blobs& after,
                                          const Displacement& expected, TransformType type,
                                          const MatchingSettings& matching) {
        const auto matches = matchFeatures(before.features, after.features, expected, matching);
        // For a type that takes 4 matches, 6 must agree. If the caller asks for only 5 matches, 5
        // must do, since more can never be found.
        const unsigned int needed = std::min(type + kConfirmingMatches, matching.count);
        std::optional<Regions> regions;
        // Where matches can be spared for confirmation, the fitting also gets both regions and a
        // wider set of matches: up to 300, with the same search radius but no minimum distance
        // between them.
        if (needed > type) {
            const MatchingSettings all{kMostBlobs, matching.searchRadius, 0};
            regions = {before.region, after.region,
                       matchFeatures(before.features, after.features, expected, all)};
        }
        const auto registration = fit(matches, type, regions);
        if (!registration) return std::nullopt;
        const unsigned int height = std::min(before.region.getHeight(), after.region.getHeight());
        // At a height of 480, errors of up to 9.6 pixels agree. Of 20 matches at least 11 must do
        // so, as exactly half is not enough, and never fewer than `needed`.
        const std::size_t agreeing = std::ranges::count_if(
            registration->fit.errors, [&](double error) { return error <= kAgreement * height; });
        const bool isShared = 2 * agreeing > registration->fit.errors.size();
        return isShared && agreeing >= needed ? registration : std::nullopt;
    }

    // If the detection fails, the former reference stays. The matching distances are fitted to
    // this region here, since `registerImage` does not fit them itself; the constraints wait for
    // the image to be registered.
    bool setReference(const View& view) {
        Blobs blobs;
        if (!initialized || !detect(blobs, view)) return false;
        reference = {std::move(blobs), layoutOf(view.image), {}};
        settings.fitDistancesTo(view.region.getHeight());
        return true;
    }

    std::optional<Registration> registerFeatures(Features& first, Features& second,
                                                 const Displacement& expected, TransformType type) {
        if (!begin()) return std::nullopt;
        const std::vector<Match> matches =
            matchFeatures(first, second, expected, settings.matching);
        const std::optional<Registration> registration = fit(matches, type, std::nullopt);
        // Both lists are cut down to the matches, in the same order, so that equal places in them
        // belong together. This happens even if no transform was found, but not if the registrar
        // is uninitialized.
        Features keptFirst;
        Features keptSecond;
        for (const Match& match : matches) {
            keptFirst.push_back(*match.reference);
            keptSecond.push_back(*match.current);
        }
        // The matches point into the caller's lists, so these may be replaced only after the fit
        // and the copying are done.
        first = std::move(keptFirst);
        second = std::move(keptSecond);
        return registration;
    }

    std::optional<Registration> registerImages(const View& first, const View& second,
                                               const Displacement& expected, TransformType type) {
        Blobs before;
        Blobs after;
        // The order matters: `begin` discards an old abort before the work, and the last check
        // catches one that came during the detection.
        if (!begin() || layoutOf(first.image) != layoutOf(second.image) || !detect(before, first) ||
            !detect(after, second) || abortSignal.tryLock()) {
            return std::nullopt;
        }
        // The smaller of the two regions sets the distances, and they stay for later calls of
        // `registerImage`.
        settings.fitDistancesTo(std::min(first.region.getHeight(), second.region.getHeight()));
        settings.fitConstraintsTo(second.region.getSize());
        const auto registration = fitImages(before, after, expected, type, settings.matching);
        if (registration) {
            // Lets `registerImage` continue from the second image. After a failure the former
            // reference remains.
            reference = {std::move(after), layoutOf(second.image), registration->displacement};
        }
        return registration;
    }

    /// Tries twice the search radius where the first attempt fails.
    std::optional<Registration> fitToReference(const Blobs& blobs, TransformType type) {
        // A copy, so that the doubled radius serves this call only. The lambda refers to it and
        // sees the change in the second attempt.
        MatchingSettings matching = settings.matching;
        const auto attempt = [&] {
            return fitImages(reference->blobs, blobs, reference->displacement, type, matching);
        };
        const auto near = attempt();
        // A radius of 0 already means no limit, so doubling it would only repeat the same attempt.
        if (near || aborted || matching.searchRadius == 0) return near;
        matching.searchRadius *= 2;
        return attempt();
    }

    std::optional<Registration> registerImage(const View& view, TransformType type) {
        Blobs blobs;
        if (!begin() || !reference || layoutOf(view.image) != reference->layout ||
            !detect(blobs, view) || abortSignal.tryLock()) {
            return std::nullopt;
        }
        settings.fitConstraintsTo(view.region.getSize());
        const auto registration = fitToReference(blobs, type);
        if (!registration || aborted) return std::nullopt;
        // From now on transforms lead to this image and no longer to the one first set; a caller
        // who wants them relative to the first must chain them. A failed image is skipped, and the
        // next one is compared with the same reference.
        reference = {std::move(blobs), layoutOf(view.image), registration->displacement};
        return registration;
    }
};

ImageRegistrar::ImageRegistrar() : _state(std::make_unique<State>()) {}
ImageRegistrar::~ImageRegistrar() = default;

bool ImageRegistrar::initialize() {
    _state->settings = {};
    _state->reference.reset();
    _state->aborted = false;
    _state->detector.initialize();
    _state->initialized = true;
    return true;
}

bool ImageRegistrar::isInitialized() const {
    return _state->initialized;
}

bool ImageRegistrar::isReferenceSet() const {
    return _state->reference.has_value();
}

void ImageRegistrar::setNumberOfMatchingFeatures(unsigned int count) {
    _state->settings.matching.count = count;
}

void ImageRegistrar::setMinimumDistanceBetweenMatches(unsigned int pixels) {
    _state->settings.matching.minimumDistance = pixels;
    _state->settings.minimumDistanceSet = true;
}

void ImageRegistrar::setSearchRadius(unsigned int pixels) {
    _state->settings.matching.searchRadius = pixels;
    _state->settings.searchRadiusSet = true;
}

void ImageRegistrar::setUseFeatureOrientation(bool enabled) {
    _state->settings.useOrientation = enabled;
}

void ImageRegistrar::setFeatureThreshold(double threshold, bool adapt) {
    _state->settings.featureThreshold = threshold;
    _state->settings.adaptThreshold = adapt;
}

// Leaves limits on single elements, set by the other overload, in force.
void ImageRegistrar::setConstraints(double maximumRotation, double maximumScaleChange,
                                    double maximumTranslation) {
    Constraints& constraints = _state->settings.constraints;
    constraints.maximumRotation = maximumRotation;
    constraints.maximumScaleChange = maximumScaleChange;
    constraints.maximumTranslation = maximumTranslation;
    _state->settings.constraintsSet = true;
}

// Bounds each element of the transform between the two given ones. The limits on rotation, scale
// and translation keep their present values.
void ImageRegistrar::setConstraints(const Homography& upper, const Homography& lower) {
    _state->settings.constraints.upper = upper;
    _state->settings.constraints.lower = lower;
    _state->settings.constraints.elementsSet = true;
    _state->settings.constraintsSet = true;
}

bool ImageRegistrar::setReference(const Image& image, const Rectangle& region, const Mask& mask) {
    return _state->setReference({image, region, &mask});
}

bool ImageRegistrar::setReference(const Image& image, const Rectangle& region) {
    return _state->setReference({image, region});
}

bool ImageRegistrar::setReference(const Image& image) {
    return setReference(image, planes::bounds(image));
}

// On entry `displacement` is the expected shift from the reference to the current features; on
// success it is replaced by the one found.
bool ImageRegistrar::registerFeatures(Homography& transform, double& medianError,
                                      Point<double>& displacement, std::list<Feature>& reference,
                                      std::list<Feature>& current, TransformTypeEnum type) {
    return deliver(transform, medianError, displacement, [&] {
        return _state->registerFeatures(reference, current, displacement, type);
    });
}

// Expects no displacement, so with a search radius only features that moved less than that are
// matched. The lists are reduced here too.
bool ImageRegistrar::registerFeatures(Homography& transform, std::list<Feature>& reference,
                                      std::list<Feature>& current, TransformTypeEnum type) {
    return deliver(transform,
                   [&] { return _state->registerFeatures(reference, current, {}, type); });
}

bool ImageRegistrar::registerImages(Homography& transform, double& medianError,
                                    Point<double>& displacement, const Image& reference,
                                    const Rectangle& referenceRegion, const Mask& referenceMask,
                                    const Image& current, const Rectangle& currentRegion,
                                    const Mask& currentMask, TransformTypeEnum type) {
    return deliver(transform, medianError, displacement, [&] {
        return _state->registerImages({reference, referenceRegion, &referenceMask},
                                      {current, currentRegion, &currentMask}, displacement, type);
    });
}

bool ImageRegistrar::registerImages(Homography& transform, const Image& reference,
                                    const Rectangle& referenceRegion, const Image& current,
                                    const Rectangle& currentRegion, TransformTypeEnum type) {
    return deliver(transform, [&] {
        return _state->registerImages({reference, referenceRegion}, {current, currentRegion}, {},
                                      type);
    });
}

bool ImageRegistrar::registerImages(Homography& transform, const Image& reference,
                                    const Image& current, TransformTypeEnum type) {
    return registerImages(transform, reference, planes::bounds(reference), current,
                          planes::bounds(current), type);
}

// Here `displacement` is a result only, because the prediction comes from the stored reference.
bool ImageRegistrar::registerImage(Homography& transform, double& medianError,
                                   Point<double>& displacement, const Image& image,
                                   const Rectangle& region, const Mask& mask,
                                   TransformTypeEnum type) {
    return deliver(transform, medianError, displacement, [&] {
        return _state->registerImage({image, region, &mask}, type);
    });
}

bool ImageRegistrar::registerImage(Homography& transform, const Image& image,
                                   const Rectangle& region, TransformTypeEnum type) {
    return deliver(transform, [&] { return _state->registerImage({image, region}, type); });
}

bool ImageRegistrar::registerImage(Homography& transform, const Image& image,
                                   TransformTypeEnum type) {
    return registerImage(transform, image, planes::bounds(image), type);
}

// Changes nothing but the semaphore. A call that is running ends without a result at its next
// poll; a signal raised while none runs is dropped by the next `begin`.
void ImageRegistrar::abort() {
    _state->abortSignal.unlock();
}

}  // namespace quarnel::vision
