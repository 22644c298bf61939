/*
 * Keeps one JPIP channel to a server: opens it, posts requests, feeds the answers to the cache and
 * revives the channel after a loss. open() works through newChannel(); after post(), the caller
 * must pass the body to handleMessages(). _answerOwed links the two: it is set when a request goes
 * out and lifted once the answer is read up to its end message, and while it stands post() first
 * reconnects with a new channel. _pendingModel holds what the server has yet to be told about the
 * cache.
 */
#include "core/src/protocols/jpip/channel/Session.h"

#include "core/src/protocols/http/Exchange.h"
#include "core/src/protocols/text/Text.h"
#include "quarnel/protocols/jpip/Connection.h"

namespace quarnel::protocols::jpip {

namespace {

constexpr unsigned int kChannelByteLimit = 2000;
constexpr std::size_t kModelPieceLength = 10000;

/// What the answer to a new-channel request says, over the defaults that it starts with.
struct Grant {
    Channel channel;
    std::string transport;
    unsigned int codeStream;
    std::string targetID = "0";
};

void readChannelParameters(Grant& grant, std::string_view list) {
    const auto parameters = text::split(list, ',');
    for (const std::string_view& parameter : parameters) {
        const auto [name, value, found] = text::cut(parameter, '=');
        if (value.empty()) continue;
        // A cid counts only if another parameter follows it: "cid=a,path=b" sets the identifier,
        // "path=b,cid=a" does not. Comparing addresses finds the last element even if its text
        // occurs twice.
        if (name == "cid" && &parameter != &parameters.back()) grant.channel.id = value;
        if (name == "path") grant.channel.path = value;
        if (name == "host") grant.channel.host = value;
        if (name == "transport") grant.transport = value;
        if (name == "port") grant.channel.port = text::toInteger<unsigned short>(value);
        if (name == "auxport") grant.channel.auxiliaryPort = text::toInteger<unsigned short>(value);
    }
}

bool isKnownTransport(const std::string& name) {
    return name == Connection::HTTP || name == Connection::HTTP_TCP;
}

std::optional<Grant> readGrant(const Response& response, const Session::Target& target) {
    // Host, path, port, transport and code stream fall back on the request if the answer omits
    // them. The target identifier doesn't: left at "0", it voids the grant.
    Grant grant{{.host = target.host, .path = target.path, .port = target.port},
                target.transport,
                target.codeStream};
    for (const auto& [name, value] : response.headers) {
        if (name == "jpip-tid") grant.targetID = value;
        if (name == "jpip-stream") grant.codeStream = text::toInteger<unsigned int>(value);
        if (name == "jpip-cnew") readChannelParameters(grant, value);
    }
    Channel& channel = grant.channel;
    channel.auxiliary = grant.transport == Connection::HTTP_TCP;
    if (grant.targetID == "0" || !channel.isOpen() || !isKnownTransport(grant.transport) ||
        http::hasControlCharacters(channel.id + channel.host + channel.path)) {
        return std::nullopt;
    }
    return grant;
}

}  // namespace

bool Session::setHTTPHeaderItems(const std::list<std::string>& items) {
    std::string lines;
    for (const std::string& item : items) {
        if (item.empty() || http::hasControlCharacters(item)) return false;
        lines += item + "\r\n";
    }
    const std::lock_guard lock(_headerItemsMutex);
    _headerItems = lines;
    return true;
}

std::string Session::endOfHead() const {
    // The items may be replaced from another thread while the worker builds a request.
    const std::lock_guard lock(_headerItemsMutex);
    return _headerItems + "\r\n";
}

std::string Session::channelFields(unsigned int byteLimit) const {
    return "stream=" + std::to_string(_codeStream) + "&len=" + std::to_string(byteLimit) +
           "&cid=" + _channel.id;
}

bool Session::open(const Target& target, Cache& cache, unsigned int connectTimeout) {
    if (!isKnownTransport(target.transport) ||
        http::hasControlCharacters(target.host + target.path)) {
        return false;
    }
    _target = target;
    _cache = &cache;
    return newChannel(connectTimeout);
}

bool Session::newChannel(unsigned int connectTimeout) {
    const std::string request =
        "GET /" + _target.path + "?stream=" + std::to_string(_target.codeStream) +
        "&len=" + std::to_string(kChannelByteLimit) + "&tid=0&type=" + Connection::JPP_STREAM +
        "&cnew=" + _target.transport + " HTTP/1.1\r\nHost: " + _target.host + "\r\n" + endOfHead();
    Response response;
    _transport.close();
    if (!_transport.open(_target.host, _target.port, connectTimeout) ||
        !_transport.sendRequest(response, request)) {
        return false;
    }
    const auto grant = readGrant(response, _target);
    if (!grant) return false;

    const Channel& channel = grant->channel;
    // The head of the answer tells how the body will come, so the auxiliary connection is opened
    // between the two.
    if (channel.auxiliary && !_transport.openAuxiliary(channel)) return false;
    if (!_transport.receiveData(response, channel)) return false;
    handleMessages(response.body);  // The grant stands whatever the body holds.
    const bool elsewhere = channel.host != _target.host || channel.port != _target.port;
    if (elsewhere && _transport.hasSocket() &&
        !_transport.open(channel.host, channel.port, _transport.timeout())) {
        return false;
    }

    // Stored only now, so a failed attempt leaves the old channel in place for another try. On a
    // new channel the server knows nothing of the cache, so the model is dropped, to be built
    // again in full.
    _channel = channel;
    _codeStream = grant->codeStream;
    _pendingModel.reset();
    _answerOwed = false;
    return true;
}

bool Session::reconnect() {
    if (!hasChannel()) return false;
    // With an answer owed, data that the server counts as sent may be missing from the cache, so
    // the existing channel is passed over for a new one.
    if ((!_answerOwed && reconnectExisting()) || newChannel(_transport.timeout())) return true;
    closeChannel();
    return false;
}

bool Session::reconnectExisting() {
    const std::string request = "GET /" + _channel.path + "?" + channelFields(kChannelByteLimit) +
                                " HTTP/1.1\r\nHost: " + _channel.host +
                                "\r\nCache-control: no-cache\r\n" + endOfHead();
    Response response;
    _transport.close();
    if (!_transport.open(_channel.host, _channel.port, _transport.timeout())) return false;
    // From here on a request may be out, so any failure leaves its answer owed and reconnect()
    // turns to a new channel. An empty body is accepted.
    _answerOwed = !_transport.sendRequest(response, request) ||
                  (_channel.auxiliary && !_transport.openAuxiliary(_channel)) ||
                  !_transport.receiveData(response, _channel) ||
                  (response.body.getLength() != 0 && !handleMessages(response.body));
    return !_answerOwed;
}

void Session::closeChannel() {
    if (hasChannel() && _transport.hasSocket()) {
        const std::string request = "GET /" + _channel.path + "?cclose=" + _channel.id +
                                    "&len=0 HTTP/1.1\r\nHost: " + _channel.host +
                                    "\r\nConnection: close\r\nCache-Control: no-cache\r\n" +
                                    endOfHead();
        Response discarded;
        _transport.exchange(discarded, request, _channel);
    }
    // _channel is kept, so a later reconnect() can still work from it; close() is what forgets it.
    _transport.close();
}

void Session::close() {
    closeChannel();
    _channel = {};
    _target = {};
    _cache = nullptr;
}

bool Session::post(Response& response, const std::string& fields, unsigned int byteLimit,
                   bool withModel) {
    if (_answerOwed && !reconnect()) return false;
    // A second try is made only if the connection was lost. If the first got as far as the
    // exchange, _answerOwed makes reconnect() open a new channel; if just prepare() failed, the
    // existing one is tried first.
    return postOnce(response, fields, byteLimit, withModel) ||
           (!isConnected() && reconnect() && postOnce(response, fields, byteLimit, withModel));
}

bool Session::postOnce(Response& response, const std::string& fields, unsigned int byteLimit,
                       bool withModel) {
    const std::string model = withModel ? getModel() : "";
    const std::string body =
        fields + "&" + channelFields(byteLimit) + (model.empty() ? "" : "&model=" + model);
    const std::string head =
        "POST /" + _channel.path +
        " HTTP/1.1\r\nContent-type: application/x-www-form-urlencoded\r\nContent-length: " +
        std::to_string(body.size()) + "\r\nHost: " + _channel.host +
        "\r\nCache-control: no-cache\r\n" + endOfHead();
    if (!_transport.prepare(_channel)) return false;
    // Set before the exchange, since even one that fails may have reached the server.
    _answerOwed = true;
    if (!_transport.exchange(response, head + body, _channel)) return false;
    // One more than the piece, to take the comma after it; at the end of the string erase() just
    // removes what is left. An exchange that fails removes nothing.
    if (withModel) _pendingModel->erase(0, model.size() + 1);
    return true;
}

std::string Session::getModel() {
    if (!_pendingModel) _pendingModel = _cache->getModel(_codeStream);
    // Cuts at the first comma at or after index 10000, so no item is split; without one, all the
    // rest is sent. A used-up model stays set but empty, so it isn't built again on the same
    // channel.
    return _pendingModel->substr(0, _pendingModel->find(',', kModelPieceLength));
}

std::optional<unsigned int> Session::handleMessages(Buffer& body) {
    const unsigned int start = body.getReadOffset();
    Message last;
    // The first pass only checks that an end message is reached, so a body cut short stores
    // nothing. The second starts with a fresh Message, so that omitted classes and code streams
    // resolve as they did in the first.
    while (!last.isEndOfRequest()) {
        if (!last.read(body)) return std::nullopt;
    }
    body.seek(start);
    for (Message message; message.read(body) && !message.isEndOfRequest();) _cache->update(message);
    _answerOwed = false;
    return last.getReasonCode();
}

}  // namespace quarnel::protocols::jpip
