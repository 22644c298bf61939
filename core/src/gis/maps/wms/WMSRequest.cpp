/*
 * Builds the GetMap query for a tile, a geographic area or a UTM area. getQuery() obtains a box
 * from getBox(), settles the reference system, and has formatBox() write the bounds in the units
 * and axis order which that system needs. The finished query is kept in the request, so later
 * calls return the same text.
 */
#include "quarnel/gis/maps/wms/WMSRequest.h"

#include "core/src/gis/maps/Bounds.h"
#include "quarnel/base/Math.h"
#include "quarnel/base/StringUtilities.h"

namespace quarnel::gis {
namespace {

/// From the middle of the square world of spherical Mercator to its edge, in metres.
constexpr double kHalfWorld = Math::PI * 6378137;

bool isWebMercator(const std::string& referenceSystem) {
    return referenceSystem == "EPSG:3857" || referenceSystem == "EPSG:900913";
}

}  // namespace

// The client is kept a second time under its own type, because the WMS settings are not reached
// through the base class pointer. Both pointers must stay valid as long as the request.
WMSRequest::WMSRequest(WMSClient* client) : MapRequest(client), _wmsClient(client) {}

WMSRequest::WMSRequest(WMSClient* client, Image* image, const Size& size, const GeoBounds& bounds)
    : MapRequest(client, image, size, bounds), _wmsClient(client) {}

WMSRequest::WMSRequest(WMSClient* client, Image* image, const Size& size, const UTMBounds& bounds)
    : MapRequest(client, image, size, bounds), _wmsClient(client) {}

WMSRequest::WMSRequest(WMSClient* client, Image* image, const TileTag& tile)
    : MapRequest(client, image, tile), _wmsClient(client) {}

std::string WMSRequest::getQuery() const {
    // Once built, the query no longer follows changes to the client's settings.
    if (!_query.empty()) return _query;
    const std::optional<Box> box = getBox();
    std::string system;
    // An empty result means that there is no usable box or no EPSG code. It is not remembered, so
    // the next call tries again.
    if (!box || !_client->getEPSGCode(system, &_utmBounds.first)) return {};
    // The client's own setting replaces the code just found, but that code must have been found
    // all the same.
    if (!_wmsClient->getReferenceSystem().empty()) system = _wmsClient->getReferenceSystem();

    _query = "SERVICE=WMS&VERSION=" + _wmsClient->getVersion() + "&REQUEST=GetMap";
    // Both go in unchanged, so they must be encoded beforehand, as the setters of WMSClient do.
    _query += "&LAYERS=" + _layer + "&STYLES=" + _style;
    _query += (_wmsClient->getUseCRS() ? "&CRS=" : "&SRS=") + system;
    _query += "&BBOX=" + formatBox(*box, system);
    _query += "&WIDTH=" + std::to_string(_size.getWidth());
    _query += "&HEIGHT=" + std::to_string(_size.getHeight());
    _query += _client->getFormat() == MapClient::JPEG ? "&FORMAT=image/jpeg" : "&FORMAT=image/png";
    return _query;
}

std::optional<WMSRequest::Box> WMSRequest::getBox() const {
    // The kind of request must fit the client: UTM bounds need a UTM datum, while tiles and
    // geographic bounds need a client without one.
    if (_client->hasUTMDatum() != (_kind == UTM)) return {};
    if (_kind == TILE) {
        Box box;
        _client->getTileBounds(box.north, box.south, box.west, box.east, _tile);
        return box;
    }
    if (_kind == UTM && maps::isOrdered(_utmBounds)) {
        const auto& [first, second] = _utmBounds;
        // The corners are north-west and south-east, but the box is filled as west, south, east,
        // north. Hence the alternation between first and second.
        return Box{first.getEasting(), second.getNorthing(), second.getEasting(),
                   first.getNorthing()};
    }
    if (_kind == GEOGRAPHIC && maps::isOrdered(_geoBounds)) {
        const auto& [first, second] = _geoBounds;
        return Box{first.getLongitude(), second.getLatitude(), second.getLongitude(),
                   first.getLatitude()};
    }
    return {};
}

std::string WMSRequest::formatBox(const Box& box, const std::string& referenceSystem) const {
    // Degrees are projected to metres here: longitude 90 is half the way to the edge, about
    // 10018754.17. This returns before the axis rule below, which would otherwise swap the axes
    // for an EPSG name under 1.3.0.
    if (_kind != UTM && isWebMercator(referenceSystem)) {
        return maps::formatCoordinates(
            {kHalfWorld * MapClient::longitudeToNormalizedMercator(box.west),
             kHalfWorld * MapClient::latitudeToNormalizedMercator(box.south),
             kHalfWorld * MapClient::longitudeToNormalizedMercator(box.east),
             kHalfWorld * MapClient::latitudeToNormalizedMercator(box.north)});
    }
    // WMS 1.3.0 (6.7.3.3) takes the axes in the order of the reference system. EPSG's geographic
    // systems put the latitude first; its UTM systems and CRS:84 do not.
    const bool latitudeFirst = _wmsClient->getVersion() == "1.3.0" && _kind != UTM &&
                               StringUtilities::toUppercase(referenceSystem).starts_with("EPSG:");
    // A box from west 5 to east 10 and south 40 to north 45 is written in the order 40, 5, 45, 10
    // for EPSG:4326 under 1.3.0, and as 5, 40, 10, 45 under 1.1.1.
    return latitudeFirst ? maps::formatCoordinates({box.south, box.west, box.north, box.east})
                         : maps::formatCoordinates({box.west, box.south, box.east, box.north});
}

}  // namespace quarnel::gis
