/*
 * Connects the map client to a WMS server: it keeps the settings that go into map queries, fetches
 * capabilities, and creates the requests for tiles and images. The settings are read later by
 * WMSRequest when it builds its query. Both capabilities calls wait for their answer in fetch(),
 * which needs an initialized client.
 */
#include "quarnel/gis/maps/wms/WMSClient.h"

#include "quarnel/gis/maps/wms/WMSCapabilitiesRequest.h"
#include "quarnel/gis/maps/wms/WMSRequest.h"
#include "quarnel/protocols/http/URL.h"

namespace quarnel::gis {

namespace http = protocols::http;

// Runs while the members of this class still exist; by the time of the base destructor they are
// gone.
WMSClient::~WMSClient() {
    reset();
}

bool WMSClient::initialize(const std::string& cacheDirectory, const std::string& host,
                           const std::string& path, unsigned short port, const std::string& version,
                           bool useCRS, const std::string& referenceSystem) {
    // If the base class refuses, the settings below keep their former values.
    if (!MapClient::initialize(cacheDirectory, host, path, port)) return false;
    _version = version;
    _useCRS = useCRS;
    // May be empty: WMSRequest then uses the code that the client works out for the request.
    _referenceSystem = referenceSystem;
    return true;
}

// Encoded here because WMSRequest joins the layer into the query unchanged. Pass the plain name:
// one that already holds %20 would end up with %2520.
void WMSClient::setLayer(const std::string& layer) {
    _layer = http::percentEncode(layer);
}

void WMSClient::setStyle(const std::string& style) {
    _style = http::percentEncode(style);
}

bool WMSClient::getCapabilities(WMSCapabilities& capabilities, std::string& error,
                                const std::string& host, unsigned short port,
                                const std::string& path) {
    // A local object will do, since fetch() adds it as a synchronous request. With no text target
    // the document is parsed.
    WMSCapabilitiesRequest request(&capabilities, nullptr, host, port, path);
    return fetch(request, error);
}

bool WMSClient::getCapabilitiesXML(std::string& document, std::string& error,
                                   const std::string& host, unsigned short port,
                                   const std::string& path) {
    // With no capabilities object, the text arrives unparsed.
    WMSCapabilitiesRequest request(nullptr, &document, host, port, path);
    return fetch(request, error);
}

bool WMSClient::fetch(http::Request& request, std::string& error) {
    if (!isInitialized()) {
        error = "WMS Client is not initialized";
        return false;
    }
    // The status is looked at only if the request could be added. An added request may still have
    // failed, for instance on a document that does not parse.
    const bool succeeded = _httpClient.addRequest(&request, /*synchronous*/ true) &&
                           request.getStatus() == http::Request::SUCCEEDED;
    // On success error is left alone, so callers should go by the return value.
    if (!succeeded) error = request.getMessage();
    return succeeded;
}

MapRequest* WMSClient::createRequest(Image* image, const TileTag& tile) {
    return new WMSRequest(this, image, tile);
}

MapRequest* WMSClient::createRequest(Image* image, const Size& size, const UTMBounds& bounds) {
    return new WMSRequest(this, image, size, bounds);
}

// Derives the pixel size from the resolution and the bounds. Callers must expect null, which is
// returned before anything is allocated when no size can be found.
MapRequest* WMSClient::createRequest(Image* image, double& resolution, const GeoBounds& bounds) {
    Size size;
    if (!calculateImageSize(size, resolution, bounds)) return nullptr;
    return new WMSRequest(this, image, size, bounds);
}

}  // namespace quarnel::gis
