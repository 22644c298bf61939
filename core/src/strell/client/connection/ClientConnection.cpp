/*
 * Opens, uses and closes one TCP connection to a server, with a sender and a receiver on the same
 * socket. open() returns an empty string on success and otherwise the reason for the failure, and
 * it starts the two only after the connection is verified. route() numbers a command and queues it
 * with the sender. close() gives the sender a last notice and closes the socket once neither is
 * active.
 */
#include "core/src/strell/client/connection/ClientConnection.h"

#include "core/src/strell/client/Request.h"
#include "core/src/strell/protocol/Routing.h"
#include "quarnel/strell/client/Client.h"

namespace quarnel::strell {

std::string ClientConnection::open(const std::string& host, unsigned short port,
                                   unsigned int timeout) {
    if (!_socket.create(Socket::TYPE_TCP)) return "Socket creation failed.";
    const unsigned short localPort = _client.getConnectionLocalPort();
    if (localPort != 0 && !_socket.bind(localPort)) {
        return "Failed to bind to port " + std::to_string(localPort) + ".";
    }
    if (std::string failure = connect(host, port, timeout); !failure.empty()) return failure;
    if (!_socket.getAddress(_localAddress) || !_socket.getPeerAddress(_peerAddress)) {
        return "Unable to verify connection.";
    }
    _socket.setNoDelay(true);
    _socket.setKeepAlive(true);  // A server whose network fails cannot say that it leaves.

    _openedAt = Clock::now();
    if (_sender.start() && _receiver.start()) return {};
    close();
    return "Thread execution failed.";
}

std::string ClientConnection::connect(const std::string& host, unsigned short port,
                                      unsigned int timeout) {
    // A timeout of 0 asks for a blocking connect, which is complete when it returns. Any other
    // makes the socket non-blocking, and select() then waits for the outcome.
    if (!_socket.setBlocking(timeout == 0) || !_socket.connect(host, port)) {
        return "Socket connection failed.";
    }
    if (timeout == 0) return {};

    switch (_socket.select(Socket::SELECT_WRITE, timeout)) {
        case Socket::SELECT_STATUS_ERROR: return "Socket error occurred - connection failed.";
        case Socket::SELECT_STATUS_TIMEOUT: return "Connection attempt timed out.";
        case Socket::SELECT_STATUS_READY: break;
    }
    // A socket also becomes writable when its connection has failed, so only the error number
    // tells the two apart.
    int error = 0;
    if (!_socket.getErrorNumber(error)) return "Unable to verify connection.";
    if (error != 0 || !_socket.setBlocking(true)) return "Socket error occurred while connecting.";
    return {};
}

void ClientConnection::close() {
    Request request(Command::DISCONNECT);
    Command notice = request.makeCommand(Command::DAEMON_THREAD);
    Routing::setOrigin(notice, Command::CLIENT_SEND_THREAD);
    _client.setCommandNumber(notice);

    // Comes before the notice, since the server may hang up as soon as it has read that.
    _receiver.expectEnd();
    _sender.finish(std::make_shared<Exchange>(notice, "", nullptr));
    _socket.shutdown();
    _sender.waitUntilInactive();
    _receiver.waitUntilInactive();
    _socket.close();
}

bool ClientConnection::route(Command& command, const std::string& serviceID,
                             Exchange::Completion completed) {
    // Held over both steps, so that routed commands are queued in the order of their numbers.
    const std::lock_guard lock(_routeMutex);
    _client.setCommandNumber(command);
    // A service's own work may take any time.
    const bool isTimed = command.getClassification() == Command::INTERNAL;
    // An untimed command gets the latest moment that the clock can express, which in practice
    // never comes.
    return _sender.addOutstandingCommand(
        std::make_shared<Exchange>(command, serviceID, std::move(completed)),
        isTimed ? Clock::now() + _commandTimeout : Clock::time_point::max());
}

}  // namespace quarnel::strell
