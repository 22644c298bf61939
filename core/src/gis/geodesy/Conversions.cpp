// The members of Geodesy that convert between coordinate systems.

#include <array>
#include <optional>

#include "core/src/gis/geodesy/GeotransWrapper.h"
#include "core/src/gis/geodesy/LocalFrame.h"
#include "quarnel/gis/Geodesy.h"

namespace quarnel::gis {
namespace {

using geotrans::attempt;

/// Callers convert many points about one origin, so each thread keeps its latest frame.
const LocalFrame& frameAt(const GeoCoordinate& origin) {
    // The reference returned points into this thread's storage. It stays good until the same
    // thread asks for a frame at another origin, so it must not be kept or handed to another
    // thread.
    thread_local std::optional<LocalFrame> frame;
    thread_local Point<double> frameOrigin;
    if (!frame || origin.getPoint(true) != frameOrigin) {
        // The origin is recorded after the frame has been built. If the conversion throws, the old
        // frame and its old origin still belong together.
        frame = LocalFrame(origin, geotrans::toECEF(origin));
        frameOrigin = origin.getPoint(true);
    }
    return *frame;
}

enum class Axes { Enu, Ned };
enum class Direction { ToEcef, FromEcef };

// Builds a 4 by 4 homogeneous matrix between ECEF and the local frame at `origin`, whose height is
// above the ellipsoid. Returns false when there is no frame or the matrix cannot be set up.
bool getTransform(Matrix<double>& transform, const GeoCoordinate& origin, Axes kind,
                  Direction direction) {
    const LocalFrame* frame = attempt(
        "convertENUtoECEF", "Failed to convert local Cartesian coordinates to geocentric: ", [&] {
            return &frameAt(origin);
        });
    // The code below fills the upper three rows and the last diagonal element, and relies on the
    // rest of the bottom row being zero.
    if (!frame || !transform.setToZeros(4, 4, Matrix<double>::REAL)) return false;

    // The order of the axes is the order of the local coordinates. NED swaps the first two axes of
    // ENU and turns the third over, so that it points down.
    const auto axes = kind == Axes::Enu ? std::array{frame->east, frame->north, frame->up}
                                        : std::array{frame->north, frame->east, frame->up * -1};
    if (direction == Direction::ToEcef) {
        // The columns are the local axes as seen in ECEF, and the last column is the frame's
        // origin. The local point (0, 0, 0) therefore maps to that origin.
        for (unsigned int i = 0; i < 3; ++i) transform.setColumn(axes[i], i);
        transform.setColumn(frame->origin, 3);
    } else {
        // The axes are perpendicular unit vectors, so the inverse rotation is the transpose and
        // they become rows. The last column takes off the origin's own projection on each axis,
        // which makes the frame's origin map to (0, 0, 0).
        for (unsigned int i = 0; i < 3; ++i) {
            transform(i, 0) = axes[i].getX();
            transform(i, 1) = axes[i].getY();
            transform(i, 2) = axes[i].getZ();
            transform(i, 3) = -axes[i].dot(frame->origin);
        }
    }
    transform(3, 3) = 1;
    return true;
}

}  // namespace

// Points, with heights above the ellipsoid

Point<double> Geodesy::convertEllipsoidGeodeticToECEF(const GeoCoordinate& point) {
    // The conversions in this group use no geoid or terrain and take the height as it stands.
    // `attempt` is given the operation's name and a message for the case that it fails.
    return attempt("convertGeodeticToECEF",
                   "Failed to convert geodetic coordinates to geocentric: ", [&] {
                       return geotrans::toECEF(point);
                   });
}

GeoCoordinate Geodesy::convertECEFtoEllipsoidGeodetic(const Point<double>& ecef) {
    return attempt("convertECEFtoEllipsoidGeodetic",
                   "Failed to convert geocentric coordinates to geodetic: ", [&] {
                       return geotrans::toGeodetic(ecef);
                   });
}

// Goes through ECEF: the point is converted there first and then expressed in the axes at
// `origin`. Both heights must be above the ellipsoid.
Point<double> Geodesy::convertEllipsoidGeodeticToENU(const GeoCoordinate& origin,
                                                     const GeoCoordinate& point) {
    return attempt("convertEllipsoidGeodeticToENU",
                   "Failed to convert geodetic coordinates to Cartesian: ", [&] {
                       return frameAt(origin).fromECEF(geotrans::toECEF(point));
                   });
}

GeoCoordinate Geodesy::convertENUtoEllipsoidGeodetic(const GeoCoordinate& origin,
                                                     const Point<double>& enu) {
    return attempt("convertENUtoEllipsoidGeodetic",
                   "Failed to convert ENU coordinates to Geodetic: ", [&] {
                       // The same route backwards, from the local axes to ECEF and from there to
                       // latitude, longitude and ellipsoid height.
                       return geotrans::toGeodetic(frameAt(origin).toECEF(enu));
                   });
}

Point<double> Geodesy::convertECEFtoEllipsoidENU(const GeoCoordinate& origin,
                                                 const Point<double>& ecef) {
    return attempt("convertECEFtoENU",
                   "Failed to convert geocentric coordinates to local Cartesian: ", [&] {
                       // Converting many points with an unchanged origin reuses the thread's
                       // frame, while alternating between two origins rebuilds it on every call.
                       return frameAt(origin).fromECEF(ecef);
                   });
}

Point<double> Geodesy::convertEllipsoidENUtoECEF(const GeoCoordinate& origin,
                                                 const Point<double>& enu) {
    return attempt("convertENUtoECEF",
                   "Failed to convert local Cartesian coordinates to geocentric: ", [&] {
                       return frameAt(origin).toECEF(enu);
                   });
}

// The NED variants have no arithmetic of their own. They reorder the axes before or after the ENU
// conversion, so the two families cannot drift apart.
Point<double> Geodesy::convertEllipsoidGeodeticToNED(const GeoCoordinate& origin,
                                                     const GeoCoordinate& point) {
    return convertENUtoNED(convertEllipsoidGeodeticToENU(origin, point));
}

GeoCoordinate Geodesy::convertNEDtoEllipsoidGeodetic(const GeoCoordinate& origin,
                                                     const Point<double>& ned) {
    return convertENUtoEllipsoidGeodetic(origin, convertNEDtoENU(ned));
}

Point<double> Geodesy::convertECEFtoEllipsoidNED(const GeoCoordinate& origin,
                                                 const Point<double>& ecef) {
    return convertENUtoNED(convertECEFtoEllipsoidENU(origin, ecef));
}

Point<double> Geodesy::convertEllipsoidNEDtoECEF(const GeoCoordinate& origin,
                                                 const Point<double>& ned) {
    return convertEllipsoidENUtoECEF(origin, convertNEDtoENU(ned));
}

Point<double> Geodesy::convertENUtoNED(const Point<double>& enu) {
    // East 3, north 4, up 5 becomes north 4, east 3, down -5. The swap is its own inverse, which
    // is why `convertNEDtoENU` has the same form.
    return {enu.getY(), enu.getX(), -enu.getZ()};
}

Point<double> Geodesy::convertNEDtoENU(const Point<double>& ned) {
    return {ned.getY(), ned.getX(), -ned.getZ()};
}

// Points, with heights in a datum

Point<double> Geodesy::convertGeodeticToECEF(const GeoCoordinate& point,
                                             VerticalDatumEnum datum) const {
    // Heights are brought to the ellipsoid before any geometry is done. `lifted` does not report a
    // failed geoid conversion, and neither do the point conversions built on it.
    return convertEllipsoidGeodeticToECEF(lifted(point, datum));
}

GeoCoordinate Geodesy::convertECEFtoGeodetic(const Point<double>& ecef,
                                             VerticalDatumEnum datum) const {
    // The height is shifted at the latitude and longitude just computed, so these have to be known
    // before the datum can be applied.
    return lowered(convertECEFtoEllipsoidGeodetic(ecef), datum);
}

Point<double> Geodesy::convertGeodeticToENU(const GeoCoordinate& origin, const GeoCoordinate& point,
                                            VerticalDatumEnum datum) const {
    // The two points are lifted separately because the geoid and the terrain can differ between
    // them. Subtracting their heights in the datum would miss that difference.
    return convertEllipsoidGeodeticToENU(lifted(origin, datum), lifted(point, datum));
}

GeoCoordinate Geodesy::convertENUtoGeodetic(const GeoCoordinate& origin, const Point<double>& enu,
                                            VerticalDatumEnum datum) const {
    // The origin is lifted where it stands, but the result is lowered at its own position, where
    // the geoid or the terrain may have another height.
    return lowered(convertENUtoEllipsoidGeodetic(lifted(origin, datum), enu), datum);
}

Point<double> Geodesy::convertGeodeticToNED(const GeoCoordinate& origin, const GeoCoordinate& point,
                                            VerticalDatumEnum datum) const {
    return convertENUtoNED(convertGeodeticToENU(origin, point, datum));
}

GeoCoordinate Geodesy::convertNEDtoGeodetic(const GeoCoordinate& origin, const Point<double>& ned,
                                            VerticalDatumEnum datum) const {
    return convertENUtoGeodetic(origin, convertNEDtoENU(ned), datum);
}

Point<double> Geodesy::convertECEFtoENU(const GeoCoordinate& origin, const Point<double>& ecef,
                                        VerticalDatumEnum datum) const {
    // ECEF coordinates have no vertical datum, so `datum` applies to the origin alone.
    return convertECEFtoEllipsoidENU(lifted(origin, datum), ecef);
}

Point<double> Geodesy::convertENUtoECEF(const GeoCoordinate& origin, const Point<double>& enu,
                                        VerticalDatumEnum datum) const {
    return convertEllipsoidENUtoECEF(lifted(origin, datum), enu);
}

Point<double> Geodesy::convertECEFtoNED(const GeoCoordinate& origin, const Point<double>& ecef,
                                        VerticalDatumEnum datum) const {
    return convertECEFtoEllipsoidNED(lifted(origin, datum), ecef);
}

Point<double> Geodesy::convertNEDtoECEF(const GeoCoordinate& origin, const Point<double>& ned,
                                        VerticalDatumEnum datum) const {
    return convertEllipsoidNEDtoECEF(lifted(origin, datum), ned);
}

// Grids

UTMCoordinate Geodesy::convertGeodeticToUTM(const GeoCoordinate& point) {
    // The grid conversions take no datum and shift no heights.
    return attempt("convertGeodeticToUTM", "Failed to convert Geodetic coordinates to UTM: ", [&] {
        return geotrans::toUTM(point);
    });
}

GeoCoordinate Geodesy::convertUTMtoGeodetic(const UTMCoordinate& utm) {
    return attempt("convertUTMtoGeodetic", "Failed to convert UTM coordinates to Geodetic: ", [&] {
        // `toGeodetic` is overloaded for ECEF, UTM and MGRS; the type of the argument picks the
        // conversion.
        return geotrans::toGeodetic(utm);
    });
}

MGRSCoordinate Geodesy::convertGeodeticToMGRS(const GeoCoordinate& point) {
    return attempt("convertGeodeticToMGRS", "Failed to convert Geodetic coordinates to MGRS: ",
                   [&] { return geotrans::toMGRS(point); });
}

GeoCoordinate Geodesy::convertMGRStoGeodetic(const MGRSCoordinate& mgrs) {
    return attempt("convertMGRStoGeodetic", "Failed to convert MGRS coordinates to Geodetic: ",
                   [&] { return geotrans::toGeodetic(mgrs); });
}

MGRSCoordinate Geodesy::convertUTMtoMGRS(const UTMCoordinate& utm) {
    return attempt("convertUTMtoMGRS", "Failed to convert UTM coordinates to MGRS: ", [&] {
        // Goes straight from one grid to the other, without a geodetic step here.
        return geotrans::toMGRS(utm);
    });
}

UTMCoordinate Geodesy::convertMGRStoUTM(const MGRSCoordinate& mgrs) {
    return attempt("convertMGRStoUTM", "Failed to convert MGRS coordinates to UTM: ", [&] {
        return geotrans::toUTM(mgrs);
    });
}

// Transforms

bool Geodesy::getTransformEllipsoidENUtoECEF(Matrix<double>& transform,
                                             const GeoCoordinate& origin) {
    // The transform for one origin can be applied to many points, in place of a call of the
    // matching point conversion for each.
    return getTransform(transform, origin, Axes::Enu, Direction::ToEcef);
}

bool Geodesy::getTransformECEFtoEllipsoidENU(Matrix<double>& transform,
                                             const GeoCoordinate& origin) {
    return getTransform(transform, origin, Axes::Enu, Direction::FromEcef);
}

bool Geodesy::getTransformEllipsoidNEDtoECEF(Matrix<double>& transform,
                                             const GeoCoordinate& origin) {
    return getTransform(transform, origin, Axes::Ned, Direction::ToEcef);
}

bool Geodesy::getTransformECEFtoEllipsoidNED(Matrix<double>& transform,
                                             const GeoCoordinate& origin) {
    return getTransform(transform, origin, Axes::Ned, Direction::FromEcef);
}

bool Geodesy::getTransformENUtoECEF(Matrix<double>& transform, const GeoCoordinate& origin,
                                    VerticalDatumEnum datum) const {
    // `lift` changes its argument, so it works on a copy and the caller's origin keeps its height.
    GeoCoordinate place = origin;
    // Unlike the point conversions, the transforms report a failed lift. The matrix is then left
    // as the caller passed it.
    return lift(place, datum) && getTransformEllipsoidENUtoECEF(transform, place);
}

bool Geodesy::getTransformECEFtoENU(Matrix<double>& transform, const GeoCoordinate& origin,
                                    VerticalDatumEnum datum) const {
    GeoCoordinate place = origin;
    return lift(place, datum) && getTransformECEFtoEllipsoidENU(transform, place);
}

bool Geodesy::getTransformNEDtoECEF(Matrix<double>& transform, const GeoCoordinate& origin,
                                    VerticalDatumEnum datum) const {
    // The datum affects only where the frame's origin lies in height. The choice of NED is made in
    // the ellipsoid version called below.
    GeoCoordinate place = origin;
    return lift(place, datum) && getTransformEllipsoidNEDtoECEF(transform, place);
}

bool Geodesy::getTransformECEFtoNED(Matrix<double>& transform, const GeoCoordinate& origin,
                                    VerticalDatumEnum datum) const {
    GeoCoordinate place = origin;
    // This maps ECEF to local coordinates, so the lifted origin ends up at zero on all three axes.
    return lift(place, datum) && getTransformECEFtoEllipsoidNED(transform, place);
}

}  // namespace quarnel::gis
