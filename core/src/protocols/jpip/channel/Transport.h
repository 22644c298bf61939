#pragma once

#include <atomic>
#include <chrono>
#include <optional>
#include <string>
#include <vector>

#include "core/src/protocols/http/ResponseReader.h"

namespace quarnel::protocols::jpip {

/// A session's channel, as a server grants it.
struct Channel {
    std::string id = "0";  ///< "0" for none.
    std::string host, path;
    unsigned short port = 0, auxiliaryPort = 0;
    /// "http-tcp": the bodies of responses come on a second socket.
    bool auxiliary = false;

    bool isOpen() const { return id != "0"; }
};

struct Response {
    std::vector<http::HeaderItem> headers;
    Buffer body{20000};
};

/// Carries requests and responses over a channel's sockets (ISO/IEC 15444-9 Annexes F and G). A
/// socket whose stream can no longer be followed is closed. `isOpen` and the setters are for any
/// thread, the rest for one at a time.
class Transport {
public:
    void setTimeout(unsigned int milliseconds) { _timeout = milliseconds; }
    unsigned int timeout() const { return _timeout; }
    /// From one time-out on, receiving fails even if the server keeps bytes trickling.
    void setDeadline();
    void clearDeadline() { _deadline = Clock::time_point::max(); }

    /// Replaces the main socket.
    bool open(const std::string& host, unsigned short port, unsigned int connectTimeout);
    bool openAuxiliary(const Channel& channel);
    void close();
    /// Also after the server has closed the sockets in good order; the next exchange reopens them.
    bool isOpen() const { return _open; }
    bool hasSocket() const { return _main.isValid(); }

    /// Reopens sockets that the server has closed in good order. False, with nothing sent, when one
    /// was closed while idle.
    bool prepare(const Channel& channel);
    /// `sendRequest`, and then `receiveData`.
    bool exchange(Response& response, const std::string& request, const Channel& channel);
    /// Sends, and reads the head of the response. False unless its status is 200 or 202.
    bool sendRequest(Response& response, const std::string& request);
    bool receiveData(Response& response, const Channel& channel);

private:
    using Clock = std::chrono::steady_clock;

    bool connect(Socket& socket, const std::string& host, unsigned short port,
                 unsigned int timeout);
    http::ResponseReader makeReader(Socket& socket);
    bool receiveDataHTTP(Response& response);
    bool receiveDataHTTPTCP(Buffer& body);
    void obeyConnectionField(const Response& response);
    /// Closes; always false.
    bool lose();

    Socket _main, _auxiliary;
    std::optional<http::ResponseReader> _reader;  ///< Of the response that is on the main socket.
    std::atomic<bool> _open = false;
    std::atomic<unsigned int> _timeout = 20000;
    std::atomic<Clock::time_point> _deadline = Clock::time_point::max();
};

}  // namespace quarnel::protocols::jpip
