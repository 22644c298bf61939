#pragma once

#include <charconv>
#include <initializer_list>
#include <iterator>
#include <string>

#include "quarnel/gis/maps/MapClient.h"

// What the map clients and their requests share about corners and their text.
namespace quarnel::gis::maps {

inline bool isComplete(const GeoCoordinate& corner) {
    return corner.isLatitudeSet() && corner.isLongitudeSet();
}

inline bool isComplete(const UTMCoordinate& corner) {
    return corner.isZoneSet() && corner.isHemisphereSet() && corner.isEastingSet() &&
           corner.isNorthingSet();
}

/// The first corner lies north-west of the second.
inline bool isOrdered(const MapClient::GeoBounds& bounds) {
    return bounds.first.getLongitude() < bounds.second.getLongitude() &&
           bounds.first.getLatitude() > bounds.second.getLatitude();
}

inline bool isOrdered(const MapClient::UTMBounds& bounds) {
    return bounds.first.getEasting() < bounds.second.getEasting() &&
           bounds.first.getNorthing() > bounds.second.getNorthing();
}

/// With six decimals, separated by commas.
inline std::string formatCoordinates(std::initializer_list<double> values) {
    std::string text;
    for (const double value : values) {
        char digits[320];  // enough for the largest double
        if (!text.empty()) text += ',';
        text.append(
            digits,
            std::to_chars(digits, std::end(digits), value, std::chars_format::fixed, 6).ptr);
    }
    return text;
}

}  // namespace quarnel::gis::maps
