/*
 * Passes the public operations on to a TerrainRenderer, which exists once initialize() has
 * succeeded. Before that, synthesis answers NOT_READY, imageToGround() fails and reset() does
 * nothing. The grey-scale setting is kept here as well, so it can be chosen before there is a
 * renderer.
 */
#include "quarnel/vision/ImageSynthesizer.h"

#include "core/src/vision/georegistration/synthesis/TerrainRenderer.h"
#include "libs/checks/Guarded.h"

namespace quarnel::vision {

ImageSynthesizer::ImageSynthesizer() = default;
ImageSynthesizer::~ImageSynthesizer() = default;

bool ImageSynthesizer::initialize(gis::MapClient* mapClient, gis::Geodesy* geodesy) {
    // A second call succeeds without looking at its arguments: the first map client and geodesy
    // stay in use.
    if (isInitialized()) return true;
    if (!mapClient || !mapClient->isInitialized() || !geodesy) return false;
    return checks::guarded([&] {
        _renderer = std::make_unique<TerrainRenderer>(*mapClient, *geodesy);
        // Hands over a setting that was made before the renderer existed.
        synchronizeAllSettings();
        return true;
    });
}

bool ImageSynthesizer::isInitialized() const {
    return _renderer != nullptr;
}

void ImageSynthesizer::reset() {
    if (_renderer) _renderer->reset();
}

ImageSynthesizer::ResultEnum ImageSynthesizer::synthesize(Image& image, const Size& size,
                                                          const gis::CameraMetadata& camera) {
    if (!_renderer) return NOT_READY;
    // The renderer may throw when memory runs out, so its work runs inside the guard.
    return checks::guarded([&] { return _renderer->synthesize(image, size, camera); }, IMAGE_ERROR);
}

ImageSynthesizer::ResultEnum ImageSynthesizer::synthesize(gis::CameraMetadata& camera, Image& image,
                                                          const Size& size) {
    if (!_renderer) return NOT_READY;
    return checks::guarded([&] { return _renderer->synthesize(camera, image, size); }, IMAGE_ERROR);
}

void ImageSynthesizer::setGrayScale(bool grayScale) {
    _grayScale = grayScale;
    synchronizeAllSettings();
}

bool ImageSynthesizer::imageToGround(gis::GeoCoordinate& ground, const Point<double>& pixel) const {
    return _renderer && _renderer->imageToGround(ground, pixel);
}

bool ImageSynthesizer::imageToGround(gis::GeoCoordinate& ground, const Point<int>& pixel) const {
    // A whole-numbered pixel stands for its centre: (10, 20) is looked up at (10.5, 20.5).
    return imageToGround(ground, Point<double>(pixel.getX() + 0.5, pixel.getY() + 0.5));
}

void ImageSynthesizer::synchronizeAllSettings() const {
    if (_renderer) _renderer->setGrayScale(_grayScale);
}

}  // namespace quarnel::vision
