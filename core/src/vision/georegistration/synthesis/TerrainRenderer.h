/*
 * Declares the renderer and the state it carries from one synthesis to the next: the footprint,
 * the image size and the tiles. The map client and the geodesy are held by reference and must
 * outlive it.
 */
#pragma once

#include <map>
#include <memory>
#include <vector>

#include "quarnel/gis/FourCorners.h"
#include "quarnel/gis/maps/MapClient.h"
#include "quarnel/vision/ImageSynthesizer.h"

namespace quarnel::vision {

struct TileRecord {
    Image image;  ///< In the colour space of the rendering, north at the top.
    Matrix<float> elevations;
};

/// The work of `ImageSynthesizer`, whose operations these are. Throws when memory runs out.
class TerrainRenderer {
public:
    using ResultEnum = ImageSynthesizer::ResultEnum;

    TerrainRenderer(gis::MapClient& mapClient, const gis::Geodesy& geodesy);

    void reset();
    void setGrayScale(bool grayScale);
    ResultEnum synthesize(Image& image, const Size& size, const gis::CameraMetadata& camera);
    // Narrows the camera's field of view when corners of the image miss the ground.
    ResultEnum synthesize(gis::CameraMetadata& camera, Image& image, const Size& size);
    bool imageToGround(gis::GeoCoordinate& ground, const Point<double>& pixel) const;

private:
    bool updateFourCorners(const gis::CameraMetadata& camera);
    bool updateFourCornersNarrowing(gis::CameraMetadata& camera);
    ResultEnum updateTileCache(gis::DigitalElevationModel& model);
    ResultEnum fetch(const gis::TileTag& tag, gis::DigitalElevationModel& model);
    ResultEnum renderTerrain(Image& output, const Size& size, const gis::CameraMetadata& camera);

    gis::MapClient& _mapClient;
    const gis::Geodesy& _geodesy;
    gis::FourCorners _footprint;
    Image::ColorSpaceEnum _colorSpace = Image::GREYSCALE;
    // Whether the footprint and image size belong to a finished image.
    bool _rendered = false;
    Size _imageSize;
    // The tiles of the current footprint, in the order in which they join the mesh.
    std::vector<gis::TileTag> _renderList;
    // Holds tiles of the render list, and after a failed fetch perhaps not all of them.
    std::map<gis::TileTag, std::unique_ptr<TileRecord>> _tiles;
    // Compared by address and not dereferenced.
    const gis::DigitalElevationModel* _modelOfTiles = nullptr;
};

}  // namespace quarnel::vision
