#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/gis/maps/MapClient.h"

namespace quarnel::gis {

/// Satellite imagery from the Google Static Maps service, which takes no UTM maps. The access key
/// travels unencrypted, as part of each query.
class QUARNEL_API GoogleMapsClient : public MapClient {
public:
    static inline const std::string DEFAULT_HOST = "maps.googleapis.com";
    static inline const std::string DEFAULT_PATH = "maps/api/staticmap";
    static constexpr unsigned short DEFAULT_PORT = 80;
    static constexpr unsigned int NATIVE_TILE_SIZE = 256;
    /// The longest side of an image that the service delivers.
    static constexpr unsigned int MAXIMUM_TILE_SIZE = 640;

    GoogleMapsClient();
    ~GoogleMapsClient() override;

    using MapClient::initialize;
    virtual bool initialize(const std::string& cacheDirectory, const std::string& accessKey,
                            const std::string& host, const std::string& path, unsigned short port);

    /// At most 576, since a tile is fetched with a margin.
    bool setTileSize(unsigned int size) override;
    const std::string& getAccessKey() const { return _accessKey; }
    void setAccessKey(const std::string& key) { _accessKey = key; }

protected:
    MapRequest* createRequest(Image* image, const TileTag& tile) override;
    MapRequest* createRequest(Image* image, const Size& size, const UTMBounds& bounds) override;
    MapRequest* createRequest(Image* image, double& resolution, const GeoBounds& bounds) override;

private:
    /// Goes from the level of `resolution` to coarser ones until the map fits; false if none does.
    virtual bool calculateImageSize(Size& size, double& resolution, unsigned int& level,
                                    const GeoBounds& bounds) const;

    std::string _accessKey;
};

}  // namespace quarnel::gis
