#pragma once

#include <optional>
#include <span>
#include <vector>

#include "core/src/vision/mosaic/still/input/ImageMetadata.h"
#include "libs/numerics/tnl_matrix.h"
#include "quarnel/gis/GeoCoordinate.h"

namespace quarnel::vision::sim {

/// Where the camera was; nothing for an image without a position.
std::optional<gis::GeoCoordinate> getPosition(const ImageMetadata& record);

/// East, north and up in metres. With a geodesy, which is borrowed, altitudes are above its geoid.
class LocalFrame {
public:
    LocalFrame(const gis::GeoCoordinate& origin, const gis::Geodesy* geodesy)
        : _origin(origin), _geodesy(geodesy) {}

    /// The frame amid one place or more, at height 0. A few wild ones do not move it.
    static LocalFrame centredOn(std::span<const gis::GeoCoordinate> places,
                                const gis::Geodesy* geodesy);

    tnl_vector_3 toENU(const gis::GeoCoordinate& place) const;
    /// Throws tnl_exception for an origin that is not on the Earth.
    tnl_matrix_4x4 getTransformToECEF() const;

private:
    gis::GeoCoordinate _origin;
    const gis::Geodesy* _geodesy;
};

}  // namespace quarnel::vision::sim
