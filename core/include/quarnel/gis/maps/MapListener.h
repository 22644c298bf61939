#pragma once

#include "quarnel/Export.h"
#include "quarnel/gis/maps/MapClient.h"

namespace quarnel::gis {

/// Hears how the requests of a map client end, on the thread that ends them, one at a time. The
/// client is locked meanwhile: a listener may use its getters and its geometry, and nothing else.
class QUARNEL_API MapListener {
public:
    virtual ~MapListener();

    /// For a tile.
    virtual void updated(Image* /*image*/, const TileTag& /*tile*/, MapClient::StatusEnum) {}
    /// For a map.
    virtual void updated(Image* /*image*/, MapClient::StatusEnum) {}
};

}  // namespace quarnel::gis
