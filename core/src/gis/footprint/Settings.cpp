/*
 * Stores the limits that the footprint calculation works with in the shared `_settings`. Each
 * setter tests its argument and stores the built-in default in place of a value out of range, so a
 * caller gets no error and can pass such a value on purpose to restore the default. Nothing is
 * recomputed here: a footprint that already exists keeps its values until the next update.
 */
#include "core/src/gis/coordinates/Angles.h"
#include "quarnel/gis/FourCorners.h"

namespace quarnel::gis {

void FourCorners::setMaximumIterations(int count) {
    // Zero is kept as a limit; a negative count restores the default.
    _settings.iterations = count >= 0 ? count : static_cast<int>(MAXIMUM_ITERATIONS);
}

void FourCorners::setMaximumSlantRange(double metres) {
    _settings.slantRange = metres > 0 ? metres : MAXIMUM_SLANT_RANGE;
}

void FourCorners::setMaximumSlantStep(double metres) {
    _settings.slantStep = metres > 0 ? metres : MAXIMUM_SLANT_STEP;
}

void FourCorners::setMaximumLinearSearchSlantRange(double metres) {
    _settings.linearRange = metres > 0 ? metres : MAX_LINEAR_SEARCH_SLANT_RANGE;
}

void FourCorners::setMinimumLinearSearchSlantStep(double metres) {
    _settings.linearStep = metres > 0 ? metres : MIN_LINEAR_SEARCH_SLANT_STEP;
}

void FourCorners::setMaximumLinearSearchSlopeGradient(double gradient) {
    _settings.linearSlope = gradient >= 0 ? gradient : MAX_LINEAR_SEARCH_SLOPE_GRADIENT;
}

void FourCorners::setSlantIntersectBracket(double metres) {
    _settings.bracket = metres > 0 ? metres : SLANT_INTERSECT_BRACKET;
}

void FourCorners::setIntersectAGLPrecision(double metres) {
    _settings.precision = metres > 0 ? metres : INTERSECT_AGL_PRECISION;
}

void FourCorners::setShallowAngleSinThreshold(double sine) {
    _settings.shallowSine = isWithin(sine, 0, 1) ? sine : SHALLOW_ANGLE_SIN_THRESHOLD;
}

void FourCorners::setMaximumSlopeGradient(double gradient) {
    _settings.slope = gradient >= 0 ? gradient : MAX_SLOPE_GRADIENT;
}

void FourCorners::setMaximumElevation(double metres) {
    _settings.elevation = isWithin(metres, 0, MAX_ELEVATION) ? metres : MAX_ELEVATION;
}

void FourCorners::setMinimumAGLRatio(double ratio) {
    // Both ends are excluded, so 0 and 1 restore the default, as does NaN, for which both
    // comparisons are false.
    _settings.aglRatio = ratio > 0 && ratio < 1 ? ratio : MIN_AGL_RATIO;
}

void FourCorners::setMinimumAGLRelativeChange(double ratio) {
    _settings.aglChange = ratio > 0 && ratio < 1 ? ratio : MIN_AGL_RELATIVE_CHANGE;
}

}  // namespace quarnel::gis
