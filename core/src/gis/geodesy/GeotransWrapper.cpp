#include "core/src/gis/geodesy/GeotransWrapper.h"

#include <CartesianCoordinates.h>
#include <Geocentric.h>
#include <GeodeticCoordinates.h>
#include <MGRS.h>
#include <MGRSorUSNGCoordinates.h>
#include <UTM.h>
#include <UTMCoordinates.h>

#include <memory>

#include "core/src/gis/coordinates/Angles.h"
#include "core/src/gis/geodesy/Wgs84.h"

namespace quarnel::gis::geotrans {
namespace {

namespace ccs = MSP::CCS;
using Type = ccs::CoordinateType;

char wgs84Code[] = "WE";

// The converters change their own state as they work, so each thread has its own.

ccs::Geocentric& geocentricConverter() {
    thread_local ccs::Geocentric converter(wgs84::kSemiMajorAxis, wgs84::kFlattening);
    return converter;
}

ccs::UTM& utmConverter() {
    thread_local ccs::UTM converter(wgs84::kSemiMajorAxis, wgs84::kFlattening, wgs84Code);
    return converter;
}

ccs::MGRS& mgrsConverter() {
    thread_local ccs::MGRS converter(wgs84::kSemiMajorAxis, wgs84::kFlattening, wgs84Code);
    return converter;
}

/// The range checks of GEOTRANS let NaN through.
double finite(double value) {
    if (!std::isfinite(value)) throw ccs::CoordinateConversionException("Value is not finite");
    return value;
}

ccs::GeodeticCoordinates toTuple(const GeoCoordinate& point, double height = 0) {
    return {Type::geodetic, toRadians(finite(point.getLongitude())), toRadians(point.getLatitude()),
            finite(height)};
}

ccs::UTMCoordinates toTuple(const UTMCoordinate& utm) {
    return {Type::universalTransverseMercator, utm.getZone(), utm.getHemisphere(), utm.getEasting(),
            utm.getNorthing()};
}

/// GEOTRANS copies the text into a fixed array and scans it without bounds, so it is given only
/// complete references.
ccs::MGRSorUSNGCoordinates toTuple(const MGRSCoordinate& mgrs) {
    if (mgrs.getPrecision() == MGRSCoordinate::NO_PRECISION) {
        throw ccs::CoordinateConversionException("Invalid MGRS String");
    }
    return {Type::militaryGridReferenceSystem, mgrs.get().c_str()};
}

// Each of these takes over a result that GEOTRANS allocated.

GeoCoordinate adopt(ccs::GeodeticCoordinates* result, bool useHeight = false) {
    const std::unique_ptr<ccs::GeodeticCoordinates> owner(result);
    const double latitude = std::clamp(toDegrees(finite(result->latitude())), -90.0, 90.0);
    return {Point<double>(toDegrees(result->longitude()), latitude, result->height()), useHeight};
}

Point<double> adopt(ccs::CartesianCoordinates* result) {
    const std::unique_ptr<ccs::CartesianCoordinates> owner(result);
    return {result->x(), result->y(), result->z()};
}

UTMCoordinate adopt(ccs::UTMCoordinates* result) {
    const std::unique_ptr<ccs::UTMCoordinates> owner(result);
    return {result->zone(), result->hemisphere(), result->easting(), result->northing()};
}

MGRSCoordinate adopt(ccs::MGRSorUSNGCoordinates* result) {
    const std::unique_ptr<ccs::MGRSorUSNGCoordinates> owner(result);
    return MGRSCoordinate(result->MGRSString());
}

}  // namespace

Point<double> toECEF(const GeoCoordinate& point) {
    const auto tuple = toTuple(point, point.getAltitude());
    return adopt(geocentricConverter().convertFromGeodetic(&tuple));
}

GeoCoordinate toGeodetic(const Point<double>& ecef) {
    ccs::CartesianCoordinates tuple(Type::geocentric, finite(ecef.getX()), finite(ecef.getY()),
                                    finite(ecef.getZ()));
    return adopt(geocentricConverter().convertToGeodetic(&tuple), true);
}

GeoCoordinate toGeodetic(const UTMCoordinate& utm) {
    auto tuple = toTuple(utm);
    return adopt(utmConverter().convertToGeodetic(&tuple));
}

GeoCoordinate toGeodetic(const MGRSCoordinate& mgrs) {
    auto tuple = toTuple(mgrs);
    return adopt(mgrsConverter().convertToGeodetic(&tuple));
}

UTMCoordinate toUTM(const GeoCoordinate& point) {
    auto tuple = toTuple(point);
    return adopt(utmConverter().convertFromGeodetic(&tuple));
}

UTMCoordinate toUTM(const MGRSCoordinate& mgrs) {
    auto tuple = toTuple(mgrs);
    return adopt(mgrsConverter().convertToUTM(&tuple));
}

MGRSCoordinate toMGRS(const GeoCoordinate& point) {
    auto tuple = toTuple(point);
    return adopt(mgrsConverter().convertFromGeodetic(&tuple, MGRSCoordinate::PRECISION_1M));
}

MGRSCoordinate toMGRS(const UTMCoordinate& utm) {
    auto tuple = toTuple(utm);
    return adopt(mgrsConverter().convertFromUTM(&tuple, MGRSCoordinate::PRECISION_1M));
}

}  // namespace quarnel::gis::geotrans
