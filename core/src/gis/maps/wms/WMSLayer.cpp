/*
 * Reads a Layer element and, through its list of sublayers, the tree below it. One table maps the
 * children of both WMS versions to fields, and elements that need more than a plain copy go to
 * member functions. The two forms of geographic box end in the same pair of corners, north-west
 * first and south-east second.
 */
#include "quarnel/gis/maps/wms/WMSLayer.h"

#include <cmath>

#include "core/src/gis/maps/wms/Reading.h"

namespace quarnel::gis {

using namespace wms;

namespace {

using Bound = std::optional<double>;

/// Only when both are there. What is not a number becomes the lower limit.
void setCorner(GeoCoordinate& corner, Bound latitude, Bound longitude) {
    const auto within = [](double value, double limit) {
        return std::fmin(std::fmax(value, -limit), limit);
    };
    // A latitude of 95 becomes 90 and a longitude of -200 becomes -180. If either value is
    // missing, the corner keeps what it had.
    if (latitude && longitude) corner = {within(*latitude, 90), within(*longitude, 180)};
}

}  // namespace

// Gives the attribution the defaults of its nested resources; reset() gets them too, as it assigns
// a newly built layer.
WMSLayer::WMSLayer() {
    _attribution.reset();
}

void WMSLayer::reset() {
    *this = WMSLayer();
}

bool WMSLayer::initialize(const Element& element) {
    reset();
    if (element.getName() != LAYER_ELEMENT) return false;
    // Binds a member function to this layer, so it fits in the table beside the plain readers.
    const auto step = [this](auto read) { return std::bind_front(read, this); };
    const std::vector<Child> children = {
        {NAME_ELEMENT, into(_name)},
        {TITLE_ELEMENT, into(_title)},
        {ABSTRACT_ELEMENT, into(_abstract)},
        keywordList(_keywordList),
        {CRS_ELEMENT, into(_crsList)},
        {SRS_ELEMENT, into(_srsList)},
        {EX_GEOGRAPHIC_BOUNDING_BOX_ELEMENT, step(&WMSLayer::readGeoBoundingBoxElement)},
        {LAT_LON_BOUNDING_BOX_ELEMENT, step(&WMSLayer::readLatLonBoundingBoxElement)},
        {BOUNDING_BOX_ELEMENT, into(_boundingBoxes)},
        {DIMENSION_ELEMENT, into(_dimensions)},
        {ATTRIBUTION_ELEMENT, into(_attribution)},
        {AUTHORITY_URL_ELEMENT, into(_authorityURLs)},
        {IDENTIFIER_ELEMENT, step(&WMSLayer::readIdentifierElement)},
        {METADATA_URL_ELEMENT, into(_metadataURLs)},
        {DATA_URL_ELEMENT, into(_dataURLs)},
        {FEATURE_LIST_URL_ELEMENT, into(_featureListURLs)},
        {STYLE_ELEMENT, into(_styles)},
        {MIN_SCALE_DENOMINATOR_ELEMENT, into(_minimumScaleDenominator)},
        {MAX_SCALE_DENOMINATOR_ELEMENT, into(_maximumScaleDenominator)},
        {LAYER_ELEMENT, into(_subLayers)},
    };
    // The third argument takes the children that the table does not name.
    readChildren(element, children, into(_nonstandardElements));
    readAttribute(element, QUERYABLE_ATTRIBUTE, _queryable);
    readAttribute(element, CASCADED_ATTRIBUTE, _cascaded);
    readAttribute(element, OPAQUE_ATTRIBUTE, _opaque);
    readAttribute(element, NO_SUBSETS_ATTRIBUTE, _noSubsets);
    readAttribute(element, FIXED_WIDTH_ATTRIBUTE, _fixedWidth);
    readAttribute(element, FIXED_HEIGHT_ATTRIBUTE, _fixedHeight);
    return _initialized = true;
}

void WMSLayer::readGeoBoundingBoxElement(const Element& element) {
    const auto lastInto = [](Bound& bound) {
        // If an element is repeated, the last one counts. One without a readable number clears the
        // bound, so an earlier value does not slip through.
        return [&bound](const Element& child) {
            if (!readText(child, bound)) bound.reset();
        };
    };
    Bound west, east, south, north;
    readChildren(element, {{WEST_BOUND_LONGITUDE_ELEMENT, lastInto(west)},
                           {EAST_BOUND_LONGITUDE_ELEMENT, lastInto(east)},
                           {SOUTH_BOUND_LATITUDE_ELEMENT, lastInto(south)},
                           {NORTH_BOUND_LATITUDE_ELEMENT, lastInto(north)}});
    // The corners are set independently: without a west bound the first stays as it was, while the
    // second can still be filled.
    setCorner(_geoBoundingBox.first, north, west);
    setCorner(_geoBoundingBox.second, south, east);
}

void WMSLayer::readLatLonBoundingBoxElement(const Element& element) {
    const auto bound = [&element](std::string_view name) {
        Bound value;
        readAttribute(element, name, value);
        return value;
    };
    // The north-west corner pairs the largest y with the smallest x. From minx -10, miny 40, maxx
    // 5 and maxy 55 come the corners (55, -10) and (40, 5), latitude first.
    setCorner(_geoBoundingBox.first, bound(MAX_Y_ATTRIBUTE), bound(MIN_X_ATTRIBUTE));
    setCorner(_geoBoundingBox.second, bound(MIN_Y_ATTRIBUTE), bound(MAX_X_ATTRIBUTE));
}

void WMSLayer::readIdentifierElement(const Element& element) {
    std::string authority;
    readAttribute(element, AUTHORITY_ATTRIBUTE, authority);
    // Without the attribute the key is empty. Identifiers with the same authority share one entry.
    readText(element, _identifiers[authority]);
}

}  // namespace quarnel::gis
