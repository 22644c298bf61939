#include "core/src/gis/geodesy/GeotransWrapper.h"

#include <CartesianCoordinates.h>
#include <Geocentric.h>
#include <GeodeticCoordinates.h>
#include <MGRS.h>
#include <MGRSorUSNGCoordinates.h>
#include <UTM.h>
#include <UTMCoordinates.h>

#include <memory>
#include <string_view>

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

ccs::GeodeticCoordinates toTuple(const GeoCoordinate& point) {
    return {Type::geodetic, toRadians(finite(point.getLongitude())),
            toRadians(point.getLatitude())};
}

ccs::UTMCoordinates toTuple(const UTMCoordinate& utm) {
    return {Type::universalTransverseMercator, utm.getZone(), utm.getHemisphere(), utm.getEasting(),
            utm.getNorthing()};
}

/// Whether the row of the 100 km square lies so far north of the latitude band that not even a
/// careless writer can have meant it. Rows repeat every 2,000 km (NGA.STND.0037).
bool isFarFromItsBand(const MGRSCoordinate& mgrs) {
    constexpr std::string_view kBands = "CDEFGHJKLMNPQRSTUVWX";
    constexpr std::string_view kRows = "ABCDEFGHJKLMNPQRSTUV";
    constexpr std::size_t kFirstRowOfBand[] = {11, 20, 28, 37, 46, 55, 64, 73, 82, 91,
                                               0,  8,  17, 26, 35, 44, 53, 62, 70, 79};
    constexpr std::size_t kRowOffsetInEvenZones = 5;
    constexpr std::size_t kMostRows = 16;

    const std::string zone = mgrs.getGridZone();
    const auto upper = [](char letter) { return static_cast<char>(letter & ~0x20); };
    const std::size_t band = kBands.find(upper(zone.back()));
    const std::size_t row = kRows.find(upper(mgrs.getSquareId().back()));
    if (zone.size() < 2 || band == kBands.npos || row == kRows.npos) return false;

    const bool isEven = (zone[zone.size() - 2] - '0') % 2 == 0;
    const std::size_t first = kFirstRowOfBand[band] + (isEven ? kRowOffsetInEvenZones : 0);
    return (row + 5 * kRows.size() - first) % kRows.size() >= kMostRows;
}

/// GEOTRANS copies the text into a fixed array and scans it without bounds, so it is given only
/// complete references. It also leaks memory when it refuses a square for its band.
ccs::MGRSorUSNGCoordinates toTuple(const MGRSCoordinate& mgrs) {
    if (mgrs.getPrecision() == MGRSCoordinate::NO_PRECISION || isFarFromItsBand(mgrs)) {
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

UTMCoordinate adopt(ccs::UTMCoordinates* result) {
    const std::unique_ptr<ccs::UTMCoordinates> owner(result);
    return {result->zone(), result->hemisphere(), result->easting(), result->northing()};
}

MGRSCoordinate adopt(ccs::MGRSorUSNGCoordinates* result) {
    const std::unique_ptr<ccs::MGRSorUSNGCoordinates> owner(result);
    return MGRSCoordinate(result->MGRSString());
}

}  // namespace

// The closed form takes less time than GEOTRANS needs to allocate its result.
Point<double> toECEF(const GeoCoordinate& point) {
    const double latitude = toRadians(point.getLatitude());
    const double longitude = toRadians(finite(point.getLongitude()));
    const double height = finite(point.getAltitude());
    const double sine = std::sin(latitude);
    const double normal =
        wgs84::kSemiMajorAxis / std::sqrt(1 - wgs84::kEccentricitySquared * sine * sine);
    const double fromAxis = (normal + height) * std::cos(latitude);
    return {fromAxis * std::cos(longitude), fromAxis * std::sin(longitude),
            (normal * (1 - wgs84::kEccentricitySquared) + height) * sine};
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
