#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/ConfigurationFileElement.h"
#include "quarnel/gis/maps/wms/WMSOnlineResource.h"

namespace quarnel::gis {

/// A link to a logo, legend, style sheet, authority, metadata, data or feature list.
class QUARNEL_API WMSURL {
public:
    /// Takes an element of any name; always true.
    bool initialize(const ConfigurationFileElement& element);
    bool isInitialized() const { return _initialized; }
    void reset();

    const std::string& getName() const { return _name; }
    const std::string& getFormat() const { return _format; }
    const std::string& getType() const { return _type; }
    const WMSOnlineResource& getOnlineResource() const { return _onlineResource; }
    unsigned int getWidth() const { return _width; }
    unsigned int getHeight() const { return _height; }

private:
    bool _initialized = false;
    std::string _name;
    std::string _format;
    std::string _type;
    WMSOnlineResource _onlineResource;
    unsigned int _width = 0;
    unsigned int _height = 0;
};

}  // namespace quarnel::gis
