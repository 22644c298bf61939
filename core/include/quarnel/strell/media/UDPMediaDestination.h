#pragma once

#include <optional>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/Socket.h"
#include "quarnel/strell/media/MediaDestination.h"

namespace quarnel::strell {

/// Sends media as datagrams to one receiver or multicast group, as fast as it is written. A copy
/// has the settings and starts closed.
class QUARNEL_API UDPMediaDestination : public MediaDestination {
public:
    static constexpr unsigned int DEFAULT_MAXIMUM_PACKET_LENGTH = 1472;

    UDPMediaDestination(const std::string& address, unsigned short port)
        : _settings{.address = address, .port = port} {}
    UDPMediaDestination(const UDPMediaDestination& other) : _settings(other._settings) {}
    UDPMediaDestination& operator=(const UDPMediaDestination& other);

    /// These three take effect at the next `open`. The time to live is that of multicast datagrams.
    unsigned int getSendBufferLength() const { return _settings.sendBufferLength; }
    void setSendBufferLength(unsigned int bytes) { _settings.sendBufferLength = bytes; }
    unsigned char getTimeToLive() const { return _settings.timeToLive; }
    void setTimeToLive(unsigned char hops) { _settings.timeToLive = hops; }
    std::string getNetworkInterface() const { return _settings.interface; }
    void setNetworkInterface(const std::string& address) { _settings.interface = address; }

    /// How long `write` waits for the socket to take a datagram, in milliseconds.
    unsigned int getTimeout() const { return _settings.timeout; }
    void setTimeout(unsigned int milliseconds) { _settings.timeout = milliseconds; }
    unsigned int getMaximumPacketLength() const { return _settings.maximumPacketLength; }
    /// 0 is ignored.
    void setMaximumPacketLength(unsigned int bytes);

    bool isOpen() const override { return _socket.isValid(); }
    bool open() override;
    void close() override { _socket.close(); }

    StatusEnum write(const unsigned char* data, unsigned int length, unsigned int& written,
                     bool reverse) override;

private:
    struct Settings {
        std::string address;
        unsigned short port = 0;
        std::string interface;
        unsigned int sendBufferLength = 2097152;
        unsigned char timeToLive = 1;
        unsigned int timeout = 0;
        unsigned int maximumPacketLength = DEFAULT_MAXIMUM_PACKET_LENGTH;
    };

    /// The text for the log, where it fails.
    std::optional<std::string> establish();

    Settings _settings;
    Socket _socket;
    bool _isFailing = false;
};

}  // namespace quarnel::strell
