#pragma once

#include <atomic>
#include <list>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Size.h"
#include "quarnel/gis/GeoCoordinate.h"
#include "quarnel/gis/UTMCoordinate.h"
#include "quarnel/gis/maps/MapCache.h"
#include "quarnel/gis/maps/TileTag.h"
#include "quarnel/image/Image.h"
#include "quarnel/protocols/http/Client.h"

namespace quarnel::gis {

class DigitalElevationModel;
class MapListener;
class MapRequest;

/// Fetches maps (a rectangle on the ground) and tiles from a service, through a file cache.
///
/// Configure it, then `initialize` it. From then on any thread may query it, `abort`, and add or
/// remove listeners. A subclass calls `reset` in its destructor, since workers call into it.
///
/// "Units" are normalised Mercator coordinates, in which the world spans -1 to 1 both ways.
class QUARNEL_API MapClient {
public:
    enum StatusEnum : int {
        SUCCESS = 0,
        NOT_INITIALIZED = 1,
        INVALID_REQUEST = 2,  ///< The service can form no request of the arguments.
        FAILURE = 3,          ///< Bad arguments, a failed download, or offline and not cached.
        ABORTED = 4,
        DOWNLOADING = 5,  ///< The listeners will hear the outcome.
        BLANK = 6,        ///< The service has no imagery there.
    };

    enum ImageFormatEnum : int { PNG = 0, PNG32 = 1, GIF = 2, JPEG = 3 };

    /// Names the reference system to the server. No coordinates are shifted between datums.
    enum DatumEnum : int {
        WGS72 = 0,
        WGS84 = 1,
        NAD83 = 2,
        OSGB36 = 3,
        WGS84_UTM = 4,
        NAD83_UTM = 5,
    };

    /// The north-west corner, then the south-east one.
    using GeoBounds = std::pair<GeoCoordinate, GeoCoordinate>;
    using UTMBounds = std::pair<UTMCoordinate, UTMCoordinate>;

    static constexpr unsigned int DEFAULT_TILE_SIZE = 256;
    static constexpr unsigned int DEFAULT_ELEVATION_GRID_SIZE = 16;

    MapClient();
    virtual ~MapClient();

    /// Drops all earlier requests. `path` has no leading "/". False, and not initialised, when the
    /// cache directory cannot be made.
    virtual bool initialize(const std::string& cacheDirectory, const std::string& host,
                            const std::string& path, unsigned short port);
    virtual bool isInitialized() const { return _initialized; }

    // ---- Queries ----
    // `resolution`, in metres per pixel, is that wanted and becomes that of the image. `rotation`
    // becomes the radians between grid north and true north: 0 unless the datum is a UTM one.
    // Unless `greyscale`, the image gets the colour space of the file that the service sends.

    virtual StatusEnum getMap(Image* image, double& rotation, double& resolution,
                              const UTMBounds& bounds);
    virtual StatusEnum getMap(Image* image, double& rotation, double& resolution,
                              const GeoBounds& bounds);
    virtual StatusEnum getMapTile(Image* image, const TileTag& tile, bool greyscale = false);

    /// These connect, and leave the download to a worker, the newest request first. After
    /// `DOWNLOADING`, leave the image alone until the listeners have heard of it, or until `abort`.
    virtual StatusEnum requestMap(Image* image, double& rotation, double& resolution,
                                  const UTMBounds& bounds);
    virtual StatusEnum requestMap(Image* image, double& rotation, double& resolution,
                                  const GeoBounds& bounds);
    virtual StatusEnum requestMapTile(Image* image, const TileTag& tile, bool greyscale = false);

    /// Ends the background downloads without telling the listeners. New ones fail until the next
    /// `initialize`.
    virtual bool abort();

    /// Borrowed until removed.
    void addListener(MapListener* listener);
    bool removeListener(MapListener* listener);
    /// For a request to call as it ends: stores its image, and tells the listeners.
    virtual void requestFinished(MapRequest* request, bool fromCache);

    // ---- Settings ----

    const std::string& getHost() const { return _host; }
    const std::string& getPath() const { return _path; }
    unsigned short getPort() const { return _port; }

