// The lengths, distances and arcs of Geodesy.

#include "core/src/gis/coordinates/Angles.h"
#include "core/src/gis/geodesy/Wgs84.h"
#include "quarnel/gis/Geodesy.h"

namespace quarnel::gis {
namespace {

/// The curve in which the plane through two points and the Earth's centre cuts the ellipsoid.
class GreatEllipse {
public:
    // Only the directions from the Earth's centre matter, so both ends are scaled to unit length.
    // The heading is at right angles to the start, in the plane and towards the end. It has no
    // length if the two directions are equal or opposite, since they then fix no single plane;
    // whether it can be normalized decides if the curve exists.
    GreatEllipse(const GeoCoordinate& from, const GeoCoordinate& to)
        : _start(Geodesy::convertEllipsoidGeodeticToECEF(from)) {
        Point<double> end = Geodesy::convertEllipsoidGeodeticToECEF(to);
        _start.normalize();
        end.normalize();
        const Point<double> axis = _start.cross(end);
        // atan2 stays accurate for tiny angles and for those near 180 degrees, where acos of the
        // dot product would not.
        _angle = std::atan2(axis.getLength(), _start.dot(end));
        _heading = axis.cross(_start);
        _exists = _heading.normalize();
    }

    bool exists() const { return _exists; }

    // Fractions divide the angle at the Earth's centre, not the length along the curve; 0 gives
    // the start and 1 the end.
    GeoCoordinate at(double fraction) const {
        const double angle = _angle * fraction;
        const Point<double> direction = _start * std::cos(angle) + _heading * std::sin(angle);
        // Scales the direction so that it meets the ellipsoid's equation.
        const double toSurface = 1 / std::hypot(direction.getX() / wgs84::kSemiMajorAxis,
                                                direction.getY() / wgs84::kSemiMajorAxis,
                                                direction.getZ() / wgs84::kSemiMinorAxis);
        GeoCoordinate point = Geodesy::convertECEFtoEllipsoidGeodetic(direction * toSurface);
        point.setAltitude(0);
        return point;
    }

private:
    Point<double> _start;
    Point<double> _heading;
    double _angle;
    bool _exists;
};

}  // namespace

double Geodesy::getNormal(double latitude) {
    const double sine = std::sin(toRadians(latitude));
    return wgs84::kSemiMajorAxis / std::sqrt(1 - wgs84::kEccentricitySquared * sine * sine);
}

// Gives 110,574.307 at the equator and 111,693.951 at a pole, since the flattened ellipsoid curves
// less there.
double Geodesy::getLatitudeDegreeLength(double latitude) {
    const double phi = toRadians(latitude);
    return 111'132.954 - 559.822 * std::cos(2 * phi) + 1.175 * std::cos(4 * phi);
}

// The radius of the parallel times one degree in radians, which shrinks to about zero at the
// poles.
double Geodesy::getLongitudeDegreeLength(double latitude) {
    return getNormal(latitude) * std::cos(toRadians(latitude)) / Math::DEGREES_IN_RADIAN;
}

double Geodesy::getEquatorToPoleMeridianLength() {
    return 10'001'965.729;
}

double Geodesy::getEquatorialCircumference() {
    return Math::TWO_PI * wgs84::kSemiMajorAxis;
}

// Signed: southern latitudes give negative lengths. At 90 degrees the sine terms vanish, and the
// result matches getEquatorToPoleMeridianLength to within a millimetre.
double Geodesy::getMeridianArcLength(double latitude) {
    const double phi = toRadians(latitude);
    return 6'367'449.146 * phi - 16'038.509 * std::sin(2 * phi) + 16.833 * std::sin(4 * phi) -
           0.022 * std::sin(6 * phi) + 0.00003 * std::sin(8 * phi);
}

// The straight chord through space, not a length along the surface.
double Geodesy::getEllipsoidDistance(const GeoCoordinate& a, const GeoCoordinate& b) {
    return (convertEllipsoidGeodeticToECEF(a) - convertEllipsoidGeodeticToECEF(b)).getLength();
}

double Geodesy::getDistance(const GeoCoordinate& a, const GeoCoordinate& b,
                            VerticalDatumEnum datum) const {
    return getEllipsoidDistance(lifted(a, datum), lifted(b, datum));
}

double Geodesy::getDistance(double latitude1, double longitude1, double altitude1, double latitude2,
                            double longitude2, double altitude2, VerticalDatumEnum datum) const {
    return getDistance({latitude1, longitude1, altitude1}, {latitude2, longitude2, altitude2},
                       datum);
}

GeoCoordinate Geodesy::getEllipsoidArcPoint(const GeoCoordinate& from, const GeoCoordinate& to,
                                            double fraction) {
    if (const GreatEllipse arc(from, to); arc.exists()) return arc.at(fraction);
    // Without a curve, the answer is the start at altitude 0, whatever the fraction.
    GeoCoordinate point = from;
    point.setAltitude(0);
    return point;
}

void Geodesy::getEllipsoidArcPoints(std::vector<GeoCoordinate>& points, const GeoCoordinate& from,
                                    const GeoCoordinate& to, int count) {
    const GreatEllipse arc(from, to);
    if (!arc.exists()) return;
    // Both ends are left out: a count of 3 gives the fractions 0.25, 0.5 and 0.75. The points are
    // appended to those already there.
    for (int i = 0; i < count; ++i) points.push_back(arc.at((i + 1.0) / (count + 1.0)));
}

}  // namespace quarnel::gis
