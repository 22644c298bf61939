/*
 * Keeps what one XML element says of a layer's provider as a plain value, filled through
 * `initialize` and read through getters.
 */
#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/ConfigurationFileElement.h"
#include "quarnel/gis/maps/wms/WMSOnlineResource.h"
#include "quarnel/gis/maps/wms/WMSURL.h"

namespace quarnel::gis {

/// Who provides a layer.
class QUARNEL_API WMSAttribution {
public:
    /// False unless the element is named "Attribution".
    bool initialize(const ConfigurationFileElement& element);
    bool isInitialized() const { return _initialized; }
    void reset();

    // This and the two getters below lend references into the object; copy what must outlive it.
    const std::string& getTitle() const { return _title; }
    const WMSOnlineResource& getOnlineResource() const { return _onlineResource; }
    const WMSURL& getLogoURL() const { return _logoURL; }

private:
    // Starts false, as empty members alone don't show whether an element was read.
    bool _initialized = false;
    std::string _title;
    WMSOnlineResource _onlineResource;
    WMSURL _logoURL;
};

}  // namespace quarnel::gis