    unsigned int getMaximumThreadCount() const { return _maximumThreadCount; }
    /// Takes effect at the next `initialize`.
    void setMaximumThreadCount(unsigned int count) { _maximumThreadCount = count; }
    ImageFormatEnum getFormat() const { return _format; }
    void setFormat(ImageFormatEnum format) { _format = format; }
    /// Of maps; a larger one is fetched at a coarser resolution.
    const Size& getMaximumImageSize() const { return _maximumImageSize; }
    void setMaximumImageSize(const Size& size) { _maximumImageSize = size; }
    DatumEnum getDatum() const { return _datum; }
    void setDatum(DatumEnum datum) { _datum = datum; }
    /// In pixels. A larger tile covers more ground; one below the native size is refused.
    unsigned int getTileSize() const { return _tileSize; }
    virtual bool setTileSize(unsigned int size);
    unsigned int getMaximumTileLevel() const { return _maximumTileLevel; }
    void setMaximumTileLevel(unsigned int level) { _maximumTileLevel = level; }
    /// Offline, only the cache answers.
    bool isWorkingOffline() const { return _workOffline; }
    void setWorkOffline(bool offline) { _workOffline = offline; }
    /// In milliseconds.
    unsigned int getConnectionTimeout() const { return _httpClient.getConnectionTimeout(); }
    void setConnectionTimeout(unsigned int timeout) { _httpClient.setConnectionTimeout(timeout); }
    unsigned int getDataTimeout() const { return _httpClient.getDataTimeout(); }
    void setDataTimeout(unsigned int timeout) { _httpClient.setDataTimeout(timeout); }

    // ---- Geometry ----

    GeoCoordinate getCenter(const TileTag& tile) const;
    GeoCoordinate getCenter(const GeoBounds& bounds) const;
    GeoCoordinate getCenter(const UTMBounds& bounds) const;

    /// The coarsest level whose pixels are at most a quarter larger than wanted.
    unsigned int calculateLevel(double metresPerPixel, double latitude) const;
    unsigned int calculateLevel(double unitsPerPixel) const;
    /// Metres per pixel, along the parallel.
    double calculateResolution(unsigned int level, double latitude) const;

    /// The tile lies wholly inside the world.
    bool isValidTile(const TileTag& tile) const;
    void getTileBounds(double& north, double& south, double& west, double& east,
                       const TileTag& tile) const;

    /// Replaces `tiles` by the valid ones that touch the rectangle, row by row from the north-west;
    /// by none if they are more than 2^24. `columns` also counts those outside the world. Bounds
    /// may cross the antimeridian. This form picks a level with about twice the detail of an image
    /// of `size`.
    void computeCoveringTileSet(std::vector<TileTag>& tiles, int& columns, const GeoBounds& bounds,
                                const Size& size) const;
    void computeCoveringTileSet(std::vector<TileTag>& tiles, int& columns, const GeoBounds& bounds,
                                double metresPerPixel) const;
    void computeCoveringTileSet(std::vector<TileTag>& tiles, int& columns, const GeoBounds& bounds,
                                unsigned int level) const;
    void computeCoveringTileSet(std::vector<TileTag>& tiles, int& columns, double minimumX,
                                double minimumY, double maximumX, double maximumY,
                                double unitsPerPixel) const;
    void computeCoveringTileSet(std::vector<TileTag>& tiles, int& columns, double minimumX,
                                double minimumY, double maximumX, double maximumY,
                                unsigned int level) const;

    /// 16 x 16 heights in equal Mercator steps from edge to edge, the north-west corner first.
    void computeElevationGrid(Matrix<float>& grid, const TileTag& tile,
                              DigitalElevationModel& model);

    /// Such as "EPSG:4326". A UTM datum needs a complete `corner` in one of its zones.
    bool getEPSGCode(std::string& code, const UTMCoordinate* corner = nullptr) const;

protected:
    /// What a service supplies: a request made with `new`, or null when it can form none.
    virtual MapRequest* createRequest(Image* image, const TileTag& tile) = 0;
    virtual MapRequest* createRequest(Image* image, const Size& size, const UTMBounds& bounds) = 0;
    virtual MapRequest* createRequest(Image* image, double& resolution,
                                      const GeoBounds& bounds) = 0;

