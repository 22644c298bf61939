/*
 * Phrases a map query as the URL parameters of Google's static maps and reads the reply. Tiles are
 * asked for with extra rows above and below, which readImage cuts off again. The access key goes
 * into the query and is taken out of the message that MapClient logs.
 */
#include "quarnel/gis/maps/GoogleMapsRequest.h"

#include "core/src/gis/maps/Bounds.h"
#include "quarnel/base/StringUtilities.h"
#include "quarnel/protocols/http/URL.h"

namespace quarnel::gis {

using protocols::http::percentEncode;

namespace {

const char* formatWord(MapClient::ImageFormatEnum format) {
    switch (format) {
        case MapClient::PNG32: return "png32";
        case MapClient::GIF: return "gif";
        case MapClient::JPEG: return "jpg-baseline";
        default: return "png";
    }
}

}  // namespace

GoogleMapsRequest::GoogleMapsRequest(GoogleMapsClient* client, Image* image, const Size& size,
                                     unsigned int level, const GeoBounds& bounds)
    : MapRequest(client, image, size, bounds), _accessKey(client->getAccessKey()) {
    // getQuery takes the zoom from the tile tag for geographic rectangles too.
    _tile.setLevel(level);
}

GoogleMapsRequest::GoogleMapsRequest(GoogleMapsClient* client, Image* image, const TileTag& tile)
    : MapRequest(client, image, tile), _accessKey(client->getAccessKey()) {}

GeoCoordinate GoogleMapsRequest::getCenter() const {
    switch (_kind) {
        case GEOGRAPHIC: return _client->getCenter(_geoBounds);
        case UTM: return _client->getCenter(_utmBounds);
        case TILE: return _client->getCenter(_tile);
        default: return {};
    }
}

std::string GoogleMapsRequest::getQuery() const {
    // Built once, so a later change of the client's format does not reach a request whose query
    // exists.
    if (!_query.empty()) return _query;
    const GeoCoordinate center = getCenter();
    const unsigned int zoom = _kind == GEOGRAPHIC || _kind == TILE ? _tile.getLevel() : 0;
    // With a margin of 20, a tile of 256 by 256 would be asked for as 256x296, of which readImage
    // keeps rows 20 to 275.
    const unsigned int height = _size.getHeight() + (_kind == TILE ? 2 * TILE_MARGIN : 0);
    _query = "center=" + maps::formatCoordinates({center.getLatitude(), center.getLongitude()}) +
             "&zoom=" + std::to_string(zoom) + "&size=" + std::to_string(_size.getWidth()) + "x" +
             std::to_string(height) +
             "&maptype=satellite&sensor=false&format=" + formatWord(_client->getFormat());
    if (!_accessKey.empty()) _query += "&key=" + percentEncode(_accessKey);
    return _query;
}

/// Error pages quote the query, and so do redirects, which reach the message in lower case.
std::string GoogleMapsRequest::getPublicMessage() const {
    std::string message = getMessage();
    if (_accessKey.empty()) return message;
    const auto hide = [&message](const std::string& secret) {
        message = StringUtilities::join(StringUtilities::split(message, secret), "(key)");
    };
    // The encoded key goes first: were a raw key ab% hidden before it, ab%25 would turn into
    // (key)25 and show part of the encoding.
    for (const std::string& spelling : {percentEncode(_accessKey), _accessKey}) {
        hide(spelling);
        hide(StringUtilities::toLowercase(spelling));
    }
    return message;
}

bool GoogleMapsRequest::readImage(Buffer& data, MapClient::ImageFormatEnum format) {
    if (_kind != TILE) return MapRequest::readImage(data, format);
    Image withMargins;
    // Decoded into an image of its own, since it is higher than the tile that the caller's image
    // is to hold.
    if (!decode(withMargins, data, format, "GoogleMapsRequest")) return false;
    if (withMargins.clip(*_image, 0, TILE_MARGIN, _size)) return true;
    setStatus(ERROR_OCCURRED);
    return false;
}

}  // namespace quarnel::gis
