#pragma once

#include <string>

#include "quarnel/base/Socket.h"
#include "quarnel/protocols/rtp/RTCPPacket.h"
#include "quarnel/protocols/rtp/RTPPacket.h"

namespace quarnel::protocols::rtp {

/// Sends RTP and RTCP packets over UDP to one unicast or multicast destination. For one thread at
/// a time.
class QUARNEL_API Sender {
public:
    /// The two destination ports must differ. A host port of 0 lets the system choose; with both
    /// RTCP ports 0 there is no RTCP. `timeToLive` is for multicast, where 0 keeps the default.
    bool open(const std::string& destination, unsigned short destinationRTPPort,
              unsigned short destinationRTCPPort, unsigned short hostRTPPort,
              unsigned short hostRTCPPort, unsigned char timeToLive);
    bool isOpen() const { return _rtpSocket.isValid(); }
    void close();

    /// Each waits up to a second for room in the socket.
    bool send(const RTPPacket& packet);
    bool send(const RTCPPacket& packet);
    /// Takes the unread bytes, such as a compound packet, and sends them to the RTCP port.
    bool send(Buffer& rtcp);

    /// As given to the last `open` that succeeded.
    std::string getDestinationAddress() const { return _destination; }
    unsigned short getDestinationRTPPort() const { return _rtpPorts.destination; }
    unsigned short getDestinationRTCPPort() const { return _rtcpPorts.destination; }
    unsigned short getHostRTPPort() const { return _rtpPorts.host; }
    unsigned short getHostRTCPPort() const { return _rtcpPorts.host; }

    /// In bytes; takes effect at the next `open`.
    void setSocketSendBufferLength(unsigned int length) { _socketBufferLength = length; }
    unsigned int getSocketSendBufferLength() const { return _socketBufferLength; }

private:
    struct Ports {
        unsigned short destination = 0;
        unsigned short host = 0;
    };

    bool connect(Socket& socket, const std::string& destination, Ports ports,
                 unsigned char timeToLive) const;

    Socket _rtpSocket;
    Socket _rtcpSocket;
    std::string _destination;
    Ports _rtpPorts;
    Ports _rtcpPorts;
    unsigned int _socketBufferLength = 150'000;
    Buffer _datagram{2048};
};

}  // namespace quarnel::protocols::rtp
