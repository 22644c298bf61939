/*
 * Searches for the pose that best registers the frame with the reference, at a coarse level if
 * there is one and then at the fine level. prepareLevel() sets up the images, cameras and filter
 * that registerLevel() relies on, so it must run first. The best result so far lives in `_state`,
 * which trySample() replaces when a peak is higher, while `_deviations` narrows from search to
 * search. resetState() starts both afresh. The result is in full-size pixels only once run() has
 * rescaled it at its end.
 */
#include "core/src/vision/georegistration/tiepoints/TiePointEngine.h"

#include <Eigen/LU>
#include <cmath>

#include "core/src/vision/georegistration/tiepoints/Refinement.h"
#include "libs/imagecore/pyramid/tic_decimate.h"
#include "libs/multiview/geometry/CameraUtils.h"
#include "libs/numerics/tnl_sample_normal.h"
#include "quarnel/base/Math.h"

namespace quarnel::vision {

using namespace tiepoints;

namespace {

constexpr double kLeastRatioThreshold = 0.45;
constexpr double kScaleDeviations = 4;

std::vector<double> hammingWeights(int length) {
    std::vector<double> weights(length);
    for (int i = 0; i < length; ++i) {
        // Runs from 0.08 at the ends to 1 in the middle. The lower limit of 1 avoids 0 / 0 for a
        // single pixel.
        weights[i] = 0.54 - 0.46 * std::cos(Math::TWO_PI * i / std::max(length - 1, 1));
    }
    return weights;
}

void applyHammingWindow(tic_grey_image& image) {
    const auto across = hammingWeights(image.width()), down = hammingWeights(image.height());
    for (int y = 0; y < image.height(); ++y) {
        std::uint8_t* row = image.row(y);
        for (int x = 0; x < image.width(); ++x) {
            row[x] = static_cast<std::uint8_t>(row[x] * across[x] * down[y] + 0.5);
        }
    }
}

}  // namespace

void TiePointEngine::View::set(const Image& image, int level, double horizontal, double vertical) {
    horizontalFoV = horizontal;
    verticalFoV = vertical;
    tic_decimate(tic_image_base::borrow(image.getBaseAddress(), image.getWidth(), image.getHeight(),
                                        image.getStride()),
                 level, windowed);
    // Taken before the window is applied, because refine() compares images that are not darkened
    // towards their edges.
    windowed.to_float(plain);
    applyHammingWindow(windowed);
}

tnl_matrix_3x3 TiePointEngine::View::prepare(int levels) {
    tic_decimate(windowed, levels, current);
    // Decimation leaves the field of view alone, so the new size is enough to give the intrinsics.
    return CameraUtils::KFromFOV(horizontalFoV, verticalFoV, current.width(), current.height());
}

void TiePointEngine::setDecimationLevels(int fine, int coarse) {
    _fineLevel = fine < 0 ? 1 : fine;
    // A coarse level equal to the fine one makes run() skip the coarse search.
    _coarseLevel = std::max(coarse, _fineLevel);
}

void TiePointEngine::setIterationCount(int count) {
    _iterationCount = count >= 1 && count <= 10 ? count : 4;
}

void TiePointEngine::setPyramidLevelRatioThreshold(double threshold) {
    _pyramidThreshold = threshold >= kLeastRatioThreshold ? threshold : 0.65;
}

void TiePointEngine::setPhase2RatioThreshold(double threshold) {
    _phase2Threshold = threshold >= kLeastRatioThreshold ? threshold : 0.6;
}

void TiePointEngine::setCameraErrors(double scale, double azimuth, double elevation, double roll) {
    _errors = {scale, azimuth / Math::DEGREES_IN_RADIAN, elevation / Math::DEGREES_IN_RADIAN,
               roll / Math::DEGREES_IN_RADIAN};
    // With a deviation of 0.05 the scale stays between 0.8 and 1.2.
    _scaleBounds = {1 - kScaleDeviations * scale, 1 + kScaleDeviations * scale};
}

void TiePointEngine::setInitialRoll(double roll) {
    _initialRoll = roll / Math::DEGREES_IN_RADIAN;
}

void TiePointEngine::turnInitialRoll() {
    _initialRoll += Math::PI;
}

void TiePointEngine::setVideoFrame(const Image& frame, double horizontalFoV, double verticalFoV) {
    _frame.set(frame, _fineLevel, horizontalFoV, verticalFoV);
}

void TiePointEngine::setReferenceImage(const Image& reference, double horizontalFoV,
                                       double verticalFoV) {
    _reference.set(reference, _fineLevel, horizontalFoV, verticalFoV);
}

void TiePointEngine::run() {
    _iterations = _iterationCount;
    resetState();
    const bool flipTried = _coarseLevel != _fineLevel && registerCoarsely();

    prepareLevel(_fineLevel);
    registerLevel();
    // The flip is tried at one level at most, as it costs a whole search.
    if (_tryFlip && !flipTried && isPoor()) tryFlip();
    _state.rescale(_fineLevel);
}

void TiePointEngine::resetState() {
    // Azimuth and elevation start at 0, so the first search varies only scale and roll.
    _deviations = {.scale = _errors.scale, .roll = _errors.roll};
    _state = {.pose = {.roll = _initialRoll}};
}

/// Leaves the start of the fine search in the state. True if it tried the flipped frame.
bool TiePointEngine::registerCoarsely() {
    _iterations = std::max(_iterationCount - 1, 1);
    int level = _coarseLevel;
    prepareLevel(level);
    registerLevel();
    const bool flipTried = _tryFlip && isPoor();
    if (flipTried) tryFlip();

    // Tries one level finer if that still lies above the fine one: with levels 3 and 1 it is 2,
    // with 2 and 1 there is none.
    if (level > _fineLevel + 1 && isPoor()) {
        resetState();
        prepareLevel(--level);
        registerLevel();
    }
    // `level` is the one last searched. From 3 to 1 the translation grows fourfold.
    _state.rescale(level - _fineLevel);
    // So ambiguous a result would mislead the fine search, which therefore starts over with the
    // full number of iterations.
    if (_state.peakRatio > _pyramidThreshold) {
        resetState();
        _iterations = _iterationCount;
    }
    return flipTried;
}

void TiePointEngine::prepareLevel(int level) {
    _atFineLevel = level == _fineLevel;
    // Has to be set before registerLevel() whitens the reference.
    _correlator.setLowPass(_atFineLevel);
    _cameras = {_reference.prepare(level - _fineLevel),
                _frame.prepare(level - _fineLevel).inverse()};
}

void TiePointEngine::registerLevel() {
    _correlator.setReference(_reference.current);
    randomSearch();
    if (!_atFineLevel || !isPromising()) return;

    // Tilts are searched only around a promising start at the fine level. Scale and roll keep
    // their narrowed deviations.
    _deviations.azimuth = _errors.azimuth;
    _deviations.elevation = _errors.elevation;
    randomSearch();
    if (_gradientDescent && isPromising()) refine();
}

void TiePointEngine::tryFlip() {
    const RegistrationState upright = _state;
    const Pose deviations = _deviations;
    resetState();
    _state.pose.roll -= Math::PI;
    registerLevel();
    // Both the state and the deviations go back, since a later search starts from the two
    // together. On a tie the flipped result stays.
    if (_state.peak < upright.peak) {
        _state = upright;
        _deviations = deviations;
    }
}

void TiePointEngine::randomSearch() {
    tnl_sample_normal normal;
    const bool tilts = _deviations.azimuth != 0 || _deviations.elevation != 0;
    int samples = _sampleCount;
    for (int iteration = 0; iteration < _iterations; ++iteration) {
        auto& [scale, azimuth, elevation, roll] = _deviations;
        // The references change `_deviations` itself, so the narrowing accumulates: the factors 1,
        // 1/2 and 1/4 leave 1, 1/2 and 1/8 of the start.
        for (double* deviation : {&scale, &azimuth, &elevation, &roll}) {
            *deviation = std::ldexp(*deviation, -iteration);
        }
        // A copy, so that the centre stays put while trySample() replaces the state.
        const Pose centre = _state.pose;
        for (int i = 0; i < samples; ++i) {
            // Braces draw the numbers in the order written.
            trySample(Pose{_scaleBounds.clamp(normal() * scale + centre.scale),
                           tilts ? normal() * azimuth + centre.azimuth : 0,
                           tilts ? normal() * elevation + centre.elevation : 0,
                           normal() * roll + centre.roll});
        }
        samples = static_cast<int>(samples * _samplingReduction);
    }
}

void TiePointEngine::trySample(const Pose& pose) {
    const tnl_matrix_3x3 homography = _cameras.homography(pose);
    const auto [peak, secondPeak, shift] = _correlator.correlate(_frame.current, homography);
    // The stored peak is never negative, so a larger one is positive and the division is sound.
    // The shift stays apart from the homography until transform() joins them.
    if (peak > _state.peak) _state = {pose, peak, secondPeak / peak, shift, homography};
}

void TiePointEngine::refine() {
    const RegistrationState kept = _state;
    // Refinement whitens with all frequencies. The correlator's reference spectrum keeps its low
    // pass, and the product is zero where that is, so the peak below remains comparable with the
    // old one.
    _correlator.setLowPass(false);
    Refinement(_reference.plain, _frame.plain, _cameras, _correlator).refine(_state, _scaleBounds);

    const Correlation check = _correlator.correlate(_frame.current, _state.homography);
    _state.peak = check.peak;
    _state.peakRatio = check.secondPeak / check.peak;
    // Goes back only if the ratio is no better and the peak is lower. A zero peak makes the ratio
    // NaN, which the negation counts as worse.
    if (!(_state.peakRatio <= kept.peakRatio) && _state.peak < kept.peak) _state = kept;
}

}  // namespace quarnel::vision
