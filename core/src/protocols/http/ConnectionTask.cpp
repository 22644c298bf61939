#include "quarnel/protocols/http/ConnectionTask.h"

#include <utility>

#include "core/src/protocols/http/Exchange.h"
#include "core/src/protocols/http/ResponseReader.h"
#include "quarnel/protocols/http/Client.h"

namespace quarnel::protocols::http {
namespace {

constexpr unsigned int kBodyBlockLength = 4096;

/// What joins the query to a path that may bring parameters of its own, as "mapserv?map=x" does.
const char* separatorAfter(const std::string& path) {
    if (path.find('?') == path.npos) return "?";
    return path.ends_with('?') || path.ends_with('&') ? "" : "&";
}

/// Servers make their own addresses from this field, so it names an unusual port.
std::string hostField(const std::string& host, unsigned short port) {
    constexpr unsigned short kUsualPort = 80;
    return port == kUsualPort ? host : host + ':' + std::to_string(port);
}

/// Empty when there is nothing to ask, or when a part could smuggle in lines of its own.
std::string composeRequest(const std::string& host, unsigned short port, const std::string& path,
                           const std::string& query) {
    if (query.empty() || hasControlCharacters(host + path + query)) return {};
    return "GET /" + path + separatorAfter(path) + query +
           " HTTP/1.1\r\nHost: " + hostField(host, port) + "\r\nConnection: keep_alive\r\n\r\n";
}

}  // namespace

ConnectionTask::ConnectionTask(Client* client) : _client(client) {}

ConnectionTask::~ConnectionTask() = default;

bool ConnectionTask::initialize(Request* request, unsigned int connectionTimeout) {
    disconnect();
    _valid = _reconnectAllowed = false;
    _aborted = _finished = false;
    _headers.clear();
    _request = request;
    if (!request) return false;

    _host = request->getHost();
    _port = request->getPort();
    _connectionTimeout = connectionTimeout;
    _requestText = composeRequest(_host, _port, request->getPath(), request->getQuery());
    const Error error = _requestText.empty() ? Request::EMPTY_REQUEST : connect(connectionTimeout);
    _valid = error == Request::NONE;
    if (!_valid) {
        disconnect();
        request->setError(error);
    }
    return _valid;
}

ConnectionTask::Error ConnectionTask::connect(unsigned int timeout) {
    {
        const std::lock_guard lock(_socketMutex);
        if (_aborted || _socket.isValid()) return Request::INVALID_STATE;
        if (!_socket.create(Socket::TYPE_TCP)) return Request::TCP_SOCKET_CREATE_FAILURE;
    }
    int number = 0;
    const Error error = connectSocket(_socket, _host, _port, timeout, number);
    if (number != 0) _request->setErrorNumber(number);
    return error;
}

/// A task that has waited in a queue connects again, as does one that is run once more after a
/// complete response.
ConnectionTask::Error ConnectionTask::reconnect() {
    return std::exchange(_reconnectAllowed, false) ? connect(_connectionTimeout)
                                                   : Request::INVALID_STATE;
}

void ConnectionTask::disconnect() {
    const std::lock_guard lock(_socketMutex);
    _socket.close();
}

void ConnectionTask::postpone() {
    _socket.getPeerAddress(_host);  // so that no worker waits for a name server
    disconnect();
    _reconnectAllowed = true;
}

void ConnectionTask::run() {
    if (_valid) {
        _request->_heldByTask = true;
        exchange();
    }
    if (_client) _client->taskFinished(this);
    // Each of these lets another thread delete the object that it is written to.
    if (_valid) _request->_heldByTask = false;
    _finished = true;
}

void ConnectionTask::exchange() {
    Buffer body(kBodyBlockLength);
    const Error error = _aborted ? Request::INVALID_STATE : download(body);
    disconnect();
    if (_aborted) {
        _request->setError(Request::INVALID_STATE);
        _request->setStatus(Request::ABORTED);
    } else if (error != Request::NONE) {
        _request->setError(error);
        _request->setStatus(Request::ERROR_OCCURRED);
        _request->reportFailure();
        _request->finished();
    } else {
        _reconnectAllowed = true;
        _request->setStatus(Request::SUCCEEDED);
        _request->responseReceived(body, _headers);
        if (!_request->_finished) _request->finished();
    }
}

ConnectionTask::Error ConnectionTask::download(Buffer& body) {
    _request->setStatus(Request::DOWNLOADING);
    _headers.clear();
    if (const Error error = sendRequest(); error != Request::NONE) return error;

    ResponseReader reader(_socket, _dataTimeout, [this] { return _aborted.load(); });
    int code = 0;
    if (!reader.readStatusLine(code)) return reader.error();
    if (code != kOk && code != kAccepted) {
        _request->setErrorNumber(code);
        if (code == kNotFound || code == kServiceUnavailable) return Request::RESPONSE_ERROR_CODE;
        _request->setError(Request::RESPONSE_ERROR_CODE);  // the body may say more
    }
    // These end with their header, though the server may keep the connection open.
    const bool hasBody = code != kNoContent && code != kNotModified;
    const bool complete = reader.readResponseHeader(_headers) &&
                          (!hasBody || reader.readResponseBody(body, _headers));
    return complete ? Request::NONE : reader.error();
}

ConnectionTask::Error ConnectionTask::sendRequest() {
    if (!_socket.isValid()) {
        if (const Error error = reconnect(); error != Request::NONE) return error;
    }
    return sendAll(_socket, _requestText, _dataTimeout);
}

bool ConnectionTask::abort() {
    const std::lock_guard lock(_socketMutex);
    _aborted = true;
    // This wakes the exchange, which closes the socket on its own thread.
    if (_socket.isValid()) _socket.shutdown();
    return true;
}

bool ConnectionTask::isConnected() const {
    const std::lock_guard lock(_socketMutex);
    return _valid && !_aborted && _socket.isValid();
}

bool ConnectionTask::isConnectionCloseRequested() const {
    const auto field = _headers.find("connection");
    return field != _headers.end() && field->second == "close";
}

}  // namespace quarnel::protocols::http
