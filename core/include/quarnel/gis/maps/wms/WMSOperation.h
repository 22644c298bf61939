#pragma once

#include <string>
#include <utility>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/ConfigurationFileElement.h"
#include "quarnel/gis/maps/wms/WMSDCPType.h"

namespace quarnel::gis {

/// A kind of request that a server answers, such as GetMap.
class QUARNEL_API WMSOperation {
public:
    /// Takes an element of any name; always true.
    bool initialize(const ConfigurationFileElement& element);
    bool isInitialized() const { return _initialized; }
    void reset();

    const std::string& getName() const { return _name; }
    const std::vector<std::string>& getFormats() const { return _formats; }
    const std::vector<WMSDCPType>& getDCPTypes() const { return _dcpTypes; }

    /// The formats that are media types, in lower case and subtype first: ("png", "image").
    std::vector<std::pair<std::string, std::string>> getFullFormats() const;
    /// The subtypes of the images.
    std::vector<std::string> getImageFormats() const;
    /// `WMSOnlineResource::parseURL` of the first HTTP endpoint's GET link.
    bool getHTTPMapServerAndPath(std::string& server, std::string& path) const;

private:
    bool _initialized = false;
    std::string _name;
    std::vector<std::string> _formats;
    std::vector<WMSDCPType> _dcpTypes;
};

}  // namespace quarnel::gis
