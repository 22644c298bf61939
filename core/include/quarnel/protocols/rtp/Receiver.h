#pragma once

#include <deque>
#include <memory>
#include <string>

#include "quarnel/base/Socket.h"
#include "quarnel/protocols/rtp/RTCPPacket.h"
#include "quarnel/protocols/rtp/RTPPacket.h"

namespace quarnel::protocols::rtp {

class ReorderWindow;

/// Receives RTP and RTCP over UDP. Media packets come out in sequence order and without
/// duplicates, and compound control packets one part at a time. For one thread at a time:
///
///     receiver.read();
///     while (const auto type = receiver.decode()) {
///         if (type == Receiver::PACKET_TYPE_RTP && receiver.get(packet)) use(packet);
///     }
class QUARNEL_API Receiver {
public:
    /// The longest datagram.
    static constexpr unsigned int BUFFER_LENGTH = 16384;

    enum PacketTypeEnum {
        PACKET_TYPE_NONE = 0,
        PACKET_TYPE_RTP = 1,
        PACKET_TYPE_SR = 2,
        PACKET_TYPE_RR = 3,
        PACKET_TYPE_SDES = 4,
        PACKET_TYPE_APP = 5,
        PACKET_TYPE_BYE = 6,
    };

    Receiver();
    ~Receiver();

    bool initialize();
    bool isInitialized() const { return !_datagram.empty(); }

    /// The ports must differ; an RTCP port of 0 means no RTCP.
    bool open(unsigned short rtpPort, unsigned short rtcpPort);
    /// Binds to the address and tries to join it as a multicast group.
    bool open(const std::string& multicastAddress, unsigned short rtpPort, unsigned short rtcpPort);
    bool isOpen() const { return _rtpSocket.isValid(); }
    /// Also drops all packets.
    void close();

    /// Waits up to 150 ms for one RTP datagram, then takes one RTCP datagram if there is any. False
    /// while a packet is current, and for a malformed datagram, after which reading may go on.
    bool read();
    /// Makes the next packet current.
    PacketTypeEnum decode();
    /// Copies the current packet; false when it is of another type.
    bool get(RTPPacket& packet) const;
    bool get(RTCPPacket& packet) const;

    /// Both send from the RTCP port, and are false without an RTCP destination.
    bool send(const RTCPPacket& packet);
    /// Takes the unread bytes.
    bool send(Buffer& rtcp);
    void setRTCPDestination(const std::string& address, unsigned int port);
    void getRTCPDestination(std::string& address, unsigned int& port) const;

    /// As given to the last `open` that succeeded.
    std::string getMulticastAddress() const { return _multicastAddress; }
    unsigned short getRTPPort() const { return _rtpPort; }
    unsigned short getRTCPPort() const { return _rtcpPort; }

    /// How many packets may wait for a missing one before it is given up. It also is after a
    /// silence of 150 ms.
    void setMaximumReorderDelay(unsigned int packets) { _maximumReorderDelay = packets; }
    unsigned int getMaximumReorderDelay() const { return _maximumReorderDelay; }
    /// In bytes; takes effect at the next `open`.
    void setSocketReceiveBufferLength(unsigned int length) { _socketBufferLength = length; }
    unsigned int getSocketReceiveBufferLength() const { return _socketBufferLength; }
    /// The address of the interface on which the next `open` joins its group; empty for any.
    void setNetworkInterface(const std::string& address) { _networkInterface = address; }
    std::string getNetworkInterface() const { return _networkInterface; }

private:
    /// A packet that is known to be sound, in its wire form.
    struct Packet {
        PacketTypeEnum type = PACKET_TYPE_NONE;
        std::vector<std::uint8_t> bytes;
    };

    bool openSockets(const std::string& address, unsigned short rtpPort, unsigned short rtcpPort);
    bool bind(Socket& socket, const std::string& address, unsigned short port) const;
    bool receive(std::span<const std::uint8_t>& datagram, Socket& socket,
                 unsigned int milliseconds);
    bool readRTP();
    bool readRTCP();

    Socket _rtpSocket;
    Socket _rtcpSocket;
    std::string _multicastAddress;
    unsigned short _rtpPort = 0;
    unsigned short _rtcpPort = 0;
    unsigned int _maximumReorderDelay = 20;
    unsigned int _socketBufferLength = 150'000;
    std::string _networkInterface;
    std::string _rtcpDestination;
    unsigned int _rtcpDestinationPort = 0;

    std::vector<std::uint8_t> _datagram;
    Buffer _payload{2048};
    std::unique_ptr<ReorderWindow> _window;
    std::deque<Packet> _ready;
    Packet _current;
};

}  // namespace quarnel::protocols::rtp
