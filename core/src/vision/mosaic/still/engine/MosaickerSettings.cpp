/*
 * Implements the setters and getters of the public mosaicker by passing each value to its state
 * object. Every setter names a member of MosaicSettings and hands it with the new value to one
 * shared set() function, so a new setting needs no logic of its own here. Most getters read the
 * stored settings back, but those for the folders ask for the effective settings instead. The
 * values are not checked at this level, so what is out of range shows only when the engine uses
 * it. The mask is the exception to the pattern, as it is kept in two forms.
 */
#include "core/src/vision/mosaic/still/engine/MosaickerState.h"

namespace quarnel::vision {

using sim::MosaicSettings;

// An empty list is accepted here, but the engine then answers a whole run with NO_IMAGES.
void StillImageMosaicker::setImageList(const std::vector<std::string>& paths) {
    _state->set(&MosaicSettings::imageList, paths);
}

// The reference is to the stored list itself, so a caller who needs the old paths after another
// setImageList() must copy them.
const std::vector<std::string>& StillImageMosaicker::getImageList() const {
    return _state->settings.imageList;
}

void StillImageMosaicker::setImageMask(const Mask& mask) {
    // The copy is complete before it replaces the old mask, and the caller keeps its own.
    auto copy = std::make_unique<Mask>();
    mask.copy(*copy);
    _state->mask = std::move(copy);
    Mask& kept = *_state->mask;
    tic_grey_image pixels;
    // A mask without width or height leaves the pixels empty, and they are still set, which
    // removes an earlier mask from the settings.
    if (kept.getWidth() > 0 && kept.getHeight() > 0) {
        // The image is first laid over the memory of the kept mask, with its stride, and then
        // cloned. The settings need pixels of their own, because the next call destroys that mask.
        pixels =
            tic_grey_image(static_cast<int>(kept.getWidth()), static_cast<int>(kept.getHeight()),
                           kept.getBaseAddress(), static_cast<int>(kept.getStride()))
                .clone();
    }
    _state->set(&MosaicSettings::imageMask, pixels);
}

// The reference holds only until the next setImageMask(), which replaces the object behind it.
const Mask& StillImageMosaicker::getImageMask() const {
    return *_state->mask;
}

void StillImageMosaicker::setVersion(const std::string& version) {
    _state->set(&MosaicSettings::version, version);
}

std::string StillImageMosaicker::getVersion() const {
    return _state->settings.version;
}

// If the path is still empty when the engine initialises, the engine puts a folder beside the
// executable in its place.
void StillImageMosaicker::setMosaicFolder(const std::string& path) {
    _state->set(&MosaicSettings::mosaicFolder, path);
}

// Reads the effective settings, so the answer need not be the path last set here.
std::string StillImageMosaicker::getMosaicFolder() const {
    return _state->getEffectiveSettings().mosaicFolder;
}

void StillImageMosaicker::setCacheFolder(const std::string& path) {
    _state->set(&MosaicSettings::cacheFolder, path);
}

std::string StillImageMosaicker::getCacheFolder() const {
    return _state->getEffectiveSettings().cacheFolder;
}

// An empty path is replaced as for the other two folders.
void StillImageMosaicker::setXMLFolder(const std::string& path) {
    _state->set(&MosaicSettings::xmlFolder, path);
}

std::string StillImageMosaicker::getXMLFolder() const {
    return _state->getEffectiveSettings().xmlFolder;
}

// Zero and negative counts are stored as they are, and MosaicEngine::initialize() then fails for
// any count below 1. The engine takes the count over only there, so a later change has no effect
// on its threads until it is initialised again.
void StillImageMosaicker::setNumberOfThreads(int count) {
    _state->set(&MosaicSettings::numberOfThreads, count);
}

int StillImageMosaicker::getNumberOfThreads() const {
    return _state->settings.numberOfThreads;
}

void StillImageMosaicker::setPairMatchingType(PairMatchingEnum type) {
    _state->set(&MosaicSettings::pairMatchingType, type);
}

StillImageMosaicker::PairMatchingEnum StillImageMosaicker::getPairMatchingType() const {
    return _state->settings.pairMatchingType;
}

void StillImageMosaicker::setSequentialGapTolerance(unsigned int count) {
    _state->set(&MosaicSettings::sequentialGapTolerance, count);
}

unsigned int StillImageMosaicker::getSequentialGapTolerance() const {
    return _state->settings.sequentialGapTolerance;
}

void StillImageMosaicker::setMinimumMatchesFraction(double fraction) {
    _state->set(&MosaicSettings::minimumMatchesFraction, fraction);
}

double StillImageMosaicker::getMinimumMatchesFraction() const {
    return _state->settings.minimumMatchesFraction;
}

void StillImageMosaicker::setFixedFieldOfView(double degrees) {
    _state->set(&MosaicSettings::fixedFieldOfView, degrees);
}

double StillImageMosaicker::getFixedFieldOfView() const {
    return _state->settings.fixedFieldOfView;
}

void StillImageMosaicker::enableFocalLengthOptimization(bool enable) {
    _state->set(&MosaicSettings::optimizeFocalLength, enable);
}

bool StillImageMosaicker::isFocalLengthOptimizationEnabled() const {
    return _state->settings.optimizeFocalLength;
}

// The engine tests this value before every stage after the reading of images. If the lens it
// describes does not reach the corners of the frame, the stage ends with NO_FIELD_OF_VIEW.
void StillImageMosaicker::setFixedRadialCoefficient(double k) {
    _state->set(&MosaicSettings::fixedRadialCoefficient, k);
}

double StillImageMosaicker::getFixedRadialCoefficient() const {
    return _state->settings.fixedRadialCoefficient;
}

void StillImageMosaicker::enableRadialCoefficientOptimization(bool enable) {
    _state->set(&MosaicSettings::optimizeRadialCoefficient, enable);
}

bool StillImageMosaicker::isRadialCoefficientOptimizationEnabled() const {
    return _state->settings.optimizeRadialCoefficient;
}

// Decides whether a whole run includes the balancing stage. A stage that is run alone does not
// depend on it.
void StillImageMosaicker::enableGainsBalancing(bool enable) {
    _state->set(&MosaicSettings::balanceGains, enable);
}

bool StillImageMosaicker::isGainsBalancingEnabled() const {
    return _state->settings.balanceGains;
}

void StillImageMosaicker::setGainsBalancingPriorLambda(double lambda) {
    _state->set(&MosaicSettings::gainsPriorLambda, lambda);
}

double StillImageMosaicker::getGainsBalancingPriorLambda() const {
    return _state->settings.gainsPriorLambda;
}

// Adds two stages to a whole run, orthorectifying and then georegistering, between the adjustment
// of the clusters and the rendering.
void StillImageMosaicker::enableGeoregistration(bool enable) {
    _state->set(&MosaicSettings::georegister, enable);
}

bool StillImageMosaicker::isGeoregistrationEnabled() const {
    return _state->settings.georegister;
}

void StillImageMosaicker::enableGPSPriorBundleAdjustment(bool enable) {
    _state->set(&MosaicSettings::adjustWithGPSPrior, enable);
}

bool StillImageMosaicker::isGPSPriorBundleAdjustmentEnabled() const {
    return _state->settings.adjustWithGPSPrior;
}

// NO_RENDERING takes the rendering stage out of a whole run. PREVIEW makes that stage restore the
// cache entries of the clustered images first.
void StillImageMosaicker::setRenderType(RenderTypeEnum type) {
    _state->set(&MosaicSettings::renderType, type);
}

StillImageMosaicker::RenderTypeEnum StillImageMosaicker::getRenderType() const {
    return _state->settings.renderType;
}

void StillImageMosaicker::setMosaicScaleFactor(double factor) {
    _state->set(&MosaicSettings::scaleFactor, factor);
}

double StillImageMosaicker::getMosaicScaleFactor() const {
    return _state->settings.scaleFactor;
}

// Like a preview, this makes the rendering stage restore the cache entries first, whatever the
// render type.
void StillImageMosaicker::enableAutoLevelAdjustment(bool enable) {
    _state->set(&MosaicSettings::autoLevelAdjustment, enable);
}

bool StillImageMosaicker::isAutoLevelAdjustmentEnabled() const {
    return _state->settings.autoLevelAdjustment;
}

void StillImageMosaicker::setWriteOrthoImages(bool write) {
    _state->set(&MosaicSettings::writeOrthoImages, write);
}

bool StillImageMosaicker::getWriteOrthoImages() const {
    return _state->settings.writeOrthoImages;
}

void StillImageMosaicker::setLogVerbosity(unsigned int error, unsigned int warning,
                                          unsigned int info) {
    // The braces follow the member order of LogLevels: error, warning, info. The three travel as
    // one value, so none can be changed without the others.
    _state->set(&MosaicSettings::logLevels, {error, warning, info});
}

void StillImageMosaicker::getLogVerbosity(unsigned int& error, unsigned int& warning,
                                          unsigned int& info) const {
    // All three come from the same stored value, and whatever the arguments held before is
    // overwritten.
    const sim::LogLevels& levels = _state->settings.logLevels;
    error = levels.error;
    warning = levels.warning;
    info = levels.info;
}

}  // namespace quarnel::vision
