/*
 * Sends RTSP requests to a server over one TCP socket and reads the replies, one exchange at a
 * time. The public request methods build their header lines and pass through `sendCommand`, which
 * writes the request and has a `ReplyReader` parse the status line, headers and body. `open` has
 * to succeed first, or requests fail before anything is sent. The sequence number is shared by all
 * requests: it tells an awaited reply from one to an earlier request. When a server refuses, its
 * status and headers stay with the caller although the call returns false.
 */
#include "quarnel/protocols/rtsp/Client.h"

#include <algorithm>
#include <ostream>

#include "core/src/protocols/rtsp/TextChannel.h"
#include "core/src/protocols/text/Text.h"
#include "quarnel/base/StringUtilities.h"

namespace quarnel::protocols::rtsp {
namespace {

// A line break inside a URL or header line would split it, and the remainder would reach the
// server as lines of their own.
bool isOneLine(const std::string& text) {
    return text.find_first_of("\r\n") == std::string::npos;
}

bool getPorts(unsigned short& first, unsigned short& second, std::string_view name,
              std::string_view transport) {
    const auto value = text::findParameter(transport, name);
    if (!value) return false;
    const text::Halves ports = text::cut(*value, '-');
    first = text::toInteger<unsigned short>(ports.before);
    // A lone port implies the next one: "5000" gives 5000 and 5001, while "5000-5003" gives 5000
    // and 5003.
    second = ports.found ? text::toInteger<unsigned short>(ports.after) : first + 1;
    return true;
}

/// Reads one reply.
class ReplyReader {
public:
    explicit ReplyReader(TextChannel& channel) : _channel(channel) {}

    bool read(Client::StatusLine& status, Client::Headers& headers, Buffer& body) {
        // One reader may read several replies, and nothing of a skipped one may mix with the next.
        headers.clear();
        body.clear();
        return readStatus(status) && readHeaders(headers) && readBody(body, headers);
    }

private:
    bool readStatus(Client::StatusLine& status) {
        while (const auto line = nextLine()) {
            if (!text::contains(*line, "RTSP")) continue;
            // "RTSP/1.0 404 Not Found" loses its first word, then splits into 404 and "Not Found".
            // A line without a second space fails the read.
            const auto [code, reason, found] = text::cut(text::cut(*line, ' ').after, ' ');
            if (found) status = {text::toInteger<unsigned int>(code), std::string(reason)};
            return found;
        }
        return false;
    }

    bool readHeaders(Client::Headers& headers) {
        while (const auto line = nextLine()) {
            if (line->empty()) return true;
            const auto [name, value, found] = text::cut(*line, ':');
            // A line without a colon is ignored, and a repeated name keeps the last value.
            if (found) headers[std::string(text::trim(name))] = text::trim(value);
        }
        return false;
    }

    bool readBody(Buffer& body, const Client::Headers& headers) {
        std::string declared;
        // No declared length means no body, so the reply is complete.
        if (!Client::getValue(declared, "content-length", headers)) return true;
        const auto length = text::parseInteger<unsigned int>(declared);
        if (!length || *length > Client::MAXIMUM_BODY_LENGTH) return false;
        // Takes before it receives, because the start of the body may have arrived along with the
        // headers.
        do {
            if (body.write(std::string(_channel.takeBytes(*length - body.getLength()))) < 0) break;
        } while (body.getLength() < *length && receive());
        return body.getLength() == *length;
    }

    bool receive() { return _channel.receive() == TextChannel::Arrival::Bytes; }

    std::optional<std::string_view> nextLine() {
        // The count runs on across replies, so an endless run of lines ends the call.
        if (++_lineCount > Client::MAXIMUM_HEADER_LINES) return std::nullopt;
        auto line = _channel.takeLine();
        while (!line && receive()) line = _channel.takeLine();
        return line;
    }

