/*
 * Follows one ray from the camera until its height above the ground is close to zero. With an
 * elevation model, run() marches along the ray and then bisects; without one, it starts from a
 * flat-ground guess, or marches first if the ray is shallow. The searches share _previous,
 * _current and _step, which advance() moves together, and they derive the next step from how the
 * height changed over the last one. The state starts at the camera, so an object serves for one
 * run() only, and refine() may follow only a successful search.
 */
#include "core/src/gis/footprint/RaySearch.h"

#include "core/src/gis/coordinates/Angles.h"
#include "core/src/gis/geodesy/Earth.h"

namespace quarnel::gis {
namespace {

// Rise over run. It is a lower bound on the slope that findFirstSlope() allows for, so a small
// linearSlope setting cannot lengthen its steps.
constexpr double kSteepestTerrain = 3;  // 72 degrees

}  // namespace

// Keeps references to the settings and camera of the footprint, which must therefore outlive the
// search.
FourCorners::RaySearch::RaySearch(const FourCorners& footprint, const Point<double>& ray)
    : _settings(footprint._settings),
      _camera(footprint._camera),
      _earth(earthOf(footprint._geodesy)),
      _datum(footprint._datum),
      _ray(ray),
      _previous(cameraProbe()),
      _current(_previous) {}

FourCorners::PositionStruct FourCorners::RaySearch::run() {
    const bool found = search();
    if (found) refine();
    // On a miss the location is just the last probe and the range is the limit, but the angle
    // still holds, as it depends on the ray alone: a down component of 0.5 gives 30 degrees.
    return {.valid = found,
            .location = _current.location,
            .slantRange = found ? _current.range : _settings.slantRange,
            .lookdownAngle = toDegrees(clampedAsin(_ray.getZ()))};
}

bool FourCorners::RaySearch::search() {
    if (_earth.usingDEM()) return findFirstSlope();  // also above the horizon, where mountains are
    const double down = _ray.getZ();
    if (!(down > _camera.horizonSine)) return false;
    if (down >= _settings.shallowSine) {
        // Exact for flat ground: from a height of 1000 m, a down component of 0.5 gives 2000 m.
        _current = probe(std::min(_camera.heightAboveGround / down, _settings.slantRange));
        return converge();
    }
    // Further on, a ray that passes through the ground rises out of it again.
    const double lowestPoint = down * Geodesy::getNormal(_camera.origin.getLatitude());
    // On a sphere the ray is lowest at about radius times down: 6378000 m and 0.01 give 63780 m.
    // If it is still above the ground there, it misses.
    if (probe(std::min(_settings.slantRange, lowestPoint)).height > _settings.precision)
        return false;
    const AlgorithmResultEnum result = linearSearch();
    // Not found means that the march ended above the ground, and converge() goes on from its last
    // probe. A failure is final.
    return result == SEARCH_NOT_FOUND ? converge() : result == SEARCH_FOUND;
}

// The searches below may step over a hill. This marches in steps so short that no slope is passed,
// but for the tip of a crest in which the ray stays for less than the bracket.
bool FourCorners::RaySearch::findFirstSlope() {
    const double rate = closingRate(std::max(_settings.linearSlope, kSteepestTerrain));
    if (!(rate > 0)) return false;  // It climbs faster than any slope.
    while (_current.range < _settings.slantRange) {
        // At a height of 300 m a level ray has a rate of 3, so terrain cannot reach it within 100
        // m.
        const double safeStep = _current.height / rate;
        const double rest = _settings.slantRange - _current.range;
        // The bracket keeps the march moving when the height is nearly zero, and the rest makes
        // the last probe fall on the range limit.
        if (!advance(std::min(std::max(safeStep, _settings.bracket), rest))) return false;
        if (_current.height <= _settings.precision) return binarySearch();
    }
    return false;
}

// Marches in steps so short that terrain rising at the steepest expected slope is not passed.
FourCorners::RaySearch::AlgorithmResultEnum FourCorners::RaySearch::linearSearch() {
    if (_settings.linearRange <= _settings.linearStep) return SEARCH_NOT_FOUND;
    const double rate = closingRate(_settings.linearSlope);
    const auto safeStep = [&] { return _current.height / rate + _settings.linearStep; };

    // Only the first step grows with the height in excess of the elevation setting: 1000 m at a
    // down component of 0.05 adds 50 m.
    double step = safeStep() + std::max((_current.height - _settings.elevation) * _ray.getZ(), 0.0);
    for (; _current.range + step < _settings.linearRange; step = safeStep()) {
        if (!advance(step)) return SEARCH_FAILED;
        if (std::abs(_current.height) <= _settings.precision) return SEARCH_FOUND;
        if (_current.height < 0) return binarySearch() ? SEARCH_FOUND : SEARCH_FAILED;
    }
    return SEARCH_NOT_FOUND;
}

// Scales each step by the share of the height that the last one left, and turns to the secant
// method, and then to bisection, when that closes in too slowly.
bool FourCorners::RaySearch::converge() {
    // Measures the first step from the camera, whatever probes led to the starting point.
    _previous = cameraProbe();
    _step = _current.range;
    if (!isPlausibleStep()) return false;

    bool useSecant = false;
    for (int i = 0; i < _settings.iterations && !isOutOfRange(); ++i) {
        if (settle()) return true;
        // The steps have led back to the camera or behind it, so the guess was of no use.
        if (_current.range <= 0) return searchWholeRange();

        const double share = _current.height / _previous.height;
        if (std::abs(share) > _settings.aglRatio) {
            if (hasCrossedGround()) return binarySearch();
            if (useSecant && isLargeStep()) return searchWholeRange();
            useSecant = true;
        }

        // With a share near 1 the secant's divisor nears 0, so it creeps on in the same direction
        // instead.
        double step = _step > 0 ? _settings.linearStep : -_settings.linearStep;
        if (std::abs(share - 1) >= _settings.aglChange) {
            // If 2000 m brought the height from 1000 to 100 m, the share is 0.1: scaling gives 200
            // m, the secant 222 m.
            step = useSecant ? _step / (1 / share - 1) : _step * share;
            step = std::clamp(step, -_settings.slantStep, _settings.slantStep);
        }
        if (!advance(step)) return false;
    }
    return false;
}

bool FourCorners::RaySearch::binarySearch() {
    for (int i = 0; i < _settings.iterations && !isOutOfRange(); ++i) {
        if (settle()) return true;
        // Forward when above the ground, back when below: after a step of 80 m that ended
        // underground, 40 m back.
        if (!advance(std::copysign(_step / 2, _current.height))) return false;
    }
    return false;
}

bool FourCorners::RaySearch::searchWholeRange() {
    _current = cameraProbe();
    // Being underground at the far end proves that there is a crossing to bisect.
    return advance(_settings.slantRange) && _current.height < 0 && binarySearch();
}

double FourCorners::RaySearch::closingRate(double slope) const {
    const double down = _ray.getZ();
    // Level travel times slope, plus descent: for slope 3, a down component of 0.6 gives 0.8 * 3 +
    // 0.6 = 3, and -0.96 gives -0.12, which never closes in.
    return std::sqrt(1 - down * down) * slope + down;
}

FourCorners::RaySearch::Probe FourCorners::RaySearch::probe(double range) const {
    GeoCoordinate location =
        Geodesy::convertNEDtoEllipsoidGeodetic(_camera.ellipsoidOrigin, _ray * range);
    if (!location.isAltitudeSet() || !_earth.convertHeight(location, Geodesy::ELLIPSOID, _datum)) {
        // The NaN height makes isPlausibleStep() false, which ends the search.
        return {range, NAN, {}};
    }
    return {range, _earth.getHeight(location, _datum, Geodesy::AGL), location};
}

FourCorners::RaySearch::Probe FourCorners::RaySearch::cameraProbe() const {
    return {0, _camera.heightAboveGround, _camera.origin};
}

bool FourCorners::RaySearch::advance(double step) {
    _step = step;
    _previous = _current;
    _current = probe(_previous.range + step);
    return isPlausibleStep();
}

bool FourCorners::RaySearch::isPlausibleStep() const {
    const double change = std::abs(_current.height - _previous.height);
    return std::isfinite(change) && (!isLargeStep() || change < std::abs(_step) * _settings.slope);
}

bool FourCorners::RaySearch::isLargeStep() const {
    // The second test catches a jump within a short step. Such a step then always fails
    // isPlausibleStep(), since its height change exceeds what its length allows.
    return std::abs(_step) >= _settings.bracket ||
           std::abs(_current.height - _previous.height) >= _settings.bracket * _settings.slope;
}

bool FourCorners::RaySearch::hasCrossedGround() const {
    // After a backward step the current probe is the nearer one. Coming up out of the ground does
    // not count as a hit.
    const Probe& nearer = _step > 0 ? _previous : _current;
    const Probe& farther = _step > 0 ? _current : _previous;
    return nearer.height > 0 && farther.height < 0;
}

bool FourCorners::RaySearch::isOutOfRange() const {
    // Underground beyond the limit is not out of range, because the crossing may lie nearer.
    return _current.range >= _settings.slantRange && _current.height > 0;
}

bool FourCorners::RaySearch::settle() {
    if (std::abs(_current.height) <= _settings.precision) return true;
    if (std::abs(_step) > _settings.bracket || !hasCrossedGround()) return false;
    // Interpolates between the two probes: a step of 4 m from height 3 to -1 gives -1, so it goes
    // back 1 m.
    return advance(-_step * _current.height / (_current.height - _previous.height));
}

// The height that is left would move neighbouring pixels apart, or together. These are steps of the
// secant method.
void FourCorners::RaySearch::refine() {
    constexpr int kSteps = 2;
    const double longestStep = _earth.usingDEM() ? _settings.bracket : _settings.slantRange;
    for (int i = 0; i < kSteps && _current.height != 0; ++i) {
        const Probe last = _current;
        const double step = _step * _current.height / (_previous.height - _current.height);
        // Written this way to stop on NaN too. Equal heights make the step infinite, which also
        // ends here.
        if (!(std::abs(step) <= longestStep)) return;
        if (!advance(step) || !(std::abs(_current.height) < std::abs(last.height))) {
            // advance() has already moved, so a step that brought no gain must be undone.
            _current = last;
            return;
        }
    }
}

}  // namespace quarnel::gis
