// The parts of a layer that have a structure of their own.

#include "core/src/gis/maps/wms/Reading.h"
#include "quarnel/gis/maps/wms/WMSAttribution.h"
#include "quarnel/gis/maps/wms/WMSBoundingBox.h"
#include "quarnel/gis/maps/wms/WMSDimension.h"
#include "quarnel/gis/maps/wms/WMSStyle.h"

namespace quarnel::gis {

using namespace wms;

// ---- WMSURL ----

void WMSURL::reset() {
    *this = {};
    // The member's own `reset` has to follow the assignment to the whole object, which would
    // overwrite anything it sets.
    _onlineResource.reset();
}

// Accepts an element of any name, unlike the other records here, so one type can serve differently
// named elements. Missing children and attributes leave their fields as `reset` made them, and the
// result is still true.
bool WMSURL::initialize(const Element& element) {
    reset();
    readChildren(element, {{FORMAT_ELEMENT, into(_format)},
                           {ONLINE_RESOURCE_ELEMENT, into(_onlineResource)}});
    readAttribute(element, NAME_ATTRIBUTE, _name);
    readAttribute(element, TYPE_ATTRIBUTE, _type);
    readAttribute(element, WIDTH_ATTRIBUTE, _width);
    readAttribute(element, HEIGHT_ATTRIBUTE, _height);
    return _initialized = true;
}

// ---- WMSAttribution ----

void WMSAttribution::reset() {
    *this = {};
    _onlineResource.reset();
    _logoURL.reset();
}

bool WMSAttribution::initialize(const Element& element) {
    reset();
    // The record has already been emptied at this point, so an element of the wrong name also
    // clears what was read before.
    if (element.getName() != ATTRIBUTION_ELEMENT) return false;
    // The readers hold references to the fields of this object, so the table must not outlive it;
    // here it lasts for one call.
    readChildren(element, {{TITLE_ELEMENT, into(_title)},
                           {ONLINE_RESOURCE_ELEMENT, into(_onlineResource)},
                           {LOGO_URL_ELEMENT, into(_logoURL)}});
    return _initialized = true;
}

// ---- WMSBoundingBox ----

void WMSBoundingBox::reset() {
    *this = {};
}

bool WMSBoundingBox::initialize(const Element& element) {
    reset();
    if (element.getName() != BOUNDING_BOX_ELEMENT) return false;
    // `&=` does not short-circuit, so the remaining attributes are read even after one is missing.
    // A box without its largest y returns false but keeps the other values and counts as
    // initialized.
    bool complete = readAttribute(element, CRS_ATTRIBUTE, _crs);
    complete &= readAttribute(element, MIN_X_ATTRIBUTE, _minX);
    complete &= readAttribute(element, MIN_Y_ATTRIBUTE, _minY);
    complete &= readAttribute(element, MAX_X_ATTRIBUTE, _maxX);
    complete &= readAttribute(element, MAX_Y_ATTRIBUTE, _maxY);
    // The resolutions are optional and do not affect the result.
    readAttribute(element, RES_X_ATTRIBUTE, _resX);
    readAttribute(element, RES_Y_ATTRIBUTE, _resY);
    _initialized = true;
    return complete;
}

// ---- WMSDimension ----

void WMSDimension::reset() {
    *this = {};
}

bool WMSDimension::initialize(const Element& element) {
    reset();
    if (element.getName() != DIMENSION_ELEMENT) return false;
    const bool hasName = readAttribute(element, NAME_ATTRIBUTE, _name);
    const bool hasUnits = readAttribute(element, UNITS_ATTRIBUTE, _units);
    readAttribute(element, UNIT_SYMBOL_ATTRIBUTE, _unitSymbol);
    readAttribute(element, DEFAULT_ATTRIBUTE, _default);
    readAttribute(element, MULTIPLE_VALUES_ATTRIBUTE, _multipleValues);
    readAttribute(element, NEAREST_VALUE_ATTRIBUTE, _nearestValues);
    readAttribute(element, CURRENT_ATTRIBUTE, _current);
    // The extent is the element's own text. Without it the dimension stays uninitialized, though
    // its attributes are kept; with it but without a name or units, the record is initialized and
    // the result is still false.
    _initialized = readText(element, _extent);
    return _initialized && hasName && hasUnits;
}

// ---- WMSStyle ----

void WMSStyle::reset() {
    *this = {};
    _styleSheetURL.reset();
    _styleURL.reset();
}

bool WMSStyle::initialize(const Element& element) {
    reset();
    if (element.getName() != STYLE_ELEMENT) return false;
    // Legend URLs are collected in a list, one entry per element, whereas a repeated name or title
    // replaces the earlier one.
    readChildren(element, {{NAME_ELEMENT, into(_name)},
                           {TITLE_ELEMENT, into(_title)},
                           {ABSTRACT_ELEMENT, into(_abstract)},
                           {LEGEND_URL_ELEMENT, into(_legendURLs)},
                           {STYLE_SHEET_URL_ELEMENT, into(_styleSheetURL)},
                           {STYLE_URL_ELEMENT, into(_styleURL)}});
    return _initialized = true;
}

}  // namespace quarnel::gis
