/*
 * Finds the homography that takes template positions to target positions, working from coarse to
 * fine pyramid levels. The setters turn pictures into float matrices from 0 to 1 and keep them,
 * with regions and mask, for later calls; apart from the one for the outlier threshold they need
 * initialize first. track has validate check that both sides fit together, then descend runs a
 * LevelAlignment per level through onLevel, which brings regions and estimate to that level and
 * the estimate back. Larger patches come first, and smaller ones only if those fail. Iteration
 * counts, error and residual of the last descent stay in the tracker.
 */
#include "quarnel/vision/KLTTracker.h"

#include <algorithm>
#include <cmath>

#include "core/src/image/Planes.h"
#include "core/src/image/matrix/Elements.h"
#include "core/src/vision/tracking/klt/KLTTrackerSupplement.h"
#include "core/src/vision/tracking/klt/LevelAlignment.h"
#include "libs/checks/Guarded.h"

namespace quarnel::vision {
namespace {

using Levels = std::vector<Matrix<float>>;

// In pixels. A picture or region of 6 x 100 passes, one of 5 x 100 does not.
constexpr unsigned int kShortestSide = 6;
/// Pictures that agree so well on one level show the same scene. On the finest one noise may hide
/// it, and on the others pictures resemble each other more.
constexpr double kLeastFineCorrelation = 0.6;
// The bar for the second search in descend, once the finest level has missed the lower one.
constexpr double kLeastCoarseCorrelation = 0.9;

bool isLargeEnough(const Size& size) {
    return std::min(size.getWidth(), size.getHeight()) >= kShortestSide;
}

// A slot emptied because it lies below the minimum level counts as missing, just like an index
// past the end.
bool holds(const Levels& levels, unsigned int level) {
    return level < levels.size() && !elements::isEmpty(levels[level]);
}

// Grey 51 becomes 0.2, so limits given in grey levels must be divided by 255 before they are
// compared with these values.
bool toUnitRange(Matrix<float>& values, const Image& grey) {
    return KLTTrackerSupplement::scaleToRange(values, grey, planes::bounds(grey), 0, 1);
}

// Levels keep their index, so those below the minimum are emptied in place and only those past the
// maximum are cut off. From levels 0 to 4, a minimum of 1 and a maximum of 2 leave three slots,
// with slot 0 empty. A negative maximum sets no limit.
void dropLevelsOutside(Levels& levels, int minimum, int maximum) {
    if (maximum >= 0 && std::ssize(levels) > maximum) levels.resize(maximum + 1);
    for (int level = 0; level < minimum && level < std::ssize(levels); ++level) {
        levels[level].setDimensions(0, 0);
    }
}

}  // namespace

// ---- The template and the target ----

bool KLTTracker::Side::setLevel(unsigned int level, const Image& image) {
    // setPyramid loads its finest level last, so that level decides the origin.
    origin = image.getOrigin();
    return isLargeEnough(image.getSize()) && toUnitRange(levels[level], image);
}

// Replaces whatever levels there were by a single one. If the picture is too small or cannot be
// stored, the side ends up without levels, which validate reports as an invalid image, and not
// with the previous picture.
bool KLTTracker::Side::setImage(const Image& image) {
    size = image.getSize();
    const bool stored = checks::guarded([&] {
        levels.resize(1);
        return setLevel(0, image);
    });
    if (!stored) levels.clear();
    return stored;
}

// Stores the levels from minimumLevel to maximumLevel, both included; a negative bound stands for
// the pyramid's own end. One level that is missing or too small empties the whole side.
bool KLTTracker::Side::setPyramid(const ImagePyramid& pyramid, int minimumLevel, int maximumLevel) {
    const unsigned int first = std::max(minimumLevel, 0);
    const unsigned int end = maximumLevel < 0 ? pyramid.getNumberOfLevels() : maximumLevel + 1U;
    const auto store = [&] {
        levels.resize(end);
        const Image* image = nullptr;
        // Counting down this way stays correct for unsigned numbers when first is 0, and it leaves
        // image at the finest stored level. For first 1 and end 3 it loads level 2, then 1.
        for (unsigned int level = end; level-- > first;) {
            if (!pyramid.getImage(image, level) || !setLevel(level, *image)) return false;
        }
        // Regions and masks are measured at level 0, so its size is needed even when that level is
        // not stored. It is derived from the finest stored level and replaced by the exact size if
        // the pyramid has a level 0.
        pyramid.rescale(size, image->getSize(), 0, first);
        if (pyramid.getImage(image, 0)) size = image->getSize();
        return true;
    };
    // An empty range must be refused before store runs, as its loop would then leave image null.
    if (first >= end || end > pyramid.getNumberOfLevels() || !checks::guarded(store)) {
        levels.clear();
        return false;
    }
    scaleFactor = pyramid.getScaleFactor();
    return true;
}

// An empty size removes the region and succeeds. Any other size with a side under 6 pixels removes
// it too, but reports failure. Either way tracking then covers the whole picture.
bool KLTTracker::Side::setRegion(const Rectangle& newRegion) {
    const bool usable = isLargeEnough(newRegion.getSize());
    region = usable ? newRegion : Rectangle();
    return usable || newRegion.getSize() == Size();
}

bool KLTTracker::Side::getImage(Image& image, unsigned int level) const {
    if (!holds(levels, level) || !levels[level].toImage(image, 0, 1)) return false;
    image.setOrigin(origin);
    return true;
}

// Starts at level 0, so it fails once setPyramidLevels has emptied that slot, and the caller gets
// a reset pyramid instead of a partial one.
bool KLTTracker::Side::getPyramid(ImagePyramid& pyramid) const {
    pyramid.reset();
    Image image;
    for (unsigned int level = 0; level < levels.size(); ++level) {
        if (!getImage(image, level) || !pyramid.setImage(image, level)) {
            pyramid.reset();
            return false;
        }
    }
    return true;
}

bool KLTTracker::Side::getRegion(Rectangle& out) const {
    if (planes::isEmpty(region.getSize())) return false;
    out = region;
    return true;
}

// An empty region stands for the whole picture, in the measure of level 0.
Rectangle KLTTracker::Side::regionOrWhole() const {
    return planes::isEmpty(region.getSize()) ? Rectangle(0, 0, size) : region;
}

// ---- Inputs and settings ----

bool KLTTracker::initialize(MotionModelEnum model, unsigned int maximumIterations) {
    // Puts threshold, weight and level range back to their defaults but keeps pictures, regions
    // and mask. Settings therefore belong after this call.
    if (!KLTTrackerSupplement::isOptimized()) return false;
    _motionModel = model;
    _maximumIterations = maximumIterations;
    _outlierThreshold = 0;
    _initialEstimateWeight = _rmsError = 0;
    _minimumLevel = _maximumLevel = -1;
    // Pyramids that stay need their scale factors.
    if (_template.levels.size() <= 1 && _target.levels.size() <= 1) {
        // validate wants equal factors on both sides. Single pictures have no use for one, so
        // zeros let them match whatever pyramids were there before.
        _template.scaleFactor = _target.scaleFactor = 0;
    }
    _initialized = true;
    return true;
}

bool KLTTracker::setTemplateImage(const Image& image) {
    return _initialized && _template.setImage(image);
}

bool KLTTracker::setTargetImage(const Image& image) {
    return _initialized && _target.setImage(image);
}

bool KLTTracker::setTemplatePyramid(const ImagePyramid& pyramid) {
    // Mask levels in store were scaled by the old factor. They must go before setPyramid replaces
    // it, and onLevel builds them again when it needs them.
    if (pyramid.getScaleFactor() != _template.scaleFactor) _maskLevels.clear();
    // The level range in force at this moment decides what is stored. Widening it later does not
    // bring levels back, so the pyramid must then be set again.
    return _initialized && _template.setPyramid(pyramid, _minimumLevel, _maximumLevel);
}

bool KLTTracker::setTargetPyramid(const ImagePyramid& pyramid) {
    return _initialized && _target.setPyramid(pyramid, _minimumLevel, _maximumLevel);
}

bool KLTTracker::setTemplateROI(const Rectangle& region) {
    return _initialized && _template.setRegion(region);
}

bool KLTTracker::setTargetROI(const Rectangle& region) {
    return _initialized && _target.setRegion(region);
}

bool KLTTracker::setTemplateMask(const Mask& mask) {
    if (!_initialized) return false;
    // These levels come from the old mask, so they go even if the new one is refused.
    _maskLevels.clear();
    const bool removing = mask.getSize() == Size();
    if (!removing && mask.getImage(_mask)) return true;
    // Makes hasMask false, both after a removal and for a mask that could not be read.
    _mask.setSize({});
    return removing;
}

bool KLTTracker::getTemplateImage(Image& image) const {
    return _template.getImage(image, 0);
}

bool KLTTracker::getTargetImage(Image& image) const {
    return _target.getImage(image, 0);
}

bool KLTTracker::getTemplatePyramid(ImagePyramid& pyramid) const {
    return _template.getPyramid(pyramid);
}

bool KLTTracker::getTargetPyramid(ImagePyramid& pyramid) const {
    return _target.getPyramid(pyramid);
}

bool KLTTracker::getTemplateROI(Rectangle& region) const {
    return _template.getRegion(region);
}

bool KLTTracker::getTargetROI(Rectangle& region) const {
    return _target.getRegion(region);
}

bool KLTTracker::getTemplateMask(Mask& mask) const {
    return hasMask() && mask.set(_mask);
}

bool KLTTracker::hasMask() const {
    return !planes::isEmpty(_mask);
}

bool KLTTracker::setPyramidLevels(int minimum, int maximum) {
    // -1 sets no limit. As the minimum may not exceed the maximum, 0 with -1 is refused, while -1
    // with -1 selects all levels.
    if (!_initialized || minimum < -1 || minimum > maximum) return false;
    for (Levels* levels : {&_template.levels, &_target.levels, &_maskLevels}) {
        dropLevelsOutside(*levels, minimum, maximum);
    }
    _minimumLevel = minimum;
    _maximumLevel = maximum;
    return true;
}

void KLTTracker::getPyramidLevels(int& minimum, int& maximum) const {
    minimum = _minimumLevel;
    maximum = _maximumLevel;
}

bool KLTTracker::setInitialEstimateWeight(double weight) {
    // The negated range test refuses NaN as well.
    if (!_initialized || !(weight >= 0 && weight <= 1)) return false;
    _initialEstimateWeight = weight;
    return true;
}

void KLTTracker::setOutlierThreshold(int greyLevels) {
    // 0 leaves the limit to LevelAlignment, which then derives it from the mean error.
    _outlierThreshold = std::clamp(greyLevels, 0, 255);
}

// Gives the residual of the level aligned last, as it was before that level's final step, with
// mask and outlier limit applied. Its unit is the full grey range, not one grey level.
bool KLTTracker::getResidual(Matrix<float>& residual) const {
    return !elements::isEmpty(_residual) && _residual.copy(residual);
}

// ---- Tracking ----

bool KLTTracker::isValidInitialEstimate(const Rectangle& templateROI, const Rectangle& targetROI,
                                        const Homography& estimate) {
    // An estimate is usable if it takes the template's region to where it overlaps the target's at
    // least in part, and if it has an inverse, which the resampling needs.
    Rectangle bound;
    Homography inverse;
    return KLTTrackerSupplement::getAffineBound(bound, templateROI, estimate) &&
           !planes::isEmpty(bound.intersection(targetROI).getSize()) && estimate.invert(inverse);
}

unsigned int KLTTracker::finestLevel() const {
    return std::max(_minimumLevel, 0);
}

unsigned int KLTTracker::coarsestLevel() const {
    // Needs at least one template level, or the unsigned subtraction would wrap around. validate
    // makes sure of that before it asks.
    return _maximumLevel < 0 ? _template.levels.size() - 1 : _maximumLevel;
}

KLTTracker::ResultEnum KLTTracker::validate(const Homography& initialEstimate) const {
    if (!_initialized) return NOT_INITIALIZED;
    if (_template.levels.empty() || _target.levels.empty()) return INVALID_IMAGE;
    if (_template.levels.size() != _target.levels.size()) return INVALID_PYRAMID;
    const Rectangle pattern = _template.regionOrWhole();
    const Rectangle target = _target.regionOrWhole();
    if (target.getWidth() < pattern.getWidth() || target.getHeight() < pattern.getHeight()) {
        return INVALID_ROI;
    }
    // A mask may fit the whole template picture or only its region. onLevel tells the two apart by
    // size.
    if (hasMask() && _mask.getSize() != _template.size && _mask.getSize() != pattern.getSize()) {
        return INVALID_MASK;
    }
    if (_template.scaleFactor != _target.scaleFactor) return INVALID_PYRAMID;
    // Catches emptied slots as well as a maximum beyond the stored levels.
    for (unsigned int level = finestLevel(); level <= coarsestLevel(); ++level) {
        if (!holds(_template.levels, level) || !holds(_target.levels, level)) {
            return INVALID_PYRAMID;
        }
    }
    return isValidInitialEstimate(pattern, target, initialEstimate) ? SUCCESS
                                                                    : INVALID_INITIAL_ESTIMATE;
}

bool KLTTracker::prepareMaskLevel(unsigned int level) {
    // Mask levels are made on first use and reused by later calls. Level 0 is scaled by
    // pow(factor, 0), which is 1 even for the factor 0 of single pictures.
    if (holds(_maskLevels, level)) return true;
    if (_maskLevels.size() <= level) _maskLevels.resize(level + 1);
    Image scaled;
    return _mask.scale(scaled, std::pow(_template.scaleFactor, level)) &&
           toUnitRange(_maskLevels[level], scaled);
}

template <typename Work>
KLTTracker::ResultEnum KLTTracker::onLevel(Homography& estimate, unsigned int level, int patch,
                                           const Work& work) {
    if (hasMask() && !prepareMaskLevel(level)) return PROCESSING_FAILURE;
    const double factor = _template.scaleFactor;
    const auto windowOf = [&](const Levels& levels, Rectangle region) {
        ImagePyramid::rescale(region, region, level, 0, factor);
        // A null matrix tells LevelAlignment that there is no mask.
        return LevelAlignment::Window{holds(levels, level) ? &levels[level] : nullptr, region};
    };
    const Rectangle pattern = _template.regionOrWhole();
    // A mask of the region's own size has its origin at the region's corner, so its window starts
    // at 0, 0 and not at the region's position in the picture.
    const bool maskCoversImage = _mask.getSize() == _template.size;
    const LevelAlignment::Problem problem{
        windowOf(_template.levels, pattern),
        windowOf(_target.levels, _target.regionOrWhole()),
        windowOf(_maskLevels, maskCoversImage ? pattern : Rectangle(0, 0, pattern.getSize())),
        _motionModel,
        _maximumIterations,
        _outlierThreshold,
        _initialEstimateWeight,
        patch};

    // Works in the tracker's own residual and scratch memory, so the memory is reused from level
    // to level and the residual outlives the alignment.
    LevelAlignment alignment(problem, _residual, _scratch);
    ImagePyramid::rescale(estimate, estimate, level, 0, factor);
    const ResultEnum result = work(alignment);
    // Done after a failure too, so the estimate always leaves in the measure of level 0.
    ImagePyramid::rescale(estimate, estimate, 0, level, factor);
    return result;
}

KLTTracker::ResultEnum KLTTracker::descend(Homography& estimate, int patch) {
    // Levels that are not reached keep a count of 0.
    _iterationsPerLevel.assign(coarsestLevel() + 1, 0);
    bool converged = false;
    bool recognised = false;
    // Each level starts from the result of the coarser one, where a long way spans fewer pixels.
    for (unsigned int level = coarsestLevel() + 1; level-- > finestLevel();) {
        const auto align = [&](LevelAlignment& alignment) {
            const ResultEnum result = alignment.run(estimate);
            _iterationsPerLevel[level] = alignment.getIterations();
            _rmsError = alignment.getRMSError();
            // Only the finest level is judged, and not even that one when the initial estimate has
            // a weight.
            if (result != SUCCESS || level > finestLevel() || _initialEstimateWeight > 0) {
                return result;
            }
            converged = alignment.hasConverged();
            recognised = alignment.correlate(estimate) >= kLeastFineCorrelation;
            // An uncertain result ends this descent, and track goes on to the next patch size.
            return alignment.isCertain() ? SUCCESS : PROCESSING_FAILURE;
        };
        const ResultEnum result = onLevel(estimate, level, patch, align);
        if (result != SUCCESS) return result;
    }
    if (_initialEstimateWeight > 0) return SUCCESS;  // Which may rightly outweigh the pictures.

    // The finest level has missed 0.6 and so misses 0.9 too; in effect the coarser ones decide,
    // and one of them is enough.
    for (unsigned int level = finestLevel(); !recognised && level <= coarsestLevel(); ++level) {
        onLevel(estimate, level, patch, [&](LevelAlignment& alignment) {
            recognised = alignment.correlate(estimate) >= kLeastCoarseCorrelation;
            return SUCCESS;
        });
    }
    if (!recognised) return PROCESSING_FAILURE;
    return converged ? SUCCESS : MAXIMUM_ITERATIONS;
}

KLTTracker::ResultEnum KLTTracker::track(Homography& result, const Homography& initialEstimate) {
    // The warps read only the first two rows, which presumes a last element of 1.
    Homography start = initialEstimate;
    start.normalize(Homography::NORM_LAST_ELEMENT);
    const auto work = [&] {
        ResultEnum outcome = validate(start);
        if (outcome != SUCCESS) return outcome;
        // In large patches the way may be longer; small ones bear the edges of shadows.
        for (const int patch : {32, 8}) {
            // Each patch size starts afresh from the caller's estimate, not from what a failed
            // descent left behind.
            Homography estimate = start;
            outcome = descend(estimate, patch);
            if (outcome == SUCCESS || outcome == MAXIMUM_ITERATIONS) {
                // The only place that writes result, so it keeps its value when tracking fails.
                result = estimate;
                break;
            }
        }
        return outcome;
    };
    return checks::guarded(work, ALLOCATION_FAILURE);
}

KLTTracker::ResultEnum KLTTracker::track(Homography& result, const Homography& initialEstimate,
                                         const Image& templateImage, const Rectangle& templateROI,
                                         const Image& targetImage, const Rectangle& targetROI) {
    // Checked before the setters, which would refuse as well and make this look like a bad
    // picture.
    if (!_initialized) return NOT_INITIALIZED;
    // The first refusal ends the sequence, but what was stored before it stays for later calls.
    if (!setTemplateImage(templateImage)) return INVALID_IMAGE;
    if (!setTemplateROI(templateROI)) return INVALID_ROI;
    if (!setTargetImage(targetImage)) return INVALID_IMAGE;
    return setTargetROI(targetROI) ? track(result, initialEstimate) : INVALID_ROI;
}

KLTTracker::ResultEnum KLTTracker::track(Homography& result, const Homography& initialEstimate,
                                         const ImagePyramid& templatePyramid,
                                         const Rectangle& templateROI,
                                         const ImagePyramid& targetPyramid,
                                         const Rectangle& targetROI) {
    if (!_initialized) return NOT_INITIALIZED;
    if (!setTemplatePyramid(templatePyramid)) return INVALID_PYRAMID;
    if (!setTemplateROI(templateROI)) return INVALID_ROI;
    if (!setTargetPyramid(targetPyramid)) return INVALID_PYRAMID;
    return setTargetROI(targetROI) ? track(result, initialEstimate) : INVALID_ROI;
}

}  // namespace quarnel::vision
