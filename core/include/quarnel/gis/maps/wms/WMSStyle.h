/*
 * Holds one style of a layer with its texts and links, all stored by value, so the references that
 * the accessors return last no longer than the style itself.
 */
#pragma once

#include <string>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/ConfigurationFileElement.h"
#include "quarnel/gis/maps/wms/WMSURL.h"

namespace quarnel::gis {

/// A named way of drawing a layer.
class QUARNEL_API WMSStyle {
public:
    /// False unless the element is named "Style".
    bool initialize(const ConfigurationFileElement& element);
    bool isInitialized() const { return _initialized; }
    void reset();

    const std::string& getName() const { return _name; }
    const std::string& getTitle() const { return _title; }
    const std::string& getAbstract() const { return _abstract; }
    const std::vector<WMSURL>& getLegendURLs() const { return _legendURLs; }
    // This link and the next are always present as objects, even when nothing was read into them;
    // ask their own `isInitialized` before using them.
    const WMSURL& getStyleSheetURL() const { return _styleSheetURL; }
    const WMSURL& getStyleURL() const { return _styleURL; }

private:
    bool _initialized = false;
    std::string _name;
    std::string _title;
    std::string _abstract;
    std::vector<WMSURL> _legendURLs;
    WMSURL _styleSheetURL;
    WMSURL _styleURL;
};

}  // namespace quarnel::gis
