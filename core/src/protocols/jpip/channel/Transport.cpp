/*
 * Carries requests out on a main socket and reads the answers from it or, for the bodies of an
 * auxiliary channel, in chunks from a second one. `prepare` has to succeed before an exchange, and
 * `sendRequest` has to come before `receiveData`, as it makes the `_reader` that the body and the
 * connection field are read with. A stream that breaks ends in `lose`, which closes both sockets
 * and clears `_open`. A close that the server announces leaves `_open` set, and `prepare` then
 * connects again.
 */
#include "core/src/protocols/jpip/channel/Transport.h"

#include "core/src/protocols/http/Exchange.h"
#include "core/src/protocols/text/Text.h"
#include "libs/bytes/ByteReader.h"
#include "quarnel/base/StringUtilities.h"
#include "quarnel/protocols/jpip/Message.h"

namespace quarnel::protocols::jpip {

namespace {

constexpr unsigned int kChunkHeaderLength = 8;

// Folds only the value to lower case; the name has to arrive in lower case already.
bool says(const http::HeaderItem& item, std::string_view name, std::string_view value) {
    return item.name == name && StringUtilities::toLowercase(item.value) == value;
}

/// Moves the read position over whole messages, until one ends the response.
bool skipToEnd(Buffer& body, Message& message) {
    for (;;) {
        const unsigned int start = body.getReadOffset();
        if (!message.read(body)) {
            // A message that is cut off stays unread from its start, so that a later call can read
            // it whole once more bytes have come.
            body.seek(start);
            return false;
        }
        if (message.isEndOfRequest()) return true;
    }
}

}  // namespace

void Transport::setDeadline() {
    _deadline = Clock::now() + std::chrono::milliseconds(_timeout);
}

bool Transport::connect(Socket& socket, const std::string& host, unsigned short port,
                        unsigned int timeout) {
    int errorNumber = 0;
    socket.close();
    if (!socket.create(Socket::TYPE_TCP) ||
        http::connectSocket(socket, host, port, timeout, errorNumber) != http::Request::NONE) {
        // Closes both sockets, so a failed auxiliary connection takes the main one with it.
        return lose();
    }
    socket.setNoDelay(true);
    socket.setSendTimeout(_timeout);
    return true;
}

bool Transport::open(const std::string& host, unsigned short port, unsigned int connectTimeout) {
    return _open = connect(_main, host, port, connectTimeout);
}

bool Transport::openAuxiliary(const Channel& channel) {
    return connect(_auxiliary, channel.host, channel.auxiliaryPort, _timeout) &&
           (http::sendAll(_auxiliary, channel.id + "\r\n\r\n", _timeout) == http::Request::NONE ||
            lose());
}

void Transport::close() {
    _main.close();
    _auxiliary.close();
    _open = false;
}

bool Transport::lose() {
    close();
    return false;
}

http::ResponseReader Transport::makeReader(Socket& socket) {
    // `_deadline` is loaded at each check, so setting or clearing it also affects a reader that
    // was made before.
    return {socket, _timeout, [this] { return Clock::now() > _deadline.load(); }};
}

bool Transport::prepare(const Channel& channel) {
    if (_main.hasPeerClosed() || _auxiliary.hasPeerClosed()) return lose();
    // `_open` without a socket means that `obeyConnectionField` closed it. After `close` or
    // `lose`, nothing is reopened here.
    return hasSocket() || (_open && open(channel.host, channel.port, _timeout) &&
                           (!channel.auxiliary || openAuxiliary(channel)));
}

bool Transport::exchange(Response& response, const std::string& request, const Channel& channel) {
    return sendRequest(response, request) && receiveData(response, channel);
}

bool Transport::sendRequest(Response& response, const std::string& request) {
    response.headers.clear();
    response.body.clear();
    _reader.emplace(makeReader(_main));
    int code = 0;
    if (http::sendAll(_main, request, _timeout) != http::Request::NONE ||
        !_reader->readStatusLine(code) || code == http::kNotFound ||
        code == http::kServiceUnavailable || !_reader->readResponseHeader(response.headers)) {
        // A status of 404 or 503 gives up the connection with the rest of the response unread.
        return lose();
    }
    if (code == http::kOk || code == http::kAccepted) return true;

    // The explanation must not be taken for the start of the next response.
    receiveDataHTTP(response);
    obeyConnectionField(response);
    return false;
}

bool Transport::receiveData(Response& response, const Channel& channel) {
    const bool received =
        channel.auxiliary ? receiveDataHTTPTCP(response.body) || lose() : receiveDataHTTP(response);
    // Comes after the body, since it may close the socket that the body arrives on.
    obeyConnectionField(response);
    return received;
}

void Transport::obeyConnectionField(const Response& response) {
    if (!_reader->endsConnection(response.headers)) return;
    _main.close();
    _auxiliary.close();
}

bool Transport::receiveDataHTTP(Response& response) {
    for (const auto& item : response.headers) {
        if (says(item, "transfer-encoding", "chunked")) {
            return _reader->readChunkedBody(response.body) || lose();
        }
        if (item.name == "content-length") {
            return _reader->readFixedBody(response.body,
                                          text::toInteger<std::size_t>(item.value)) ||
                   lose();
        }
    }
    return false;
}

bool Transport::receiveDataHTTPTCP(Buffer& body) {
    http::ResponseReader reader = makeReader(_auxiliary);
    Message message;
    do {
        std::string header;
        Buffer chunk(kChunkHeaderLength);
        if (!reader.readFixedBody(chunk, kChunkHeaderLength)) return false;
        chunk.read(header, kChunkHeaderLength);
        const unsigned int length =
            bytes::ByteReader(reinterpret_cast<const std::uint8_t*>(header.data()), 2).u16();
        const unsigned int scanned = body.getReadOffset();
        body.reset();  // The reader's limit counts unread bytes.
        // The length includes the eight bytes of the header: 108 announces 100 bytes of messages.
        // Less than 8 is refused before the subtraction can wrap.
        if (length < kChunkHeaderLength ||
            !reader.readFixedBody(body, length - kChunkHeaderLength)) {
            return false;
        }
        // Scanning goes on where `skipToEnd` stopped, so whole messages are not read again for
        // each chunk.
        body.seek(scanned);
        // Sending the header back acknowledges the chunk.
        if (http::sendAll(_auxiliary, header, _timeout) != http::Request::NONE) return false;
    } while (!skipToEnd(body, message));
    // The caller gets the body unread, although it has been scanned to its end.
    body.reset();
    return true;
}

}  // namespace quarnel::protocols::jpip
