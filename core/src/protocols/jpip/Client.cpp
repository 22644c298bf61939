/*
 * Requests parts of a JPEG 2000 image over JPIP and rebuilds headers, metadata, files or pictures
 * from a cache. The connection is handed that cache, and the getters work on its contents without
 * sending a request, so they depend on what has arrived. Call initialize, then connect, then ask
 * for a window or header, then use the getters. Outside a connection _cache and _decoder are null,
 * which makes requests and getters return false.
 */
#include "quarnel/protocols/jpip/Client.h"

#include <algorithm>

#include "core/src/protocols/jpip/imagery/FileBuilder.h"
#include "core/src/protocols/jpip/imagery/Metadata.h"
#include "core/src/protocols/jpip/imagery/WindowDecoder.h"
#include "quarnel/protocols/jpip/StatusListener.h"

namespace quarnel::protocols::jpip {

Client::Client() = default;

Client::~Client() {
    disconnect();
}

bool Client::initialize() {
    return isInitialized() || _connection.initialize(this);
}

bool Client::connect(const std::string& host, const std::string& target, unsigned short port,
                     unsigned int codeStream, TransportProtocolEnum transport, Cache* cache,
                     unsigned int connectTimeout) {
    if (!isInitialized() || isConnected() || isActive()) return false;
    if (transport != TRANSPORT_HTTP && transport != TRANSPORT_HTTP_TCP) return false;
    disconnect();  // what a lost connection has left

    // A cache passed in is only borrowed and has to outlive the connection; one made here lasts
    // until disconnect.
    if (!cache) _ownCache = std::make_unique<Cache>();
    _cache = cache ? cache : _ownCache.get();
    // A cache that already belongs to this host and target is kept as it is, so its earlier
    // contents stay usable.
    if (!_cache->isInitialized() || _cache->getHost() != host || _cache->getTarget() != target) {
        _cache->initialize(host, target);
    }
    const char* name = transport == TRANSPORT_HTTP ? Connection::HTTP : Connection::HTTP_TCP;
    if (!_connection.connect(host, target, port, codeStream, name, connectTimeout, _cache)) {
        disconnect();
        return false;
    }
    // Read back from the connection instead of taken from the argument, as the decoder and the
    // header lookups rely on this index.
    _codeStream = _connection.getCodeStreamIndex();
    _decoder = std::make_unique<WindowDecoder>(CachedCodeStream(*_cache, _codeStream));
    return true;
}

bool Client::disconnect() {
    // The order matters: the connection was given the cache and the decoder is built on it, so
    // both let go before an owned cache is destroyed.
    _connection.disconnect();
    _decoder.reset();
    _cache = nullptr;
    _ownCache.reset();
    return true;
}

bool Client::setViewWindow(const Size& frame, const Size& region,
                           const Point<unsigned int>& offset) {
    return _cache && _connection.setViewWindow(frame, region, offset);
}

bool Client::requestAllMetadata() {
    return _cache && _connection.requestAllMetadata();
}

bool Client::requestMainHeader() {
    // Succeeds without a request if the cache already holds the main header.
    return _cache && (_cache->hasMainHeaderDataBin(_codeStream) || _connection.requestMainHeader());
}

bool Client::getMainHeader(MainHeader& header) {
    const MainHeader* main = _decoder ? _decoder->mainHeader() : nullptr;
    if (main) header = *main;
    return main != nullptr;
}

bool Client::getTilePartHeader(TilePartHeader& header, unsigned int tile) {
    const MainHeader* main = _decoder ? _decoder->mainHeader() : nullptr;
    // A tile's header can be read only with the main header at hand. A decoder exists only
    // together with a cache, so the check on main also covers _cache.
    return main && readTileHeader(header, CachedCodeStream(*_cache, _codeStream).tileHeader(tile),
                                  *main, tile);
}

bool Client::getMetadata(Buffer& boxes) {
    return _cache && rebuildMetadata(boxes, *_cache);
}

bool Client::getJPEG2000(Buffer& file) {
    return _cache && rebuildFile(file, *_cache, _codeStream);
}

bool Client::getImage(Image& image, unsigned int layers) {
    return getImage(image, layers, _converter);
}

bool Client::getImage(Image& image, unsigned int layers, ComponentConverter& converter) {
    // Decodes the window last given to setRequested, scaled by the full size; the overloads with a
    // frame take the window from their arguments instead.
    return _decoder && _decoder->decode(image, layers, getFullSize(), _requested, converter);
}

bool Client::getImage(Image& image, unsigned int layers, const Size& frame, const Size& region,
                      const Point<unsigned int>& offset) {
    return getImage(image, layers, frame, region, offset, _converter);
}

bool Client::getImage(Image& image, unsigned int layers, const Size& frame, const Size& region,
                      const Point<unsigned int>& offset, ComponentConverter& converter) {
    return _decoder && _decoder->decode(image, layers, frame, {frame, region, offset}, converter);
}

void Client::setRequested(const ViewWindow& window) {
    _requested = window;
    // A new window counts as granted in full until setGranted is called with another one.
    setGranted(window);
}

ViewWindow Client::getGranted() const {
    const std::lock_guard lock(_grantedMutex);
    // The copy is made under the lock, so a caller cannot get a mixture of two windows.
    return _granted;
}

void Client::setGranted(const ViewWindow& window) {
    const std::lock_guard lock(_grantedMutex);
    _granted = window;
}

void Client::add(StatusListener* listener) {
    const std::lock_guard lock(_listenersMutex);
    // Null and repeated listeners are ignored, so each is told once per update and one remove is
    // enough.
    if (listener && std::ranges::count(_listeners, listener) == 0) _listeners.push_back(listener);
}

void Client::remove(StatusListener* listener) {
    const std::lock_guard lock(_listenersMutex);
    std::erase(_listeners, listener);
}

void Client::statusUpdated(StatusEnum status) {
    _status = status;
    const std::lock_guard lock(_listenersMutex);
    // The lock is held during the calls: once remove has returned on another thread, that listener
    // is no longer being called. In turn, a slow listener holds up add and remove.
    for (StatusListener* listener : _listeners) listener->statusUpdated(status);
}

}  // namespace quarnel::protocols::jpip
