/*
 * Fills a URL record from a WMS XML element, its child elements first and then its attributes,
 * starting afresh on each call.
 */
#include "quarnel/gis/maps/wms/WMSURL.h"

#include "core/src/gis/maps/wms/Reading.h"

namespace quarnel::gis {

using namespace wms;

void WMSURL::reset() {
    *this = {};
    _onlineResource.reset();
}

bool WMSURL::initialize(const Element& element) {
    // Values read from an earlier element must not mix with this one's.
    reset();
    readChildren(element, {{FORMAT_ELEMENT, into(_format)},
                           {ONLINE_RESOURCE_ELEMENT, into(_onlineResource)}});
    readAttribute(element, NAME_ATTRIBUTE, _name);
    readAttribute(element, TYPE_ATTRIBUTE, _type);
    readAttribute(element, WIDTH_ATTRIBUTE, _width);
    readAttribute(element, HEIGHT_ATTRIBUTE, _height);
    return _initialized = true;
}

}  // namespace quarnel::gis
