/*
 * Reads one BoundingBox element: its reference system, four bounds and optional resolutions.
 */
#include "quarnel/gis/maps/wms/WMSBoundingBox.h"

#include "core/src/gis/maps/wms/Reading.h"

namespace quarnel::gis {

using namespace wms;

void WMSBoundingBox::reset() {
    *this = {};
}

bool WMSBoundingBox::initialize(const Element& element) {
    reset();
    if (element.getName() != BOUNDING_BOX_ELEMENT) return false;
    // The name depends on the version.
    bool complete =
        readAttribute(element, CRS_ATTRIBUTE, _crs) || readAttribute(element, SRS_ATTRIBUTE, _crs);
    // With &= the right side still runs after a failure, so the bounds that are present get
    // stored.
    complete &= readAttribute(element, MIN_X_ATTRIBUTE, _minX);
    complete &= readAttribute(element, MIN_Y_ATTRIBUTE, _minY);
    complete &= readAttribute(element, MAX_X_ATTRIBUTE, _maxX);
    complete &= readAttribute(element, MAX_Y_ATTRIBUTE, _maxY);
    // Optional, so the results do not touch complete.
    readAttribute(element, RES_X_ATTRIBUTE, _resX);
    readAttribute(element, RES_Y_ATTRIBUTE, _resY);
    _initialized = true;
    return complete;
}

}  // namespace quarnel::gis
