#pragma once

#include <optional>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/Socket.h"

namespace quarnel::strell {

/// What both ends of a TCP media connection have in common. An end either connects, or listens
/// and accepts exactly one peer. Connection settings take effect when it is next opened; a copy
/// has the settings and no connection.
class QUARNEL_API TCPEndpoint {
public:
    enum TransferModeEnum {
        STREAM = 0,  ///< The bytes as they are.
        CHUNKED =
            1  ///< Each block after its 32-bit big-endian length; an empty one ends the media.
    };

    /// Empty for an end that listens.
    std::string getAddress() const { return _settings.address; }
    unsigned short getPort() const { return _settings.port; }
    bool acceptsConnection() const { return _settings.listens; }

    TransferModeEnum getTransferMode() const { return _settings.mode; }
    void setTransferMode(TransferModeEnum mode) { _settings.mode = mode; }
    /// In milliseconds; 0 sets no limit.
    unsigned int getConnectionTimeout() const { return _settings.timeout; }
    void setConnectionTimeout(unsigned int milliseconds) { _settings.timeout = milliseconds; }
    /// The local address; empty for any.
    std::string getNetworkInterface() const { return _settings.interface; }
    void setNetworkInterface(const std::string& address) { _settings.interface = address; }

protected:
    struct Settings {
        std::string address;
        unsigned short port = 0;
        bool listens = false;
        TransferModeEnum mode = STREAM;
        unsigned int timeout = 0;
        std::string interface;
    };

    /// The text for the log, where something went wrong.
    using Failure = std::optional<std::string>;

    explicit TCPEndpoint(const Settings& settings) : _settings(settings) {}
    TCPEndpoint(const TCPEndpoint& other) : _settings(other._settings) {}
    TCPEndpoint& operator=(const TCPEndpoint& other);
    ~TCPEndpoint() = default;

    Failure acceptPeer();
    /// The socket must have been created. A `sourcePort` of 0 leaves the choice to the system.
    Failure connectToPeer(unsigned short sourcePort);

    Socket _socket;

private:
    Failure bindBeforeConnecting(unsigned short sourcePort);
    Failure awaitConnection();

    Settings _settings;
};

}  // namespace quarnel::strell