    TextChannel& _channel;
    unsigned int _lineCount = 0;
};

/// Whether a reply is to an earlier request, which had stopped waiting for it.
bool isLate(const Client::Headers& headers, unsigned int request) {
    std::string number;
    // With request 7 awaited, a reply numbered 6 is late. One without a readable number counts as
    // the awaited reply.
    return Client::getValue(number, "cseq", headers) &&
           text::parseInteger<unsigned int>(number).value_or(request) < request;
}

bool connect(Socket& socket, const std::string& host, unsigned short port,
             unsigned int milliseconds) {
    if (milliseconds == 0) return socket.connect(host, port) && socket.setBlocking(false);
    int error = 0;
    // A socket becomes writable when connecting ends, whether it succeeded or failed, so the
    // pending error decides.
    return socket.setBlocking(false) && socket.connect(host, port) &&
           socket.select(Socket::SELECT_WRITE, milliseconds) == Socket::SELECT_STATUS_READY &&
           socket.getErrorNumber(error) && error == 0;
}

}  // namespace

bool Client::getValue(std::string& value, const std::string& name, const Headers& headers) {
    // Header names ignore case, so both sides are lowercased. `value` is untouched when nothing
    // matches.
    const auto header = std::ranges::find(
        headers, StringUtilities::toLowercase(name),
        [](const auto& entry) { return StringUtilities::toLowercase(entry.first); });
    if (header != headers.end()) value = header->second;
    return header != headers.end();
}

bool Client::open(const std::string& host, unsigned short port, unsigned int milliseconds) {
    if (!_initialized) return false;
    close();
    if (_socket.create(Socket::TYPE_TCP) && !connect(_socket, host, port, milliseconds)) close();
    return isOpen();
}

bool Client::options(const std::string& url, std::list<std::string>& methods, StatusLine& status,
                     Headers& headers) {
    methods.clear();
    Buffer body;
    if (!sendCommand(status, headers, body, "OPTIONS", url)) return false;
    if (std::string names; getValue(names, "public", headers) && !names.empty()) {
        for (const std::string_view name : text::split(names, ',')) methods.emplace_back(name);
    }
    return true;
}

bool Client::describe(const std::string& url, StatusLine& status, Headers& headers, Buffer& body) {
    return sendCommand(status, headers, body, "DESCRIBE", url);
}

// The client ports go both ways: for unicast they are the offer, and the reply's ports replace
// them.
bool Client::setup(const std::string& url, bool multicast, std::string& session,
                   std::string& destination, unsigned short& clientRTPPort,
                   unsigned short& clientRTCPPort, unsigned short& serverRTPPort,
                   unsigned short& serverRTCPPort, std::uint64_t& ssrc, StatusLine& status,
                   Headers& headers) {
    const std::string delivery = multicast
                                     ? "multicast"
                                     : "unicast;client_port=" + std::to_string(clientRTPPort) +
                                           '-' + std::to_string(clientRTCPPort);
    Buffer body;
    if (!sendCommand(status, headers, body, "SETUP", url, {"Transport: RTP/AVP;" + delivery})) {
        return false;
    }
    if (std::string value; getValue(value, "session", headers)) {
        // "1234;timeout=60" gives the session "1234".
        session = text::cut(value, ';').before;
    }
    std::string transport;
    // Without a Transport header the ports, destination and `ssrc` stay as the caller passed them.
    if (!getValue(transport, "transport", headers)) return true;

    // Multicast needs a group address from the server; for unicast, `destination` becomes empty.
    const auto group = multicast ? text::findParameter(transport, "destination") : "";
    if (!group) return false;
    destination = *group;
    if (!getPorts(clientRTPPort, clientRTCPPort, multicast ? "port" : "client_port", transport)) {
        return false;
    }
    // Server ports are optional, and 0 stands for none.
    if (!getPorts(serverRTPPort, serverRTCPPort, "server_port", transport)) {
        serverRTPPort = serverRTCPPort = 0;
    }
    // The identifier is hexadecimal: "1A2B" gives 6699.
    ssrc = text::toInteger<std::uint64_t>(text::findParameter(transport, "ssrc").value_or(""), 16);
    return true;
}

bool Client::setup(const std::string& url, bool multicast, std::string& session,
                   std::string& destination, unsigned short& clientPort, std::uint64_t& ssrc,
                   StatusLine& status, Headers& headers) {
    // RTCP takes the port after RTP. The server's ports are read but not handed on.
    unsigned short clientRTCPPort = clientPort + 1;
    unsigned short serverRTPPort, serverRTCPPort;
    return setup(url, multicast, session, destination, clientPort, clientRTCPPort, serverRTPPort,
                 serverRTCPPort, ssrc, status, headers);
}

bool Client::play(const std::string& url, const std::string& session, const std::string& range,
                  StatusLine& status, Headers& headers) {
    return control("PLAY", url, session, range, status, headers);
}

bool Client::pause(const std::string& url, const std::string& session, const std::string& range,
                   StatusLine& status, Headers& headers) {
    return control("PAUSE", url, session, range, status, headers);
}

bool Client::teardown(const std::string& url, const std::string& session, StatusLine& status,
                      Headers& headers) {
    return control("TEARDOWN", url, session, {}, status, headers);
}

bool Client::control(const std::string& method, const std::string& url, const std::string& session,
                     const std::string& range, StatusLine& status, Headers& headers) {
    std::list<std::string> lines = {"Session: " + session};
    if (!range.empty()) lines.push_back("Range: " + range);
    Buffer body;
    return sendCommand(status, headers, body, method, url, lines);
}

bool Client::sendCommand(StatusLine& status, Headers& headers, Buffer& body,
                         const std::string& method, const std::string& url,
                         const std::list<std::string>& lines) {
    // Cleared before any check, so a failed call leaves no values of an earlier reply.
    status = {};
    headers.clear();
    body.clear();
    if (!isOpen() || !isOneLine(url) || !std::ranges::all_of(lines, isOneLine)) return false;

    std::string request =
        method + ' ' + url + " RTSP/1.0\r\nCSeq: " + std::to_string(_sequenceNumber) + "\r\n";
    for (const std::string& line : lines) request += line + "\r\n";
    request += "\r\n";

    TextChannel channel(_socket, _timeout, _trace);
    if (_trace) *_trace << "SENT: \n" << request << "\n\n";
    if (!channel.send(request)) return false;
    // Grows only after a successful send, so a request that failed to go out uses no number.
    const unsigned int number = _sequenceNumber++;

    if (_trace) *_trace << "RECEIVED:\n";
    ReplyReader reply(channel);
    do {
        // A late reply's status must not survive if the next read fails before its status line.
        status = {};
        if (!reply.read(status, headers, body)) return false;
    } while (isLate(headers, number));
    if (_trace) *_trace << "\n\n" << std::flush;
    return status.first >= 200 && status.first <= 299;
}

}  // namespace quarnel::protocols::rtsp
