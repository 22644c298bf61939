#pragma once

#include <functional>
#include <optional>
#include <span>
#include <string>

#include "core/src/strell/protocol/Outcome.h"
#include "core/src/strell/server/state/Tables.h"
#include "quarnel/base/Socket.h"

namespace quarnel::strell {

/// The socket over which one delivery sends its media. Only `accept` waits for more than a moment.
class DataLink {
public:
    /// For TCP: listens on a free delivery port of this address.
    Outcome listen(DeliveryPorts& ports, const std::string& localAddress);
    unsigned int getPort() const { return _listener.getPort(); }
    /// Waits up to five seconds for `peerAddress`, and turns all others away.
    bool accept(const std::string& peerAddress, const std::function<bool()>& isCancelled);

    /// For UDP. Without a `localAddress`, the system chooses the one to send from.
    Outcome connect(const std::string& localAddress, const std::string& address, unsigned int port,
                    std::optional<unsigned char> timeToLive);

    /// After a change of direction over TCP, the receiver drops what is on its way and then sends
    /// one byte. Nothing may be sent before that has come.
    void expectAcknowledgement() { ++_acknowledgementsDue; }
    bool isAcknowledgementDue() const { return _acknowledgementsDue > 0; }
    void pollAcknowledgement();

    /// For TCP: lets the end of one chunk wait for the next, and share a segment with it. Turning
    /// that off sends what waits.
    void setGathering(bool gathering);

    /// The number of bytes that are on their way, possibly 0; -1 when the socket is broken. Over
    /// UDP, those that meet an outage of the network count too, and are lost.
    int send(std::span<const unsigned char> bytes);
    /// The sum of those numbers.
    unsigned long long getSentLength() const { return _sentLength; }

private:
    Claim _port;
    Socket _listener;
    Socket _socket;
    bool _sendsDatagrams = false;
    bool _isGathering = false;
    unsigned int _acknowledgementsDue = 0;
    unsigned long long _sentLength = 0;
};

}  // namespace quarnel::strell
