#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/ConfigurationFileElement.h"

namespace quarnel::gis {

/// An XLink reference. `initialize` and `reset` start from the XLink namespace and the type
/// "simple", which the DTD of WMS 1.1.1 fixes.
class QUARNEL_API WMSOnlineResource {
public:
    /// False unless the element is named "OnlineResource".
    bool initialize(const ConfigurationFileElement& element);
    bool isInitialized() const { return _initialized; }
    void reset();

    const std::string& getXMLNS() const { return _xmlns; }
    const std::string& getXLink() const { return _xlink; }
    const std::string& getXSI() const { return _xsi; }
    const std::string& getType() const { return _type; }
    const std::string& getHRef() const { return _href; }

    /// Splits "scheme://server/path". The server keeps its port and the path its query. Without a
    /// "/" after the server, `path` stays as it is.
    bool parseURL(std::string& server, std::string& path) const;

private:
    bool _initialized = false;
    std::string _xmlns;
    std::string _xlink;
    std::string _xsi;
    std::string _type;
    std::string _href;
};

}  // namespace quarnel::gis
