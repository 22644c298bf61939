#include "core/src/strell/server/delivery/DataLink.h"

#include <cerrno>
#include <chrono>
#include <climits>
#include <utility>
#include <vector>

namespace quarnel::strell {

namespace {

constexpr std::chrono::seconds kAcceptPatience{5};
constexpr unsigned int kPollMilliseconds = 10;
/// For UDP. Over TCP the system does better: it lets the buffer grow with the connection's needs,
/// and what is sent often still lies in the processor's cache when it is received.
constexpr int kSendBufferLength = 2 << 20;
/// More than one, so that a stranger cannot take the client's place in the queue.
constexpr unsigned int kBacklog = 8;

/// Whether the network may soon be back. It is invalid to send from an address that is gone.
bool isOutage(int error) {
    return error == ENETUNREACH || error == EHOSTUNREACH || error == ENETDOWN || error == EINVAL;
}

}  // namespace

Outcome DataLink::listen(DeliveryPorts& ports, const std::string& localAddress) {
    std::vector<Claim> occupied;  // By other programs, and kept here so that the next one comes up.
    unsigned short port = 0;
    while ((_port = ports.claim(port))) {
        if (!_listener.create(Socket::TYPE_TCP)) return failure("Server socket creation error.");
        const bool isBound = _listener.bind(localAddress, port);
        // Programs that reuse addresses can bind to one port, but only the first can listen.
        if (isBound && _listener.listen(kBacklog)) {
            return require(_listener.setBlocking(false),
                           "Server socket initialization error (listen).");
        }
        _listener.close();
        if (port == 0) {
            return failure(isBound ? "Server socket initialization error (listen)."
                                   : "Server socket initialization error (bind).");
        }
        occupied.push_back(std::move(_port));
    }
    return failure(occupied.empty() ? "Unable to get delivery port."
                                    : "Server socket initialization error (bind).");
}

bool DataLink::accept(const std::string& peerAddress, const std::function<bool()>& isCancelled) {
    const auto deadline = std::chrono::steady_clock::now() + kAcceptPatience;
    while (!_socket.isValid() && !isCancelled() && std::chrono::steady_clock::now() < deadline) {
        if (_listener.select(Socket::SELECT_READ, kPollMilliseconds) !=
            Socket::SELECT_STATUS_READY) {
            continue;
        }
        if (!_listener.accept(&_socket)) break;
        std::string caller;
        if (!_socket.getPeerAddress(caller) || caller != peerAddress) _socket.close();
    }
    _listener.close();
    return _socket.isValid() && _socket.setNoDelay(true) && _socket.setBlocking(false);
}

Outcome DataLink::connect(const std::string& localAddress, const std::string& address,
                          unsigned int port, std::optional<unsigned char> timeToLive) {
    _sendsDatagrams = true;
    if (!_socket.create(Socket::TYPE_UDP)) return failure("Socket creation error.");
    if (port == 0 || port > USHRT_MAX ||
        (!localAddress.empty() && !_socket.bind(localAddress, 0)) ||
        !_socket.connect(address, port) || !_socket.setBlocking(false)) {
        return failure("Socket initialization error.");
    }
    _socket.setSendBufferSize(kSendBufferLength);
    return require(!timeToLive || _socket.setTimeToLive(*timeToLive),
                   "Failed to set socket time to live (TTL).");
}

void DataLink::pollAcknowledgement() {
    if (_socket.select(Socket::SELECT_READ, kPollMilliseconds) == Socket::SELECT_STATUS_TIMEOUT) {
        return;
    }
    --_acknowledgementsDue;
    unsigned char acknowledgement = 0;
    if (_socket.receive(&acknowledgement, 1) != 1) {
        Logger::log("MediaDeliveryThread", "run",
                    "Serialization error occurred during direction change.");
    }
}

void DataLink::setGathering(bool gathering) {
    if (std::exchange(_isGathering, gathering) != gathering) _socket.setNoDelay(!gathering);
}

int DataLink::send(std::span<const unsigned char> bytes) {
    int sent = _socket.send(bytes.data(), static_cast<unsigned int>(bytes.size()));
    if (sent < 0 && _sendsDatagrams && isOutage(errno)) sent = static_cast<int>(bytes.size());
    if (sent == 0) _socket.select(Socket::SELECT_WRITE, kPollMilliseconds);
    if (sent > 0) _sentLength += sent;
    return sent;
}

}  // namespace quarnel::strell
