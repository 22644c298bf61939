/*
 * Copies an XML element's name and attributes into a generic record and reads its children into
 * `_elements`, after a reset.
 */
#include "quarnel/gis/maps/wms/XMLElement.h"

#include "core/src/gis/maps/wms/Reading.h"

namespace quarnel::gis {

using namespace wms;

void XMLElement::reset() {
    *this = {};
}

bool XMLElement::initialize(const Element& element) {
    reset();
    _name = element.getName();
    _attributes = element.getAttributes();
    readChildren(element, {}, into(_elements));
    return _initialized = true;
}

}  // namespace quarnel::gis
