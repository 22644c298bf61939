/*
 * Derives closedness and length from the member lines; with no lines, isClosed() is true and the
 * length is 0.
 */
#include "quarnel/gis/MultiLineString.h"

#include <algorithm>

namespace quarnel::gis {

bool MultiLineString::isClosed() const {
    return std::ranges::all_of(_members, &LineString::isClosed);
}

double MultiLineString::getLength() const {
    double length = 0;
    for (const LineString& line : _members) length += line.getLength();
    return length;
}

}  // namespace quarnel::gis
