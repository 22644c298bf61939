/*
 * Sends RTP and RTCP packets as UDP datagrams, through a socket for each kind. A call to open
 * connects the sockets; send then writes a packet into the shared buffer _datagram and passes it
 * to the socket of its kind. Since both kinds reuse that buffer, two sends must not overlap.
 */
#include "quarnel/protocols/rtp/Sender.h"

#include "core/src/protocols/rtp/endpoints/Datagrams.h"

namespace quarnel::protocols::rtp {
namespace {

bool sendOn(Socket& socket, Buffer& data) {
    return sendDatagram(socket, data, [&](const std::uint8_t* bytes, unsigned int length) {
        return socket.send(bytes, length);
    });
}

}  // namespace

bool Sender::open(const std::string& destination, unsigned short destinationRTPPort,
                  unsigned short destinationRTCPPort, unsigned short hostRTPPort,
                  unsigned short hostRTCPPort, unsigned char timeToLive) {
    // Refused before close, so that bad arguments leave an open connection as it was.
    if (destination.empty() || destinationRTPPort == destinationRTCPPort) return false;
    close();
    const Ports rtp{destinationRTPPort, hostRTPPort};
    const Ports rtcp{destinationRTCPPort, hostRTCPPort};
    // RTCP is left out where both its ports are 0. A host port alone already asks for it.
    const bool hasRTCP = rtcp.destination != 0 || rtcp.host != 0;
    if (!connect(_rtpSocket, destination, rtp, timeToLive) ||
        (hasRTCP && !connect(_rtcpSocket, destination, rtcp, timeToLive))) {
        close();
        return false;
    }
    _destination = destination;
    _rtpPorts = rtp;
    _rtcpPorts = rtcp;
    return true;
}

bool Sender::connect(Socket& socket, const std::string& destination, Ports ports,
                     unsigned char timeToLive) const {
    if (!socket.create(Socket::TYPE_UDP)) return false;
    socket.setSendBufferSize(static_cast<int>(_socketBufferLength));
    socket.setReuseAddress(true);
    if (timeToLive != 0) socket.setTimeToLive(timeToLive);
    // A host port of 0 skips the bind, and the system then picks a port on connecting.
    return (ports.host == 0 || socket.bind(ports.host)) &&
           socket.connect(destination, ports.destination);
}

void Sender::close() {
    _rtpSocket.close();
    _rtcpSocket.close();
}

bool Sender::send(const RTPPacket& packet) {
    _datagram.clear();
    return packet.write(_datagram) && sendOn(_rtpSocket, _datagram);
}

bool Sender::send(const RTCPPacket& packet) {
    _datagram.clear();
    return packet.write(_datagram) && send(_datagram);
}

bool Sender::send(Buffer& rtcp) {
    return sendOn(_rtcpSocket, rtcp);
}

}  // namespace quarnel::protocols::rtp
