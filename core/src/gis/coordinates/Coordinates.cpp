/*
 * Holds the setters and getters of latitude and longitude, UTM and MGRS positions. In the first
 * two each field is checked and flagged by itself, so a position can be partly known, and the
 * getters for several fields test the flags before they write. MGRS instead reads one text from
 * left to right and keeps the parts it understood before an error. copyIf() and storeIf() carry
 * the common rule that a refused value or a missing field leaves the target alone.
 */
#include <string_view>

#include "core/src/gis/coordinates/Angles.h"
#include "quarnel/gis/GeoCoordinate.h"
#include "quarnel/gis/MGRSCoordinate.h"
#include "quarnel/gis/UTMCoordinate.h"

namespace quarnel::gis {
namespace {

template <class T>
bool copyIf(bool condition, T& target, const T& source) {
    if (condition) target = source;
    return condition;
}

template <class T>
bool storeIf(bool valid, T& field, bool& isSet, T value) {
    // A valid value sets the flag, but a bad one does not clear it: the older value still holds.
    isSet = isSet || valid;
    return copyIf(valid, field, value);
}

constexpr std::string_view kDigits = "0123456789";

// Plain ASCII ranges, independent of the locale. Lower case passes and is kept as typed.
bool isLetter(char c) {
    return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
}

/// The digits of an MGRS offset are the leading ones of a five-digit number of metres.
unsigned int metresInSquare(std::string_view digits) {
    // Missing places count as zeros: "12" gives 12000 and an empty text 0. The caller has to make
    // sure that there are only digits.
    unsigned int metres = 0;
    for (std::size_t i = 0; i < MGRSCoordinate::PRECISION_1M; ++i) {
        metres = metres * 10 + (i < digits.size() ? digits[i] - '0' : 0);
    }
    return metres;
}

}  // namespace

// GeoCoordinate

bool GeoCoordinate::setLatitude(double latitude) {
    return storeIf(isWithin(latitude, -90, 90), _latitude, _latitudeSet, latitude);
}

void GeoCoordinate::setLongitude(double longitude) {
    // Wraps rather than refuses: 190 becomes -170.
    _longitude = wrapTo180(longitude);
    _longitudeSet = true;
}

void GeoCoordinate::setAltitude(double altitude) {
    _altitude = altitude;
    _altitudeSet = true;
}

bool GeoCoordinate::set(double latitude, double longitude) {
    // Stored whatever becomes of the latitude, which alone decides the result.
    setLongitude(longitude);
    return setLatitude(latitude);
}

bool GeoCoordinate::set(double latitude, double longitude, double altitude) {
    setAltitude(altitude);
    return set(latitude, longitude);
}

bool GeoCoordinate::set(const Point<double>& point, bool useAltitude) {
    if (useAltitude) setAltitude(point.getZ());
    // x is the longitude and y the latitude.
    return set(point.getY(), point.getX());
}

bool GeoCoordinate::getLatitude(double& latitude) const {
    return copyIf(_latitudeSet, latitude, _latitude);
}

bool GeoCoordinate::getLongitude(double& longitude) const {
    return copyIf(_longitudeSet, longitude, _longitude);
}

bool GeoCoordinate::getAltitude(double& altitude) const {
    return copyIf(_altitudeSet, altitude, _altitude);
}

bool GeoCoordinate::get(double& latitude, double& longitude) const {
    // The longitude flag comes first so that the latitude is not written when the longitude is
    // missing.
    return _longitudeSet && getLatitude(latitude) && getLongitude(longitude);
}

bool GeoCoordinate::get(double& latitude, double& longitude, double& altitude) const {
    return _altitudeSet && get(latitude, longitude) && getAltitude(altitude);
}

bool GeoCoordinate::get(Point<double>& point, bool useAltitude) const {
    if (!_latitudeSet || !_longitudeSet || (useAltitude && !_altitudeSet)) return false;
    // Without useAltitude the z of the point stays as it was.
    point.set(_longitude, _latitude, useAltitude ? _altitude : point.getZ());
    return true;
}

// UTMCoordinate

bool UTMCoordinate::setZone(long zone) {
    return storeIf(zone >= 1 && zone <= 60, _zone, _zoneSet, zone);
}

bool UTMCoordinate::setHemisphere(char hemisphere) {
    // Only the capitals pass; 'n' is refused.
    return storeIf(hemisphere == 'N' || hemisphere == 'S', _hemisphere, _hemisphereSet, hemisphere);
}

bool UTMCoordinate::setEasting(double easting) {
    return storeIf(isWithin(easting, 100'000, 900'000), _easting, _eastingSet, easting);
}

bool UTMCoordinate::setNorthing(double northing) {
    return storeIf(isWithin(northing, 0, 10'000'000), _northing, _northingSet, northing);
}

bool UTMCoordinate::set(long zone, char hemisphere, double easting, double northing) {
    // Without this, a field left from an earlier position could complete a new one whose own value
    // was refused.
    clear();
    setZone(zone);
    setHemisphere(hemisphere);
    setEasting(easting);
    setNorthing(northing);
    return isComplete();
}

bool UTMCoordinate::getZone(long& zone) const {
    return copyIf(_zoneSet, zone, _zone);
}

bool UTMCoordinate::getHemisphere(char& hemisphere) const {
    return copyIf(_hemisphereSet, hemisphere, _hemisphere);
}

bool UTMCoordinate::getEasting(double& easting) const {
    return copyIf(_eastingSet, easting, _easting);
}

bool UTMCoordinate::getNorthing(double& northing) const {
    return copyIf(_northingSet, northing, _northing);
}

bool UTMCoordinate::get(long& zone, char& hemisphere, double& easting, double& northing) const {
    return isComplete() && getZone(zone) && getHemisphere(hemisphere) && getEasting(easting) &&
           getNorthing(northing);
}

// MGRSCoordinate

bool MGRSCoordinate::set(const std::string& text) {
    constexpr std::size_t kLongestText = 15;
    constexpr std::size_t kMostZoneDigits = 2;

    const std::size_t first = text.find_first_not_of(' ');
    std::string trimmed;  // A copy, since `text` may be our own.
    // "  18T " has its first character at 2 and its last at 4, so 3 are taken. A blank text stays
    // empty and fails at the zone.
    if (first != text.npos) trimmed = text.substr(first, text.find_last_not_of(' ') + 1 - first);
    clear();
    _text = std::move(trimmed);
    if (_text.size() > kLongestText) return false;

    // A view into _text, which must not change while the parts are read.
    std::string_view rest = _text;
    const std::size_t zoneDigits = rest.find_first_not_of(kDigits);
    // For an empty text or one of digits only, zoneDigits is npos. That is over the limit, so it
    // is not used as an index.
    if (zoneDigits > kMostZoneDigits || !isLetter(rest[zoneDigits])) return false;
    _gridZone = rest.substr(0, zoneDigits + 1);
    rest.remove_prefix(_gridZone.size());
    // A zone alone is accepted, as is a zone with a square and no digits.
    if (rest.empty()) return true;

    if (rest.size() < 2 || !isLetter(rest[0]) || !isLetter(rest[1])) return false;
    _squareId = rest.substr(0, 2);
    rest.remove_prefix(2);

    const std::size_t digits = rest.size() / 2;
    if (rest.size() % 2 != 0 || digits > PRECISION_1M) return false;
    if (rest.find_first_not_of(kDigits) != rest.npos) return false;
    // "4QFJ12346789" leaves 8 digits, 4 for each offset: easting 12340 and northing 67890. The
    // cast needs each enumerator to equal its number of digits.
    _precision = static_cast<PrecisionEnum>(digits);
    _easting = metresInSquare(rest.substr(0, digits));
    _northing = metresInSquare(rest.substr(digits));
    return true;
}

bool MGRSCoordinate::getGridZone(std::string& gridZone) const {
    return copyIf(isZoneSet(), gridZone, _gridZone);
}

bool MGRSCoordinate::getSquareId(std::string& squareId) const {
    return copyIf(isSquareIdSet(), squareId, _squareId);
}

bool MGRSCoordinate::getEasting(unsigned int& easting) const {
    return copyIf(isEastingSet(), easting, _easting);
}

bool MGRSCoordinate::getNorthing(unsigned int& northing) const {
    return copyIf(isNorthingSet(), northing, _northing);
}

bool MGRSCoordinate::get(std::string& gridZone, std::string& squareId, unsigned int& easting,
                         unsigned int& northing, PrecisionEnum& precision) const {
    return copyIf(isEastingSet(), precision, _precision) && getGridZone(gridZone) &&
           getSquareId(squareId) && getEasting(easting) && getNorthing(northing);
}

}  // namespace quarnel::gis
