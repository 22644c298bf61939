#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <string>
#include <string_view>

#include "quarnel/base/Socket.h"
#include "quarnel/protocols/http/Request.h"

namespace quarnel::protocols::http {

/// Reads one response from a connected socket, within the limits of `ConnectionTask`. After a step
/// has returned false, `error` says why.
class ResponseReader {
public:
    ResponseReader(Socket& socket, unsigned int timeout, const std::atomic<bool>& aborted)
        : _socket(socket), _timeout(timeout), _aborted(aborted) {}

    bool readStatusLine(int& code);
    bool readResponseHeader(Request::Headers& headers);
    bool readResponseBody(Buffer& body, const Request::Headers& headers);

    Request::ErrorEnum error() const { return _error; }

private:
    bool readChunkedBody(Buffer& body);
    bool readChunkSize(std::size_t& size);
    bool readFixedBody(Buffer& body, std::size_t length);
    bool readBodyUntilClosed(Buffer& body);

    /// A trimmed line, which is charged to `_lineAllowance`.
    bool readLine(std::string& line);
    /// Waits until `_unread` holds something.
    bool fill();
    bool take(Buffer& body, std::size_t length);
    bool fail(Request::ErrorEnum error);

    Socket& _socket;
    const unsigned int _timeout;
    const std::atomic<bool>& _aborted;
    std::array<char, 4096> _received;
    std::string_view _unread;
    std::size_t _lineAllowance = 0;
    bool _closedByPeer = false;
    Request::ErrorEnum _error = Request::NONE;
};

}  // namespace quarnel::protocols::http
