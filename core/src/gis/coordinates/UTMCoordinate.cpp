/*
 * Holds a UTM position whose four parts are range-checked and stored one by one, each with a flag
 * that tells whether it is set. The single setters and getters pass a condition, a field and its
 * flag to storeIf and copyIf, while set and get treat the four parts as a unit through isComplete.
 */
#include "quarnel/gis/UTMCoordinate.h"

#include "core/src/gis/coordinates/Angles.h"
#include "core/src/gis/coordinates/CopyIf.h"

namespace quarnel::gis {

bool UTMCoordinate::setZone(long zone) {
    return storeIf(zone >= 1 && zone <= 60, _zone, _zoneSet, zone);
}

bool UTMCoordinate::setHemisphere(char hemisphere) {
    return storeIf(hemisphere == 'N' || hemisphere == 'S', _hemisphere, _hemisphereSet, hemisphere);
}

bool UTMCoordinate::setEasting(double easting) {
    return storeIf(isWithin(easting, 100'000, 900'000), _easting, _eastingSet, easting);
}

bool UTMCoordinate::setNorthing(double northing) {
    return storeIf(isWithin(northing, 0, 10'000'000), _northing, _northingSet, northing);
}

// The setters' results are dropped, because isComplete tells afterwards whether every part was
// accepted. Zone 61, for example, fails its range test, and the other three setters still run.
bool UTMCoordinate::set(long zone, char hemisphere, double easting, double northing) {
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

// isComplete is asked before anything is copied, so an incomplete position leaves all four
// arguments as they were.
bool UTMCoordinate::get(long& zone, char& hemisphere, double& easting, double& northing) const {
    return isComplete() && getZone(zone) && getHemisphere(hemisphere) && getEasting(easting) &&
           getNorthing(northing);
}

}  // namespace quarnel::gis
