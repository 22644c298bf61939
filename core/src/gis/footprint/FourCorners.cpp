/*
 * Keeps the limits that steer the ray search and answers questions about a footprint that has been
 * computed before. A setter replaces an unusable value with its default and writes only to
 * _settings, so positions already stored stay as they are. The queries read _positions and _edges
 * and report through their result whether there was anything valid to read. imageToGround() casts
 * a new ray from the camera instead, and the shape tests pass the corners on to Quadrilateral.
 */
#include "quarnel/gis/FourCorners.h"

#include "core/src/gis/coordinates/Angles.h"
#include "core/src/gis/footprint/ImagePoints.h"
#include "core/src/gis/footprint/Quadrilateral.h"
#include "core/src/gis/geodesy/Earth.h"

namespace quarnel::gis {

void FourCorners::setMaximumIterations(int count) {
    // Zero is accepted, and then converge() and binarySearch() do not enter their loops and find
    // nothing.
    _settings.iterations = count >= 0 ? count : static_cast<int>(MAXIMUM_ITERATIONS);
}

void FourCorners::setMaximumSlantRange(double metres) {
    // NaN fails the comparison too, so it also selects the default.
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
    _settings.aglRatio = ratio > 0 && ratio < 1 ? ratio : MIN_AGL_RATIO;
}

void FourCorners::setMinimumAGLRelativeChange(double ratio) {
    _settings.aglChange = ratio > 0 && ratio < 1 ? ratio : MIN_AGL_RELATIVE_CHANGE;
}

bool FourCorners::isValid(PositionEnum position) const {
    // The cast turns a negative value into a huge one, so a single comparison guards both ends of
    // the array before it is indexed.
    return static_cast<std::size_t>(position) < _positions.size() && _positions[position].valid;
}

bool FourCorners::isValid(EdgeEnum edge) const {
    double length = 0;
    return getEdgeLength(length, edge);
}

bool FourCorners::areAllPositionsValid() const {
    return std::ranges::all_of(_positions, &PositionStruct::valid);
}

bool FourCorners::getLocation(GeoCoordinate& location, PositionEnum position) const {
    if (!isValid(position)) return false;
    location = _positions[position].location;
    return true;
}

bool FourCorners::getLatitude(double& radians, PositionEnum position) const {
    if (!isValid(position)) return false;
    // GeoCoordinate holds degrees, while this getter hands out radians.
    radians = toRadians(_positions[position].location.getLatitude());
    return true;
}

bool FourCorners::getLongitude(double& radians, PositionEnum position) const {
    if (!isValid(position)) return false;
    radians = toRadians(_positions[position].location.getLongitude());
    return true;
}

bool FourCorners::getAltitude(double& altitude, PositionEnum position) const {
    if (!isValid(position)) return false;
    altitude = _positions[position].location.getAltitude();
    return true;
}

bool FourCorners::getSlantRange(double& range, PositionEnum position) const {
    // A position can be valid and still have no range to report: isSeen() must hold as well.
    if (!isValid(position) || !_positions[position].isSeen()) return false;
    range = _positions[position].slantRange;
    return true;
}

bool FourCorners::getLookdownAngle(double& angle, PositionEnum position) const {
    if (!isValid(position) || !_positions[position].isSeen()) return false;
    angle = _positions[position].lookdownAngle;
    return true;
}

bool FourCorners::getEdgeLength(double& length, EdgeEnum edge) const {
    if (static_cast<std::size_t>(edge) >= _edges.size()) return false;
    // Written even for an invalid edge, so the result must be checked before the length is used.
    length = _edges[edge].length;
    return _edges[edge].valid;
}

bool FourCorners::getDistance(double& distance, PositionEnum a, PositionEnum b) const {
    if (!isValid(a) || !isValid(b)) return false;
    distance =
        earthOf(_geodesy).getDistance(_positions[a].location, _positions[b].location, _datum);
    return true;
}

bool FourCorners::get(CameraMetadata& metadata) const {
    if (!_initialized) return false;
    // The stored heights refer to _datum, but go out in the datum that the metadata already
    // declares for its frame centre.
    const Geodesy::VerticalDatumEnum datum = metadata.getFrameCenterVerticalDatum();
    for (const ImagePoint& point : kImagePoints) {
        if (!isValid(point.position)) continue;
        const GeoCoordinate& ground = _positions[point.position].location;
        (metadata.*point.set)(earthOf(_geodesy).convertHeight(ground, _datum, datum));
    }
    return true;
}

bool FourCorners::imageToGround(GeoCoordinate& ground, const Size& imageSize,
                                const Point<double>& pixel) const {
    if (!_camera.isKnown() || imageSize.getWidth() == 0 || imageSize.getHeight() == 0) return false;
    // Maps pixels to the -1 to 1 scale of ImagePoint: in a width of 640, 0 gives -1, 320 gives 0
    // and 640 gives 1.
    const PositionStruct hit = cast(2 * pixel.getX() / imageSize.getWidth() - 1,
                                    2 * pixel.getY() / imageSize.getHeight() - 1);
    if (hit.valid) ground = hit.location;
    return hit.valid;
}

bool FourCorners::imageToGround(GeoCoordinate& ground, const Size& imageSize,
                                const Point<int>& pixel) const {
    // A whole pixel stands for its centre: in a width of 2, pixels 0 and 1 become 0.5 and 1.5,
    // which map to -0.5 and 0.5.
    return imageToGround(ground, imageSize, Point<double>(pixel.getX() + 0.5, pixel.getY() + 0.5));
}

std::vector<GeoCoordinate> FourCorners::getCorners() const {
    // Goes round the perimeter, as Quadrilateral takes neighbours in the list for neighbours in
    // the shape. Validity is left to the caller.
    return {_positions[UPPER_LEFT].location, _positions[UPPER_RIGHT].location,
            _positions[LOWER_RIGHT].location, _positions[LOWER_LEFT].location};
}

bool FourCorners::isConvex(bool& clockwise) const {
    return areAllPositionsValid() && Quadrilateral::ofFootprint(getCorners()).isConvex(clockwise);
}

bool FourCorners::contains(const GeoCoordinate& point) const {
    return areAllPositionsValid() && Quadrilateral::ofFootprint(getCorners()).contains(point);
}

bool FourCorners::isConvex(bool& clockwise, const std::vector<GeoCoordinate>& corners) {
    // Only the first four corners are used. Longitudes 179 and -179 span 358, which is over 180,
    // so Quadrilateral measures them from the first corner, where they lie 2 degrees apart.
    return corners.size() >= 4 && Quadrilateral(corners).isConvex(clockwise);
}

bool FourCorners::contains(const std::vector<GeoCoordinate>& corners, const GeoCoordinate& point) {
    // A point on an edge counts as inside, while a shape that is not convex contains nothing.
    return corners.size() >= 4 && Quadrilateral(corners).contains(point);
}

}  // namespace quarnel::gis
