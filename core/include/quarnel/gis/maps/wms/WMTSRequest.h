#pragma once

#include "quarnel/Export.h"
#include "quarnel/gis/maps/wms/WMSRequest.h"

namespace quarnel::gis {

/// Has no query, and so fails with `EMPTY_REQUEST`: tile services are not supported.
class QUARNEL_API WMTSRequest : public WMSRequest {
public:
    WMTSRequest(WMSClient* client, Image* image, const Size& size, const GeoBounds& bounds)
        : WMSRequest(client, image, size, bounds) {}
    WMTSRequest(WMSClient* client, Image* image, const TileTag& tile)
        : WMSRequest(client, image, tile) {}

    std::string getQuery() const override { return {}; }
};

}  // namespace quarnel::gis
