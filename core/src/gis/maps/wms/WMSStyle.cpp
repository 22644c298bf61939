/*
 * Reads a Style element with its names, legends and the links to its style sheet and style.
 */
#include "quarnel/gis/maps/wms/WMSStyle.h"

#include "core/src/gis/maps/wms/Reading.h"

namespace quarnel::gis {

using namespace wms;

void WMSStyle::reset() {
    *this = {};
    // The two single links are reset by their own rules after the assignment, which by itself is
    // enough for the other fields.
    _styleSheetURL.reset();
    _styleURL.reset();
}

bool WMSStyle::initialize(const Element& element) {
    reset();
    if (element.getName() != STYLE_ELEMENT) return false;
    readChildren(element, {{NAME_ELEMENT, into(_name)},
                           {TITLE_ELEMENT, into(_title)},
                           {ABSTRACT_ELEMENT, into(_abstract)},
                           {LEGEND_URL_ELEMENT, into(_legendURLs)},
                           {STYLE_SHEET_URL_ELEMENT, into(_styleSheetURL)},
                           {STYLE_URL_ELEMENT, into(_styleURL)}});
    // Reached for any Style element, even one without a name or title.
    return _initialized = true;
}

}  // namespace quarnel::gis
