/*
 * Answers map queries for UTM rectangles, geographic rectangles and tiles, either waiting for the
 * image or not. A query converts its corners to the kind of coordinates the client works in,
 * checks them, and has a request created and put in the list that owns it. The request is then
 * answered from the cache or, unless the client works offline, handed to the HTTP client.
 * Synchronous requests are deleted before the query returns, others are marked disposable and
 * removed by a later one. The mutex guards the request list and the listeners.
 */
#include "quarnel/gis/maps/MapClient.h"

#include <algorithm>
#include <cmath>

#include "core/src/gis/maps/Bounds.h"
#include "quarnel/base/Logger.h"
#include "quarnel/gis/Geodesy.h"
#include "quarnel/gis/maps/MapListener.h"
#include "quarnel/gis/maps/MapRequest.h"

namespace quarnel::gis {

using protocols::http::Request;

namespace {

// A rectangle across the 180th meridian fails here: from 179 to -179 the first longitude is not
// the smaller one.
template <class Bounds>
bool isRectangle(const Bounds& bounds) {
    return maps::isComplete(bounds.first) && maps::isComplete(bounds.second) &&
           maps::isOrdered(bounds);
}

// Eastings and northings of different zones or hemispheres have different origins, so their
// differences would mean nothing.
bool liesInOneZone(const MapClient::UTMBounds& bounds) {
    return bounds.first.getZone() == bounds.second.getZone() &&
           bounds.first.getHemisphere() == bounds.second.getHemisphere();
}

/// The angle between grid north and true north, from how far the centre line drifts in longitude.
double measureRotation(const MapClient::UTMBounds& bounds) {
    const auto& [northWest, southEast] = bounds;
    const auto onCenterLine = [&](double northing) {
        const double easting = (northWest.getEasting() + southEast.getEasting()) / 2;
        return Geodesy::convertUTMtoGeodetic(
            {northWest.getZone(), northWest.getHemisphere(), easting, northing});
    };
    const double top = northWest.getNorthing(), bottom = southEast.getNorthing();
    const double latitude = onCenterLine((top + bottom) / 2).getLatitude();
    const double north = onCenterLine(top).getLongitude();
    const double south = onCenterLine(bottom).getLongitude();
    // Both points are put on the middle latitude, so that just the difference in longitude counts.
    const double drift = Geodesy::getEllipsoidDistance({latitude, north}, {latitude, south});
    // A top 100 m east of the bottom over a height of 10000 m gives atan2(-100, 10000), about
    // -0.01 radians.
    return std::atan2(north > south ? -drift : drift, top - bottom);
}

}  // namespace

MapListener::~MapListener() = default;

MapClient::MapClient() = default;

MapClient::~MapClient() {
    reset();
}

bool MapClient::initialize(const std::string& cacheDirectory, const std::string& host,
                           const std::string& path, unsigned short port) {
    // Threads and requests of an earlier start go before the settings they may be using change.
    reset();
    _host = host;
    _path = path;
    _port = port;
    _initialized = initializeCache(cacheDirectory) &&
                   _httpClient.start(1, _maximumThreadCount, ThreadPool::LIFO);
    return _initialized;
}

bool MapClient::initializeCache(const std::string& directory) {
    return _cache.initialize(directory);
}

bool MapClient::abort() {
    return _httpClient.stop();
}

void MapClient::reset() {
    // The HTTP client is given plain pointers to the requests, so it is shut down before the list
    // that owns them is emptied.
    _httpClient.shutdown();
    clearAllRequests();
}

bool MapClient::setTileSize(unsigned int size) {
    if (size < _nativeTileSize) return false;
    _tileSize = size;
    return true;
}

// ---- Queries ----

MapClient::StatusEnum MapClient::getMap(Image* image, double& rotation, double& resolution,
                                        const UTMBounds& bounds) {
    return queryMap(image, rotation, resolution, bounds, true);
}

MapClient::StatusEnum MapClient::getMap(Image* image, double& rotation, double& resolution,
                                        const GeoBounds& bounds) {
    return queryMap(image, rotation, resolution, bounds, true);
}

MapClient::StatusEnum MapClient::getMapTile(Image* image, const TileTag& tile, bool greyscale) {
    return queryMap(image, tile, true, greyscale);
}

MapClient::StatusEnum MapClient::requestMap(Image* image, double& rotation, double& resolution,
                                            const UTMBounds& bounds) {
    return queryMap(image, rotation, resolution, bounds, false);
}

MapClient::StatusEnum MapClient::requestMap(Image* image, double& rotation, double& resolution,
                                            const GeoBounds& bounds) {
    return queryMap(image, rotation, resolution, bounds, false);
}

MapClient::StatusEnum MapClient::requestMapTile(Image* image, const TileTag& tile, bool greyscale) {
    return queryMap(image, tile, false, greyscale);
}

MapClient::StatusEnum MapClient::queryMap(Image* image, double& rotation, double& resolution,
                                          const GeoBounds& bounds, bool synchronous) {
    if (!isInitialized()) return NOT_INITIALIZED;
    // Refuses NaN as well as zero and negative values.
    if (!(resolution > 0)) return FAILURE;
    // The other overload converts just when the datum is not UTM, so the two do not call each
    // other in circles.
    if (hasUTMDatum()) {
        const UTMBounds converted(Geodesy::convertGeodeticToUTM(bounds.first),
                                  Geodesy::convertGeodeticToUTM(bounds.second));
        return queryMap(image, rotation, resolution, converted, synchronous);
    }
    rotation = 0;
    if (!isRectangle(bounds)) return FAILURE;
    return queryMap(getRequest(image, resolution, bounds), synchronous);
}

MapClient::StatusEnum MapClient::queryMap(Image* image, double& rotation, double& resolution,
                                          const UTMBounds& bounds, bool synchronous) {
    if (!isInitialized()) return NOT_INITIALIZED;
    if (!(resolution > 0)) return FAILURE;
    if (!hasUTMDatum()) {
        // Two corners are converted, not four: as grid north and true north can differ, the result
        // covers the area approximately.
        const GeoBounds converted(Geodesy::convertUTMtoGeodetic(bounds.first),
                                  Geodesy::convertUTMtoGeodetic(bounds.second));
        return queryMap(image, rotation, resolution, converted, synchronous);
    }
    // Checked first, since measureRotation takes the zone of one corner for both and needs a
    // height above zero.
    if (!isRectangle(bounds) || !liesInOneZone(bounds)) return FAILURE;
    rotation = measureRotation(bounds);
    Size size;
    if (!calculateImageSize(size, resolution,
                            bounds.second.getEasting() - bounds.first.getEasting(),
                            bounds.first.getNorthing() - bounds.second.getNorthing())) {
        return FAILURE;
    }
    return queryMap(getRequest(image, size, bounds), synchronous);
}

MapClient::StatusEnum MapClient::queryMap(Image* image, const TileTag& tile, bool synchronous,
                                          bool greyscale) {
    if (!isInitialized()) return NOT_INITIALIZED;
    if (!tile.isValid()) return FAILURE;
    MapRequest* const request = getRequest(image, tile);
    if (request) request->setGreyscale(greyscale);
    return queryMap(request, synchronous);
}

MapClient::StatusEnum MapClient::queryMap(MapRequest* request, bool synchronous) {
    if (!request) return INVALID_REQUEST;
    // The new request is already listed but not yet marked disposable, so it stays.
    clearFinishedRequests();
    StatusEnum result = FAILURE;
    if (_cache.loadImage(request)) {
        result = convertStatus(request->getStatus());
    } else if (!_workOffline) {
        // download disposes of the request itself, so the deletion below must not be reached.
        return download(request, synchronous);
    }
    deleteRequest(request);
    return result;
}

MapClient::StatusEnum MapClient::download(MapRequest* request, bool synchronous) {
    if (!_httpClient.addRequest(request, synchronous)) {
        // The message has to be read before the request is deleted.
        Logger::log("MapClient", "queryMap", request->getPublicMessage());
        deleteRequest(request);
        return FAILURE;
    }
    // A request has "succeeded" while its image is still being decoded, which may yet fail.
    const bool hasEnded = request->isFinished() || request->getStatus() == Request::ABORTED;
    // Read now, as neither branch below leaves a request that may still be used.
    const StatusEnum result = hasEnded ? convertStatus(request->getStatus()) : DOWNLOADING;
    if (synchronous) {
        deleteRequest(request);
    } else {
        // From here on a query in another thread may delete the request.
        request->setDisposable();
    }
    return result;
}

MapClient::StatusEnum MapClient::convertStatus(Request::StatusEnum status) {
    switch (status) {
        case Request::SUCCEEDED: return SUCCESS;
        case Request::ABORTED: return ABORTED;
        case Request::DOWNLOADING: return DOWNLOADING;
        case Request::INVALID_OBJECT_RECEIVED: return BLANK;
        default: return FAILURE;
    }
}

bool MapClient::isBlank(const Image& image) {
    constexpr double kLargestShare = 0.95;
    double shares[256];
    // An image without a histogram counts as blank. Of the 65536 pixels of a 256 by 256 tile,
    // 62260 in one bin are enough, 62259 are not.
    return !image.getNormalizedLuminosityHistogram(shares) ||
           std::ranges::max(shares) > kLargestShare;
}

// ---- Requests ----

MapRequest* MapClient::getRequest(Image* image, const TileTag& tile) {
    return enqueueRequest(createRequest(image, tile));
}

MapRequest* MapClient::getRequest(Image* image, const Size& size, const UTMBounds& bounds) {
    return enqueueRequest(createRequest(image, size, bounds));
}

MapRequest* MapClient::getRequest(Image* image, double& resolution, const GeoBounds& bounds) {
    return enqueueRequest(createRequest(image, resolution, bounds));
}

MapRequest* MapClient::enqueueRequest(MapRequest* request) {
    // Owned from the start, so a refused request is deleted on return. The plain pointer given
    // back lasts until the request leaves the list.
    std::unique_ptr<MapRequest> owned(request);
    if (!request || !request->isValid()) return nullptr;
    const std::lock_guard lock(_mutex);
    _requests.push_back(std::move(owned));
    return request;
}

void MapClient::deleteRequest(MapRequest* request) {
    const std::lock_guard lock(_mutex);
    _requests.remove_if([request](const auto& listed) { return listed.get() == request; });
}

void MapClient::clearFinishedRequests() {
    const std::lock_guard lock(_mutex);
    _requests.remove_if([](const auto& listed) { return listed->isDisposable(); });
}

void MapClient::clearAllRequests() {
    const std::lock_guard lock(_mutex);
    _requests.clear();
}

// ---- Listeners ----

void MapClient::addListener(MapListener* listener) {
    const std::lock_guard lock(_mutex);
    // With null kept out, requestFinished can call each listener unchecked.
    if (listener) _listeners.insert(listener);
}

// Waits for a running requestFinished to get through its listeners, so the listener gets no call
// after this returns and may then be destroyed.
bool MapClient::removeListener(MapListener* listener) {
    const std::lock_guard lock(_mutex);
    return _listeners.erase(listener) != 0;
}

void MapClient::requestFinished(MapRequest* request, bool fromCache) {
    // Done before taking the lock, so that writing the file does not hold up queries waiting for
    // it.
    if (!fromCache) _cache.storeImage(request);
    const StatusEnum status = convertStatus(request->getStatus());
    const std::lock_guard lock(_mutex);
    if (status != SUCCESS) Logger::log("MapClient", "requestFinished", request->getPublicMessage());
    // Called under the lock, so a slow listener delays queries that list or delete requests.
    for (MapListener* listener : _listeners) {
        if (const TileTag* tile = request->getTileTag()) {
            listener->updated(request->getImage(), *tile, status);
        } else {
            listener->updated(request->getImage(), status);
        }
    }
}

}  // namespace quarnel::gis
