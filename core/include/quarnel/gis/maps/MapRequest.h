#pragma once

#include <atomic>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/MD5Generator.h"
#include "quarnel/gis/maps/MapClient.h"
#include "quarnel/protocols/http/Request.h"

namespace quarnel::gis {

/// The request for one map or tile, to which a service adds the query. It borrows the client, which
/// owns it, and the image, into which it decodes the answer or the cache's file.
class QUARNEL_API MapRequest : public protocols::http::Request {
public:
    using GeoBounds = MapClient::GeoBounds;
    using UTMBounds = MapClient::UTMBounds;

    explicit MapRequest(MapClient* client);
    MapRequest(MapClient* client, Image* image, const Size& size, const GeoBounds& bounds);
    MapRequest(MapClient* client, Image* image, const Size& size, const UTMBounds& bounds);
    MapRequest(MapClient* client, Image* image, const TileTag& tile);

    std::string getHost() const override { return _client->getHost(); }
    unsigned short getPort() const override { return _client->getPort(); }
    std::string getPath() const override { return _client->getPath(); }
    bool responseReceived(Buffer& body, const Headers& headers) override;
    void finished() override;

    /// It has an image, a size, and complete bounds or a valid tile.
    virtual bool isValid() const;
    bool hasGeographicBounds() const;
    bool hasUTMBounds() const;
    bool hasImageSize() const { return _size.getWidth() != 0 && _size.getHeight() != 0; }
    Image* getImage() const { return _image; }
    /// Null unless it is for a tile.
    const TileTag* getTileTag() const { return _kind == TILE ? &_tile : nullptr; }
    void setGreyscale(bool greyscale);

    /// The name of its cache file: a digest of host, port, path, query and the greyscale flag.
    virtual const MD5Generator::Hash& getHash();
    virtual std::string getFileExtension();
    /// True when the cache knows the request, even as blank or unreadable; it has then finished.
    /// `directory` ends in a separator.
    virtual bool tryReadImage(const std::string& directory);
    /// Stores the image, or an empty file for a blank one. False for any other outcome.
    virtual bool writeImage(const std::string& directory);

    /// Lets the client delete the request once it has finished.
    virtual void setDisposable() { _disposable = true; }
    virtual bool isDisposable() { return _disposable && isFinished(); }

    /// Decodes the answer. False, with the status saying why, if it is unreadable or blank.
    virtual bool readImage(Buffer& data, MapClient::ImageFormatEnum format);

protected:
    enum KindEnum { INVALID = 0, GEOGRAPHIC = 1, UTM = 2, TILE = 3 };

    /// The message, without any secret that the server may have quoted.
    virtual std::string getPublicMessage() const { return getMessage(); }
    /// `readImage` into another image. A blank one is logged under `className`.
    bool decode(Image& target, Buffer& data, MapClient::ImageFormatEnum format,
                const char* className);

    MapClient* _client;
    Image* _image = nullptr;
    Size _size;
    KindEnum _kind = INVALID;
    GeoBounds _geoBounds;
    UTMBounds _utmBounds;
    TileTag _tile;
    /// For `getQuery` to compose once.
    mutable std::string _query;

private:
    friend class MapClient;

    bool usesJPEG() const { return _client->getFormat() == MapClient::JPEG; }

    MD5Generator::Hash _hash;
    bool _fromCache = false;
    bool _greyscale = false;
    std::atomic<bool> _disposable = false;
};

}  // namespace quarnel::gis
