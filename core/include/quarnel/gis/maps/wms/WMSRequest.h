#pragma once

#include <optional>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/gis/maps/MapRequest.h"
#include "quarnel/gis/maps/wms/WMSClient.h"

namespace quarnel::gis {

/// A GetMap request, for the layer and style that the client has at this moment.
class QUARNEL_API WMSRequest : public MapRequest {
public:
    explicit WMSRequest(WMSClient* client);
    WMSRequest(WMSClient* client, Image* image, const Size& size, const GeoBounds& bounds);
    WMSRequest(WMSClient* client, Image* image, const Size& size, const UTMBounds& bounds);
    WMSRequest(WMSClient* client, Image* image, const TileTag& tile);

    /// Empty when the bounds are not in order or do not suit the client's datum.
    std::string getQuery() const override;

    /// Already percent-encoded. They have no effect once the query has been composed.
    void setLayer(const std::string& layer) { _layer = layer; }
    void setStyle(const std::string& style) { _style = style; }

private:
    struct Box {
        double west, south, east, north;
    };

    std::optional<Box> getBox() const;
    std::string formatBox(const Box& box, const std::string& referenceSystem) const;

    WMSClient* _wmsClient;
    std::string _layer = _wmsClient->getLayer();
    std::string _style = _wmsClient->getStyle();
};

}  // namespace quarnel::gis
