#pragma once

#include <string>
#include <string_view>

#include "quarnel/base/Socket.h"
#include "quarnel/protocols/http/Request.h"

namespace quarnel::protocols::http {

// What every client over HTTP does before it reads a response. Time-outs are in milliseconds.

enum StatusCode {
    kOk = 200,
    kAccepted = 202,
    kNoContent = 204,
    kNotModified = 304,
    kNotFound = 404,
    kServiceUnavailable = 503
};

/// Such a text could smuggle lines of its own into a request.
bool hasControlCharacters(std::string_view text);

/// Connects a socket that has been created. A time-out of 0 leaves the limit to the system.
/// `errorNumber` is set with `SOCKET_ERROR_NUMBER`.
Request::ErrorEnum connectSocket(Socket& socket, const std::string& host, unsigned short port,
                                 unsigned int timeout, int& errorNumber);

Request::ErrorEnum sendAll(Socket& socket, std::string_view bytes, unsigned int timeout);

}  // namespace quarnel::protocols::http
