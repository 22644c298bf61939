#pragma once

#include <memory>

#include "quarnel/Export.h"
#include "quarnel/base/Point.h"
#include "quarnel/base/Size.h"
#include "quarnel/gis/CameraMetadata.h"
#include "quarnel/image/Image.h"

namespace quarnel::gis {
class MapClient;
}

namespace quarnel::vision {

class TerrainRenderer;

/// Renders what a camera would see of map tiles draped over the terrain. The tiles of one rendering
/// are kept for the next. For one thread at a time, which waits for the tiles.
class QUARNEL_API ImageSynthesizer {
public:
    enum ResultEnum : int {
        SUCCESS = 0,
        /// Not initialised, the pose is incomplete, or the geodesy has no elevation model.
        NOT_READY = 1,
        FOOTPRINT_ERROR = 2,  ///< A corner of the view finds no ground within 50 km.
        MAP_ERROR = 3,        ///< A tile was not delivered. The image is untouched.
        IMAGE_ERROR = 4,      ///< No memory, an empty size, or an image that cannot be reshaped.
    };

    ImageSynthesizer();
    ~ImageSynthesizer();

    /// Borrows both; the client must be initialised. After one success, further calls return true
    /// and change nothing.
    bool initialize(gis::MapClient* mapClient, gis::Geodesy* geodesy);
    bool isInitialized() const;

    /// Forgets the last rendering and the tiles.
    void reset();

    /// The image becomes `GREYSCALE` or `RGB24`, top row first, and black where no ground is drawn.
    ResultEnum synthesize(Image& image, const Size& size, const gis::CameraMetadata& camera);

    /// The same, but a view that reaches the horizon is narrowed, in `camera` too, until its
    /// corners look 5 degrees below it.
    ResultEnum synthesize(gis::CameraMetadata& camera, Image& image, const Size& size);

    /// On by default. A change does what `reset` does.
    void setGrayScale(bool grayScale);
    bool isGrayScale() const { return _grayScale; }

    /// The ground at a position in the last rendering, with its altitude above the geoid; false
    /// unless that succeeded. The integer form stands for the centre of a pixel.
    bool imageToGround(gis::GeoCoordinate& ground, const Point<double>& pixel) const;
    bool imageToGround(gis::GeoCoordinate& ground, const Point<int>& pixel) const;

private:
    void synchronizeAllSettings() const;

    std::unique_ptr<TerrainRenderer> _renderer;
    bool _grayScale = true;
};

}  // namespace quarnel::vision
