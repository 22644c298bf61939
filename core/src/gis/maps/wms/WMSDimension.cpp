/*
 * Reads a Dimension element, with its attributes and the extent in its text.
 */
#include "quarnel/gis/maps/wms/WMSDimension.h"

#include "core/src/gis/maps/wms/Reading.h"

namespace quarnel::gis {

using namespace wms;

void WMSDimension::reset() {
    *this = {};
}

bool WMSDimension::initialize(const Element& element) {
    reset();
    if (element.getName() != DIMENSION_ELEMENT) return false;
    // Kept in variables so that a missing name does not stop the rest from being read.
    const bool hasName = readAttribute(element, NAME_ATTRIBUTE, _name);
    const bool hasUnits = readAttribute(element, UNITS_ATTRIBUTE, _units);
    readAttribute(element, UNIT_SYMBOL_ATTRIBUTE, _unitSymbol);
    readAttribute(element, DEFAULT_ATTRIBUTE, _default);
    readAttribute(element, MULTIPLE_VALUES_ATTRIBUTE, _multipleValues);
    readAttribute(element, NEAREST_VALUE_ATTRIBUTE, _nearestValues);
    readAttribute(element, CURRENT_ATTRIBUTE, _current);
    // The extent alone decides whether the object counts as initialized, while the return value
    // also asks for name and units. Without units the result is false, yet the object is
    // initialized.
    _initialized = readText(element, _extent);
    return _initialized && hasName && hasUnits;
}

}  // namespace quarnel::gis
