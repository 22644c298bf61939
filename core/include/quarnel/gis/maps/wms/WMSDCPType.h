#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/ConfigurationFileElement.h"
#include "quarnel/gis/maps/wms/WMSOnlineResource.h"

namespace quarnel::gis {

/// The HTTP endpoints of an operation.
class QUARNEL_API WMSDCPType {
public:
    /// False unless the element is named "DCPType".
    bool initialize(const ConfigurationFileElement& element);
    bool isInitialized() const { return _initialized; }
    void reset();

    /// "HTTP", or empty.
    const std::string& getName() const { return _name; }
    const WMSOnlineResource& getGetResource() const { return _getResource; }
    const WMSOnlineResource& getPostResource() const { return _postResource; }

private:
    bool _initialized = false;
    std::string _name;
    WMSOnlineResource _getResource;
    WMSOnlineResource _postResource;
};

}  // namespace quarnel::gis
