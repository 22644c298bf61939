/*
 * Takes a request up to the point where its response can be read: checks its text, connects the
 * socket and sends the bytes.
 */
#include "core/src/protocols/http/Exchange.h"

#include <algorithm>

namespace quarnel::protocols::http {

bool hasControlCharacters(std::string_view text) {
    // As unsigned values, bytes from 0x80 up pass; a signed char would make them negative and thus
    // control characters.
    return std::ranges::any_of(
        text, [](unsigned char character) { return character < ' ' || character == 0x7F; });
}

Request::ErrorEnum connectSocket(Socket& socket, const std::string& host, unsigned short port,
                                 unsigned int timeout, int& errorNumber) {
    socket.setBlocking(timeout == 0);
    if (!socket.connect(host, port)) return Request::SOCKET_CONNECT_FAILURE;
    if (timeout == 0) return Request::NONE;
    if (socket.select(Socket::SELECT_WRITE, timeout) != Socket::SELECT_STATUS_READY) {
        return Request::SOCKET_WRITE_TIMEOUT;
    }
    // Being writable only shows that the attempt has ended; the socket's pending error tells
    // whether it succeeded.
    if (!socket.getErrorNumber(errorNumber)) return Request::SOCKET_GET_OPTION_FAILURE;
    if (errorNumber != 0) return Request::SOCKET_ERROR_NUMBER;
    socket.setBlocking(true);
    return Request::NONE;
}

Request::ErrorEnum sendAll(Socket& socket, std::string_view bytes, unsigned int timeout) {
    while (!bytes.empty()) {
        if (socket.select(Socket::SELECT_WRITE, timeout) != Socket::SELECT_STATUS_READY) {
            return Request::SOCKET_WRITE_TIMEOUT;
        }
        const int count =
            socket.send(reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size());
        if (count <= 0) return Request::SOCKET_WRITE_FAILURE;
        // A send may take less than it was offered: if 60 of 100 bytes went out, the next round
        // offers the other 40.
        bytes.remove_prefix(count);
    }
    return Request::NONE;
}

}  // namespace quarnel::protocols::http
