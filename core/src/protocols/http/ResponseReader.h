#pragma once

#include <array>
#include <cstddef>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "quarnel/base/Socket.h"
#include "quarnel/protocols/http/Request.h"

namespace quarnel::protocols::http {

/// One line of a response's header: the name in lower case, the value as it came, both trimmed.
struct HeaderItem {
    std::string name;
    std::string value;
};

/// Reads one response from a connected socket, within the limits of `ConnectionTask`. After a step
/// has returned false, `error` says why.
class ResponseReader {
public:
    /// `isAborted` is asked before each wait.
    ResponseReader(Socket& socket, unsigned int timeout, std::function<bool()> isAborted)
        : _socket(socket), _timeout(timeout), _isAborted(std::move(isAborted)) {}

    bool readStatusLine(int& code);
    bool readResponseHeader(Request::Headers& headers);
    bool readResponseHeader(std::vector<HeaderItem>& items);
    bool readResponseBody(Buffer& body, const Request::Headers& headers);
    bool readChunkedBody(Buffer& body);
    bool readFixedBody(Buffer& body, std::size_t length);

    /// Whether the server closes the connection after this response (RFC 9112, section 9.3).
    bool endsConnection(const std::vector<HeaderItem>& items) const;
    Request::ErrorEnum error() const { return _error; }

private:
    bool readChunkSize(std::size_t& size);
    bool readBodyUntilClosed(Buffer& body);

    /// A trimmed line, which is charged to `_lineAllowance`.
    bool readLine(std::string& line);
    /// Waits until `_unread` holds something.
    bool fill();
    bool take(Buffer& body, std::size_t length);
    bool fail(Request::ErrorEnum error);

    Socket& _socket;
    const unsigned int _timeout;
    const std::function<bool()> _isAborted;
    std::array<char, 4096> _received;
    std::string_view _unread;
    std::size_t _lineAllowance = 0;
    bool _closedByPeer = false;
    bool _isVersion10 = false;
    Request::ErrorEnum _error = Request::NONE;
};

}  // namespace quarnel::protocols::http
