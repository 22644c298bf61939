#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/gis/maps/GoogleMapsClient.h"
#include "quarnel/gis/maps/MapRequest.h"

namespace quarnel::gis {

/// Asks for a static map by its centre and level, with the key that the client has at this moment.
class QUARNEL_API GoogleMapsRequest : public MapRequest {
public:
    /// The rows fetched above and below a tile and then cut off, where the service puts notices.
    static constexpr unsigned int TILE_MARGIN = 32;

    GoogleMapsRequest(GoogleMapsClient* client, Image* image, const Size& size, unsigned int level,
                      const GeoBounds& bounds);
    GoogleMapsRequest(GoogleMapsClient* client, Image* image, const TileTag& tile);

    std::string getQuery() const override;
    bool readImage(Buffer& data, MapClient::ImageFormatEnum format) override;

protected:
    std::string getPublicMessage() const override;

private:
    GeoCoordinate getCenter() const;

    std::string _accessKey;
};

}  // namespace quarnel::gis
