#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/gis/maps/wms/WMSCapabilities.h"
#include "quarnel/protocols/http/Request.h"

namespace quarnel::gis {

/// A GetCapabilities request.
class QUARNEL_API WMSCapabilitiesRequest : public protocols::http::Request {
public:
    /// The answer goes into `text` as it is or, if that is null, into `capabilities`. Both are
    /// borrowed.
    WMSCapabilitiesRequest(WMSCapabilities* capabilities, std::string* text,
                           const std::string& host, unsigned short port, const std::string& path);

    std::string getHost() const override { return _host; }
    unsigned short getPort() const override { return _port; }
    std::string getPath() const override { return _path; }
    std::string getQuery() const override { return "SERVICE=WMS&REQUEST=GetCapabilities"; }
    bool responseReceived(Buffer& body, const Headers& headers) override;
    virtual bool isValid() const { return !_host.empty() && !_path.empty(); }

private:
    void readDocument(Buffer& body);
    static void removeDocumentType(std::string& document);

    WMSCapabilities* _capabilities;
    std::string* _text;
    std::string _host;
    unsigned short _port;
    std::string _path;
};

}  // namespace quarnel::gis
