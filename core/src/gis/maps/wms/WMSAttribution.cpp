/*
 * Reads the Attribution element of a layer into a title, an online resource and a logo. Reading
 * starts from a reset object, so nothing of an earlier element survives, even when the new one is
 * refused.
 */
#include "quarnel/gis/maps/wms/WMSAttribution.h"

#include "core/src/gis/maps/wms/Reading.h"

namespace quarnel::gis {

using namespace wms;

void WMSAttribution::reset() {
    *this = {};
    // These two have defaults of their own to restore after the assignment.
    _onlineResource.reset();
    _logoURL.reset();
}

bool WMSAttribution::initialize(const Element& element) {
    reset();
    if (element.getName() != ATTRIBUTION_ELEMENT) return false;
    readChildren(element, {{TITLE_ELEMENT, into(_title)},
                           {ONLINE_RESOURCE_ELEMENT, into(_onlineResource)},
                           {LOGO_URL_ELEMENT, into(_logoURL)}});
    return _initialized = true;
}

}  // namespace quarnel::gis