    /// Each creates and enqueues a request.
    virtual MapRequest* getRequest(Image* image, const TileTag& tile);
    virtual MapRequest* getRequest(Image* image, const Size& size, const UTMBounds& bounds);
    virtual MapRequest* getRequest(Image* image, double& resolution, const GeoBounds& bounds);
    /// Takes ownership. Null for a request that is null or not valid.
    virtual MapRequest* enqueueRequest(MapRequest* request);

    StatusEnum queryMap(Image* image, double& rotation, double& resolution, const GeoBounds& bounds,
                        bool synchronous);
    StatusEnum queryMap(Image* image, double& rotation, double& resolution, const UTMBounds& bounds,
                        bool synchronous);
    StatusEnum queryMap(Image* image, const TileTag& tile, bool synchronous, bool greyscale);
    /// Serves an enqueued request, which the caller must not use afterwards.
    virtual StatusEnum queryMap(MapRequest* request, bool synchronous);

    virtual bool initializeCache(const std::string& directory);
    /// Shuts the HTTP client down and drops all requests.
    void reset();
    /// None of these is for requests that a worker may still be using.
    void deleteRequest(MapRequest* request);
    void clearAllRequests();
    void clearFinishedRequests();

    static StatusEnum convertStatus(protocols::http::Request::StatusEnum status);
    /// Empty, or more than 95% of one luminosity.
    static bool isBlank(const Image& image);

    void getTileMercatorBounds(double& minimumX, double& minimumY, double& maximumX,
                               double& maximumY, const TileTag& tile) const;
    double getPixelsPerDegreeLongitude(unsigned int level) const;
    double getUnitsPerPixel(unsigned int level) const;
    double getUnitsPerTile(unsigned int level) const;
    /// Coarsens `resolution` until the map fits the maximum image size. Lengths are in metres.
    bool calculateImageSize(Size& size, double& resolution, double width, double height) const;
    bool calculateImageSize(Size& size, double& resolution, const GeoBounds& bounds) const;

    /// Latitudes beyond the edge of the world, at 85.05 degrees, give that edge.
    static double latitudeToNormalizedMercator(double latitude);
    static double longitudeToNormalizedMercator(double longitude);
    static double normalizedMercatorToLatitude(double y);
    static double normalizedMercatorToLongitude(double x);
    static double latitudeToPixels(double latitude, double pixelsPerDegree);
    static double pixelsToLatitude(double pixels, double pixelsPerDegree);
    /// The floor, but one less for a negative whole number.
    static int lowerBound(double value);

    protocols::http::Client _httpClient;
    /// The width of the world at level 0, in pixels.
    unsigned int _nativeTileSize = DEFAULT_TILE_SIZE;

private:
    friend class MapRequest;
    friend class WMSRequest;

    bool hasUTMDatum() const { return _datum >= WGS84_UTM; }
    StatusEnum download(MapRequest* request, bool synchronous);
    unsigned int findLevel(double pixelSizeAtLevel0, double wantedPixelSize) const;

    std::atomic<bool> _initialized = false;
    std::atomic<bool> _workOffline = false;
    MapCache _cache;
    std::string _host;
    std::string _path;
    unsigned short _port = 80;
    unsigned int _maximumThreadCount = 2;
    ImageFormatEnum _format = PNG;
    Size _maximumImageSize{DEFAULT_TILE_SIZE, DEFAULT_TILE_SIZE};
    DatumEnum _datum = WGS84;
    unsigned int _tileSize = DEFAULT_TILE_SIZE;
    unsigned int _maximumTileLevel = TileTag::MAXIMUM_LEVEL;

    /// Guards the two below, and is held while listeners are called.
    std::mutex _mutex;
    std::list<std::unique_ptr<MapRequest>> _requests;
    std::set<MapListener*> _listeners;
};

}  // namespace quarnel::gis
