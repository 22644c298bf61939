// The members of FourCorners that read a footprint.

#include "core/src/gis/coordinates/Angles.h"
#include "core/src/gis/footprint/ImagePoints.h"
#include "core/src/gis/footprint/Quadrilateral.h"
#include "core/src/gis/geodesy/Earth.h"

namespace quarnel::gis {

bool FourCorners::isValid(PositionEnum position) const {
    return static_cast<std::size_t>(position) < _positions.size() && _positions[position].valid;
}

bool FourCorners::isValid(EdgeEnum edge) const {
    double length = 0;
    return getEdgeLength(length, edge);
}

bool FourCorners::areAllPositionsValid() const {
    // The centre counts as well as the corners, so a footprint without it fails the shape tests
    // below.
    return std::ranges::all_of(_positions, &PositionStruct::valid);
}

bool FourCorners::getLocation(GeoCoordinate& location, PositionEnum position) const {
    if (!isValid(position)) return false;
    location = _positions[position].location;
    return true;
}

bool FourCorners::getLatitude(double& radians, PositionEnum position) const {
    if (!isValid(position)) return false;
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
    // Must come before the array is read, since it also rejects a position outside the array.
    if (!isValid(position)) return false;
    range = _positions[position].slantRange;
    return true;
}

bool FourCorners::getLookdownAngle(double& angle, PositionEnum position) const {
    if (!isValid(position)) return false;
    angle = _positions[position].lookdownAngle;
    return true;
}

bool FourCorners::getEdgeLength(double& length, EdgeEnum edge) const {
    if (static_cast<std::size_t>(edge) >= _edges.size()) return false;
    // Set before the verdict is known: an invalid edge returns false and still overwrites length.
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
    for (const ImagePoint& point : kImagePoints) {
        // A position that is not valid leaves the old value in the metadata, and the result is
        // still true.
        if (isValid(point.position)) (metadata.*point.set)(_positions[point.position].location);
    }
    return true;
}

bool FourCorners::imageToGround(GeoCoordinate& ground, const Size& imageSize,
                                const Point<double>& pixel) const {
    // A zero size would divide by zero below, and a camera that is not known has no ray to cast.
    if (!_camera.isKnown() || imageSize.getWidth() == 0 || imageSize.getHeight() == 0) return false;
    const PositionStruct hit = cast(2 * pixel.getX() / imageSize.getWidth() - 1,
                                    2 * pixel.getY() / imageSize.getHeight() - 1);
    // On a miss the caller's ground keeps its value.
    if (hit.valid) ground = hit.location;
    return hit.valid;
}

bool FourCorners::imageToGround(GeoCoordinate& ground, const Size& imageSize,
                                const Point<int>& pixel) const {
    // The half moves from the pixel's corner to its centre: in a width of 4, pixel 1 becomes 1.5
    // and maps to -0.25.
    return imageToGround(ground, imageSize, Point<double>(pixel.getX() + 0.5, pixel.getY() + 0.5));
}

std::vector<GeoCoordinate> FourCorners::getCorners() const {
    // Clockwise in the image from the upper left. This order decides which way isConvex() says the
    // corners turn.
    return {_positions[UPPER_LEFT].location, _positions[UPPER_RIGHT].location,
            _positions[LOWER_RIGHT].location, _positions[LOWER_LEFT].location};
}

bool FourCorners::isConvex(bool& clockwise) const {
    // Validity is tested first because getCorners() also returns the locations of invalid
    // positions. clockwise may be written even when the result is false, as it is set from the
    // first turn alone.
    return areAllPositionsValid() && Quadrilateral::ofFootprint(getCorners()).isConvex(clockwise);
}

bool FourCorners::contains(const GeoCoordinate& point) const {
    // Beyond 60 degrees of latitude ofFootprint() works in a plane that touches the pole, as
    // longitudes bunch up there.
    return areAllPositionsValid() && Quadrilateral::ofFootprint(getCorners()).contains(point);
}

bool FourCorners::isConvex(bool& clockwise, const std::vector<GeoCoordinate>& corners) {
    // The size is tested first, as Quadrilateral reads four corners without a check of its own.
    return corners.size() >= 4 && Quadrilateral(corners, 0).isConvex(clockwise);
}

bool FourCorners::contains(const std::vector<GeoCoordinate>& corners, const GeoCoordinate& point) {
    return corners.size() >= 4 && Quadrilateral(corners, 0).contains(point);
}

}  // namespace quarnel::gis
