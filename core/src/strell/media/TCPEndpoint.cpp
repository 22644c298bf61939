#include "quarnel/strell/media/TCPEndpoint.h"

namespace quarnel::strell {

TCPEndpoint& TCPEndpoint::operator=(const TCPEndpoint& other) {
    if (this != &other) {
        _socket.close();
        _settings = other._settings;
    }
    return *this;
}

TCPEndpoint::Failure TCPEndpoint::acceptPeer() {
    Socket listener;
    if (!listener.create(Socket::TYPE_TCP)) return "Failed to create accept socket.";

    const std::string port = std::to_string(_settings.port);
    if (_settings.interface.empty()) {
        if (!listener.bind(_settings.port)) return "Failed to bind to port " + port + ".";
    } else if (!listener.bind(_settings.interface, _settings.port)) {
        return "Failed to bind to network interface " + _settings.interface + " and port " + port +
               ".";
    }
    if (!listener.listen(1)) return "Socket listen failed.";

    if (_settings.timeout != 0) {
        const auto status = listener.select(Socket::SELECT_READ, _settings.timeout);
        if (status == Socket::SELECT_STATUS_TIMEOUT) return "Socket connection timed out.";
        if (status == Socket::SELECT_STATUS_ERROR) return "Socket select failed.";
    }
    if (!listener.accept(&_socket)) return "Socket connection failed.";
    return std::nullopt;
}

TCPEndpoint::Failure TCPEndpoint::connectToPeer(unsigned short sourcePort) {
    if (auto failure = bindBeforeConnecting(sourcePort)) return failure;

    const bool limited = _settings.timeout != 0;
    if (!_socket.setBlocking(!limited) || !_socket.connect(_settings.address, _settings.port)) {
        return "Could not connect to " + _settings.address + " : " +
               std::to_string(_settings.port) + ".";
    }
    return limited ? awaitConnection() : std::nullopt;
}

TCPEndpoint::Failure TCPEndpoint::bindBeforeConnecting(unsigned short sourcePort) {
    const std::string port = std::to_string(sourcePort);
    if (_settings.interface.empty()) {
        if (sourcePort == 0 || _socket.bind(sourcePort)) return std::nullopt;
        return "Could not bind to port " + port + ".";
    }
    if (_socket.bind(_settings.interface, sourcePort)) return std::nullopt;
    return "Could not bind to network interface " + _settings.interface +
           (sourcePort != 0 ? " and source port " + port : "") + ".";
}

TCPEndpoint::Failure TCPEndpoint::awaitConnection() {
    const std::string peer = _settings.address + ":" + std::to_string(_settings.port);
    const auto status = _socket.select(Socket::SELECT_WRITE, _settings.timeout);
    if (status == Socket::SELECT_STATUS_ERROR) {
        return "Socket error occurred - connection to " + peer + " failed.";
    }
    if (status == Socket::SELECT_STATUS_TIMEOUT) {
        return "Connection attempt to " + peer + " timed out.";
    }

    int error = 0;
    if (!_socket.getErrorNumber(error)) return "Unable to verify connection to " + peer + ".";
    if (error != 0) return "Socket error occurred while connecting to " + peer + ".";
    _socket.setBlocking(true);
    return std::nullopt;
}

}  // namespace quarnel::strell
