/*
 * Creates Google Maps requests for tiles and geographic rectangles. A rectangle first gets a zoom
 * level and a size in pixels, by going down from the level for the wanted resolution until the
 * image fits the maximum size; the resolution reached goes back to the caller. A null request
 * stands for a query that cannot be served and makes MapClient answer INVALID_REQUEST.
 */
#include "quarnel/gis/maps/GoogleMapsClient.h"

#include <algorithm>
#include <cmath>

#include "quarnel/gis/Geodesy.h"
#include "quarnel/gis/maps/GoogleMapsRequest.h"

namespace quarnel::gis {

GoogleMapsClient::GoogleMapsClient() {
    _nativeTileSize = NATIVE_TILE_SIZE;
    setMaximumImageSize({MAXIMUM_TILE_SIZE, MAXIMUM_TILE_SIZE});
}

GoogleMapsClient::~GoogleMapsClient() {
    // Done here as well as in the base class, so that the HTTP threads are shut down while this
    // part of the object still exists.
    reset();
}

bool GoogleMapsClient::initialize(const std::string& cacheDirectory, const std::string& accessKey,
                                  const std::string& host, const std::string& path,
                                  unsigned short port) {
    if (!MapClient::initialize(cacheDirectory, host, path, port)) return false;
    _accessKey = accessKey;
    return true;
}

bool GoogleMapsClient::setTileSize(unsigned int size) {
    // A tile is asked for with a margin above and below, and the sum has to fit the largest image.
    return size <= MAXIMUM_TILE_SIZE - 2 * GoogleMapsRequest::TILE_MARGIN &&
           MapClient::setTileSize(size);
}

MapRequest* GoogleMapsClient::createRequest(Image* image, const TileTag& tile) {
    return new GoogleMapsRequest(this, image, tile);
}

MapRequest* GoogleMapsClient::createRequest(Image*, const Size&, const UTMBounds&) {
    return nullptr;
}

MapRequest* GoogleMapsClient::createRequest(Image* image, double& resolution,
                                            const GeoBounds& bounds) {
    Size size;
    unsigned int level = 0;
    if (!calculateImageSize(size, resolution, level, bounds)) return nullptr;
    return new GoogleMapsRequest(this, image, size, level, bounds);
}

bool GoogleMapsClient::calculateImageSize(Size& size, double& resolution, unsigned int& level,
                                          const GeoBounds& bounds) const {
    const auto& [northWest, southEast] = bounds;
    const GeoCoordinate center = getCenter(bounds);
    const double latitude = center.getLatitude(), longitude = center.getLongitude();
    // Along the parallel, as on the map: the shortest way cuts across it, or goes round the back.
    const double width = Geodesy::getLongitudeDegreeLength(latitude) *
                         (southEast.getLongitude() - northWest.getLongitude());
    const double height = Geodesy::getEllipsoidDistance({southEast.getLatitude(), longitude},
                                                        {northWest.getLatitude(), longitude});
    // Written so that NaN fails too.
    if (!(resolution > 0 && width > 0 && height > 0)) return false;

    const Size& largest = getMaximumImageSize();
    for (level = std::min(calculateLevel(resolution, latitude), TileTag::MAXIMUM_LEVEL);; --level) {
        const double metresPerPixel = calculateResolution(level, latitude);
        // Kept as doubles until they are known to fit, since converting a value out of range to
        // unsigned int is undefined.
        const double columns = std::round(width / metresPerPixel);
        const double rows = std::round(height / metresPerPixel);
        if (columns <= largest.getWidth() && rows <= largest.getHeight()) {
            size.set(static_cast<unsigned int>(columns), static_cast<unsigned int>(rows));
            resolution = metresPerPixel;
            return true;
        }
        // Tested before the decrement, which would wrap an unsigned 0 round to the largest value.
        if (level == 0) return false;
    }
}

}  // namespace quarnel::gis
