#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/gis/maps/MapClient.h"
#include "quarnel/gis/maps/wms/WMSCapabilities.h"

namespace quarnel::gis {

/// Maps and tiles from an OGC Web Map Service. A tile needs a geographic datum. Its rows are evenly
/// spaced in latitude, or in Mercator as its edges are, if the reference system is "EPSG:3857".
class QUARNEL_API WMSClient : public MapClient {
public:
    static inline const std::string DEFAULT_VERSION = "1.1.1";

    ~WMSClient() override;

    using MapClient::initialize;
    virtual bool initialize(const std::string& cacheDirectory, const std::string& host,
                            const std::string& path, unsigned short port,
                            const std::string& version, bool useCRS,
                            const std::string& referenceSystem);

    /// These ask the server that they are given, which picks the version. They need an initialised
    /// client, and set `error` only when they fail.
    virtual bool getCapabilities(WMSCapabilities& capabilities, std::string& error,
                                 const std::string& host, unsigned short port,
                                 const std::string& path);
    virtual bool getCapabilitiesXML(std::string& document, std::string& error,
                                    const std::string& host, unsigned short port,
                                    const std::string& path);

    /// With "1.3.0", a box of degrees in an EPSG system is sent latitude first.
    const std::string& getVersion() const { return _version; }
    void setVersion(const std::string& version) { _version = version; }
    /// Unless empty, it is sent in place of the datum's EPSG code. It must then be a system of
    /// degrees, or "EPSG:3857", whose metres are computed; with a UTM datum, one of UTM.
    const std::string& getReferenceSystem() const { return _referenceSystem; }
    void setReferenceSystem(const std::string& system) { _referenceSystem = system; }
    /// Whether that goes under "CRS", as version 1.3.0 wants, or under "SRS".
    bool getUseCRS() const { return _useCRS; }
    void setUseCRS(bool useCRS) { _useCRS = useCRS; }
    /// Both are stored percent-encoded.
    const std::string& getLayer() const { return _layer; }
    void setLayer(const std::string& layer);
    const std::string& getStyle() const { return _style; }
    void setStyle(const std::string& style);

protected:
    MapRequest* createRequest(Image* image, const TileTag& tile) override;
    MapRequest* createRequest(Image* image, const Size& size, const UTMBounds& bounds) override;
    MapRequest* createRequest(Image* image, double& resolution, const GeoBounds& bounds) override;

private:
    bool fetch(protocols::http::Request& request, std::string& error);

    std::string _version = DEFAULT_VERSION;
    std::string _referenceSystem;
    bool _useCRS = false;
    std::string _layer;
    std::string _style;
};

}  // namespace quarnel::gis
