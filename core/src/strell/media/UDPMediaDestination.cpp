/*
 * Sends media as UDP datagrams to one configured address and port. open() has establish() set up
 * the socket and undoes a partial setup when a step fails. write() then cuts its input into
 * datagrams and waits before each one until the socket can take it.
 */
#include "quarnel/strell/media/UDPMediaDestination.h"

#include <utility>

#include "core/src/strell/media/Contract.h"
#include "quarnel/base/Logger.h"

namespace quarnel::strell {

namespace {

MediaDestination::StatusEnum failToWrite(const char* reason) {
    Logger::log("UDPMediaDestination", "write", reason);
    return MediaDestination::FAILURE;
}

}  // namespace

// Copies the settings but not the connection: this destination ends up closed, and the other keeps
// its socket.
UDPMediaDestination& UDPMediaDestination::operator=(const UDPMediaDestination& other) {
    if (this != &other) {
        _socket.close();
        _settings = other._settings;
    }
    return *this;
}

// Zero is ignored, because write() would then cut pieces of no bytes and never reach the end of
// its data.
void UDPMediaDestination::setMaximumPacketLength(unsigned int bytes) {
    if (bytes != 0) _settings.maximumPacketLength = bytes;
}

bool UDPMediaDestination::open() {
    if (isOpen()) return true;
    _isFailing = false;
    const auto failure = establish();
    if (failure) {
        // establish() can fail after it has created the socket, so the socket is closed here.
        close();
        Logger::log("UDPMediaDestination", "open", *failure);
    }
    return !failure;
}

std::optional<std::string> UDPMediaDestination::establish() {
    using std::to_string;
    if (!_socket.create(Socket::TYPE_UDP)) return "Socket creation failed.";
    if (!_socket.setSendBufferSize(clampToInt(_settings.sendBufferLength))) {
        return "Failed to set the socket send buffer length to " +
               to_string(_settings.sendBufferLength) + ".";
    }
    if (!_socket.setTimeToLive(_settings.timeToLive)) {
        return "Failed to set the socket time to live to " + to_string(_settings.timeToLive) + ".";
    }
    if (!_settings.interface.empty() && !_socket.bind(_settings.interface, 0)) {
        return "Failed to set the network interface to " + _settings.interface + ".";
    }
    if (!_socket.connect(_settings.address, _settings.port)) {
        return "Failed to connect to " + _settings.address + ":" + to_string(_settings.port) + ".";
    }
    return std::nullopt;
}

MediaDestination::StatusEnum UDPMediaDestination::write(const unsigned char* data,
                                                        unsigned int length, unsigned int& written,
                                                        bool reverse) {
    written = 0;
    if (auto status = screenWrite(isOpen(), data, length)) return *status;

    while (written < length) {
        const auto status = _socket.select(Socket::SELECT_WRITE, _settings.timeout);
        // A timeout is no failure: the caller gets SUCCESS and sees from written how far the data
        // went.
        if (status == Socket::SELECT_STATUS_TIMEOUT) break;
        if (status == Socket::SELECT_STATUS_ERROR) return failToWrite("Socket select error.");

        // With 3000 bytes and a maximum of 1400, the pieces start at 0, 1400 and 2800, or in
        // reverse at 1600, 200 and 0. Bytes within a piece keep their order.
        const unsigned int size = std::min(_settings.maximumPacketLength, length - written);
        // 0 reports that nobody received an earlier datagram; this one then goes in the next pass.
        const int sent = _socket.send(data + (reverse ? length - written - size : written), size);
        if (sent < 0) {
            // While the network is down, every datagram fails.
            return std::exchange(_isFailing, true) ? FAILURE : failToWrite("Socket send error.");
        }
        // Any result but an error ends the outage, so the next error is logged again.
        _isFailing = false;
        written += sent;
    }
    return SUCCESS;
}

}  // namespace quarnel::strell
