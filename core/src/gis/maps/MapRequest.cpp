/*
 * Fills the caller's image with a map, either from a server's answer or from a file in a cache
 * directory. The constructors settle what kind of map is asked for, and `isValid` reports whether
 * that worked. `responseReceived` decodes a body, `tryReadImage` looks for a file named by the
 * request's hash, and both leave the outcome in the status before calling `finished`. `writeImage`
 * later reads that status to choose between storing an image, storing an empty marker for a blank
 * map, and storing nothing.
 */
#include "quarnel/gis/maps/MapRequest.h"

#include "core/src/base/files/File.h"
#include "core/src/gis/maps/Bounds.h"
#include "core/src/gis/maps/Gif.h"
#include "core/src/image/files/Endpoints.h"
#include "core/src/image/files/Jpeg.h"
#include "quarnel/base/FileUtilities.h"
#include "quarnel/base/Logger.h"

namespace quarnel::gis {
namespace {

constexpr char kClassName[] = "MapRequest";
constexpr char kBlankExtension[] = ".blank";

/// By its first byte: servers name one format in several ways, or send another than they say.
MapClient::ImageFormatEnum findFormat(const Buffer& data) {
    std::string start;
    data.peek(start, 1);
    if (start == "\xFF") return MapClient::JPEG;
    // A body that is empty or starts in some other way goes to the PNG decoder, which then has the
    // last word.
    return start == "G" ? MapClient::GIF : MapClient::PNG;
}

bool readFormat(Image& image, Buffer& data, MapClient::ImageFormatEnum format) {
    const auto check = [](bool decoded, const char* message) {
        if (!decoded) Logger::log(kClassName, "readImage", message);
        return decoded;
    };
    switch (format) {
        case MapClient::JPEG:
            return check(image.readJPEG(data, data.getLength()),
                         "Failed to read JPEG image data from the buffer");
        case MapClient::GIF:
            return check(maps::readGIF(image, data),
                         "Failed to read GIF image data from the buffer");
        default: return check(image.readPNG(data), "Failed to read PNG image data from the buffer");
    }
}

/// We wrote the file, so whatever the decoder would pass over is damage.
bool readCachedJPEG(Image& image, const std::string& path) {
    return imagefiles::decodeFrom(path, [&](bytes::ByteReader& input) {
        return imagefiles::decodeIntactJpeg(image, input.rest());
    });
}

/// A reader sees the whole file or none, even if this process is killed.
bool publish(const std::string& path, std::string_view contents) {
    files::Replacement file(path);
    return file.stage(contents) && file.commit();
}

}  // namespace

MapRequest::MapRequest(MapClient* client) : Request(IMAGE), _client(client) {}

MapRequest::MapRequest(MapClient* client, Image* image, const Size& size, const GeoBounds& bounds)
    : Request(IMAGE), _client(client), _image(image), _size(size), _geoBounds(bounds) {
    // The kind is set only when both corners are complete. A constructor cannot return a failure,
    // so `isValid` tests the kind instead.
    if (hasGeographicBounds()) _kind = GEOGRAPHIC;
}

MapRequest::MapRequest(MapClient* client, Image* image, const Size& size, const UTMBounds& bounds)
    : Request(IMAGE), _client(client), _image(image), _size(size), _utmBounds(bounds) {
    if (hasUTMBounds()) _kind = UTM;
}

MapRequest::MapRequest(MapClient* client, Image* image, const TileTag& tile)
    : Request(IMAGE), _client(client), _image(image), _tile(tile) {
    // The client is used here, so it must not be null; the constructors for bounds merely store
    // the pointer.
    _size.set(client->getTileSize(), client->getTileSize());
    if (tile.isValid()) _kind = TILE;
}

bool MapRequest::isValid() const {
    return _kind != INVALID && hasImageSize() && _image;
}

bool MapRequest::hasGeographicBounds() const {
    return maps::isComplete(_geoBounds.first) && maps::isComplete(_geoBounds.second);
}

bool MapRequest::hasUTMBounds() const {
    return maps::isComplete(_utmBounds.first) && maps::isComplete(_utmBounds.second);
}

void MapRequest::setGreyscale(bool greyscale) {
    _greyscale = greyscale;
    // The hash covers the greyscale flag, so the kept one is dropped and `getHash` makes it anew.
    _hash = {};
}

void MapRequest::finished() {
    _client->requestFinished(this, _fromCache);
    Request::finished();
}

// ---- The answer ----

bool MapRequest::responseReceived(Buffer& body, const Headers& headers) {
    if (Request::responseReceived(body, headers)) readImage(body, findFormat(body));
    // Decoding may have turned a good response into a failure, so success is taken from the status
    // and not from the base call. It is read before `finished` so that the result does not depend
    // on what happens there.
    const bool succeeded = getStatus() == SUCCEEDED;
    finished();
    return succeeded;
}

bool MapRequest::readImage(Buffer& data, MapClient::ImageFormatEnum format) {
    return decode(*_image, data, format, kClassName);
}

bool MapRequest::decode(Image& target, Buffer& data, MapClient::ImageFormatEnum format,
                        const char* className) {
    Image colour;
    // For greyscale the decoder fills a temporary image, and only the conversion writes to the
    // target.
    const bool decoded = _greyscale ? readFormat(colour, data, format) && colour.toGreyscale(target)
                                    : readFormat(target, data, format);
    if (!decoded) {
        setStatus(ERROR_OCCURRED);
        return false;
    }
    // A blank image decodes well but is no map. It gets a status of its own, which makes
    // `writeImage` leave a marker, and `tryReadImage` can then answer the same request without the
    // server.
    if (MapClient::isBlank(target)) {
        setStatus(INVALID_OBJECT_RECEIVED);
        Logger::log(className, "readImage", "Blank image received");
        return false;
    }
    return true;
}

// ---- The cache's file ----

const MD5Generator::Hash& MapRequest::getHash() {
    // Made on first use and then kept. The last character separates the colour and greyscale
    // versions of one map, which would otherwise share a file.
    if (_hash.text.empty()) {
        MD5Generator::generate(getHost() + std::to_string(getPort()) + getPath() + getQuery() +
                                   (_greyscale ? '1' : '0'),
                               _hash);
    }
    return _hash;
}

std::string MapRequest::getFileExtension() {
    // The extension follows the format of the request, not the one received: `writeImage` encodes
    // the image again, so a GIF answer is stored as JPEG or PNG.
    return usesJPEG() ? ".jpeg" : ".png";
}

// False means that nothing was found and the request is still open. True means that it has
// finished, even if the file was damaged or marks a blank map, so the caller has to look at the
// status.
bool MapRequest::tryReadImage(const std::string& directory) {
    _fromCache = false;
    // No separator is added, so the directory must end with one.
    const std::string stem = directory + getHash().text;
    // A file that only another user may open is not there for us.
    if (const std::string path = stem + getFileExtension(); files::open(path, "rb")) {
        const bool read = usesJPEG() ? readCachedJPEG(*_image, path) : _image->readPNG(path);
        setStatus(read ? SUCCEEDED : ERROR_OCCURRED);
        if (!read) {
            Logger::log(kClassName, "tryReadImage",
                        usesJPEG() ? "Failed to read cached JPEG map file"
                                   : "Failed to read cached PNG map file");
        }
    } else if (FileUtilities::fileExists(stem + kBlankExtension)) {
        Logger::log(kClassName, "tryReadImage", "Found blank map file in the cache");
        setStatus(INVALID_OBJECT_RECEIVED);
    } else {
        return false;
    }
    // Set before `finished`, which passes the flag on to the client.
    _fromCache = true;
    finished();
    return true;
}

bool MapRequest::writeImage(const std::string& directory) {
    const std::string stem = directory + getHash().text;
    // The marker is an empty file whose name alone carries the meaning.
    if (getStatus() == INVALID_OBJECT_RECEIVED) return publish(stem + kBlankExtension, "");
    if (getStatus() != SUCCEEDED) return false;
    Buffer file(4096);
    std::string contents;
    // The image is encoded in memory first, so a failed or empty encoding never reaches the cache
    // directory.
    return (usesJPEG() ? _image->writeJPEG(file, Image::QUALITY_BEST) : _image->writePNG(file)) &&
           file.read(contents, file.getLength()) > 0 &&
           publish(stem + getFileExtension(), contents);
}

}  // namespace quarnel::gis
