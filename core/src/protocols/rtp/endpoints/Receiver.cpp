/*
 * Receives RTP and RTCP over UDP and hands the packets out one at a time. After initialize and
 * open, a caller repeats read, then decode and get until decode returns PACKET_TYPE_NONE; read
 * refuses to run before that. RTP passes through _window, which restores its order, and RTCP
 * datagrams are split into their packets. Both end up in _ready, from which decode moves one to
 * _current.
 */
#include "quarnel/protocols/rtp/Receiver.h"

#include <algorithm>

#include "core/src/protocols/rtp/endpoints/Datagrams.h"
#include "core/src/protocols/rtp/endpoints/ReorderWindow.h"
#include "quarnel/protocols/rtp/APPPacket.h"
#include "quarnel/protocols/rtp/BYEPacket.h"
#include "quarnel/protocols/rtp/RRPacket.h"
#include "quarnel/protocols/rtp/SDESPacket.h"
#include "quarnel/protocols/rtp/SRPacket.h"

namespace quarnel::protocols::rtp {
namespace {

// Only RTP waits. RTCP is polled right after it without waiting, so this also bounds how long RTCP
// lies unread while no RTP comes.
constexpr unsigned int kRTPWaitMilliseconds = 150;
constexpr std::size_t kRTCPHeaderLength = 4;

template <class Packet>
bool parse(Packet&& packet, ByteSpan bytes) {
    return packet.read(bytes.data(), static_cast<unsigned int>(bytes.size()));
}

// Ties a packet type on the wire to the one callers see, and to a trial parse of its bytes.
struct ControlKind {
    std::uint8_t wireType;
    Receiver::PacketTypeEnum type;
    bool (*isSound)(ByteSpan);
};

template <class Packet>
constexpr ControlKind kindOf(Receiver::PacketTypeEnum type) {
    // The lambda captures nothing, so it converts to a plain function pointer and the table can be
    // constexpr.
    return {Packet::PACKET_TYPE, type, [](ByteSpan bytes) { return parse(Packet(), bytes); }};
}

constexpr ControlKind kControlKinds[] = {
    kindOf<SRPacket>(Receiver::PACKET_TYPE_SR),     kindOf<RRPacket>(Receiver::PACKET_TYPE_RR),
    kindOf<SDESPacket>(Receiver::PACKET_TYPE_SDES), kindOf<BYEPacket>(Receiver::PACKET_TYPE_BYE),
    kindOf<APPPacket>(Receiver::PACKET_TYPE_APP),
};

}  // namespace

Receiver::Receiver() : _window(std::make_unique<ReorderWindow>()) {}
// Deleting the window needs its complete type, which is included here.
Receiver::~Receiver() = default;

bool Receiver::initialize() {
    _datagram.resize(BUFFER_LENGTH);
    return true;
}

bool Receiver::open(unsigned short rtpPort, unsigned short rtcpPort) {
    return openSockets({}, rtpPort, rtcpPort);
}

bool Receiver::open(const std::string& multicastAddress, unsigned short rtpPort,
                    unsigned short rtcpPort) {
    return !multicastAddress.empty() && openSockets(multicastAddress, rtpPort, rtcpPort);
}

bool Receiver::openSockets(const std::string& address, unsigned short rtpPort,
                           unsigned short rtcpPort) {
    // An RTCP port of 0 means none is opened, but two equal ports could not both be bound.
    if (!isInitialized() || rtpPort == rtcpPort) return false;
    close();
    if (!bind(_rtpSocket, address, rtpPort) ||
        (rtcpPort != 0 && !bind(_rtcpSocket, address, rtcpPort))) {
        // Also undoes an RTP socket that was bound before RTCP failed.
        close();
        return false;
    }
    _multicastAddress = address;
    _rtpPort = rtpPort;
    _rtcpPort = rtcpPort;
    return true;
}

bool Receiver::bind(Socket& socket, const std::string& address, unsigned short port) const {
    if (!socket.create(Socket::TYPE_UDP)) return false;
    socket.setReceiveBufferSize(static_cast<int>(_socketBufferLength));
    // Several receivers may share a multicast port, but not a unicast one.
    socket.setReuseAddress(Socket::isMulticast(address));
    // Binding to the group's address comes first; where that fails, the port alone is bound.
    if ((address.empty() || !socket.bind(address, port)) && !socket.bind(port)) return false;
    // Another receiver has been refused by now; a sender may share the port.
    socket.setReuseAddress(true);
    if (!address.empty()) socket.setIPAddMembership(address, _networkInterface);
    return true;
}

void Receiver::close() {
    _rtpSocket.close();
    _rtcpSocket.close();
    *_window = {};
    _ready.clear();
    _current = {};
}

bool Receiver::read() {
    return isOpen() && _current.type == PACKET_TYPE_NONE && readRTP() &&
           (_rtcpPort == 0 || readRTCP());
}

// A timeout counts as success and leaves `datagram` empty, which is how callers notice it.
// Otherwise it points into _datagram and holds until the next call overwrites that.
bool Receiver::receive(ByteSpan& datagram, Socket& socket, unsigned int milliseconds) {
    const auto status = socket.select(Socket::SELECT_READ, milliseconds);
    if (status != Socket::SELECT_STATUS_READY) return status == Socket::SELECT_STATUS_TIMEOUT;
    const int length = socket.receive(_datagram.data(), BUFFER_LENGTH);
    if (length > 0) datagram = ByteSpan(_datagram).first(length);
    return length >= 0;
}

bool Receiver::readRTP() {
    ByteSpan datagram;
    if (!receive(datagram, _rtpSocket, kRTPWaitMilliseconds)) return false;
    if (datagram.empty()) {
        // What is missing was lost: packets only overtake those sent just before them.
        if (_window->size() > 0) _window->skipGap();
    } else {
        // Parsed just to check it and to learn its sequence number. The window gets the whole
        // datagram, which get parses again later.
        RTPPacket packet(&_payload);
        if (!parse(packet, datagram)) return false;
        _window->insert(packet.getSequenceNumber(), datagram);
    }
    while (auto due = _window->release()) _ready.push_back({PACKET_TYPE_RTP, std::move(*due)});
    // With a limit of 2, a third packet left waiting gives up the gap. The loop above has run by
    // then, so those behind the gap reach _ready with a later read.
    if (_window->size() > _maximumReorderDelay) _window->skipGap();
    return true;
}

bool Receiver::readRTCP() {
    ByteSpan rest;
    if (!receive(rest, _rtcpSocket, 0)) return false;
    while (rest.size() >= kRTCPHeaderLength) {
        // The length field counts 32-bit words after the first: 6 means 4 + 4 * 6 = 28 bytes. As
        // this is never below 4, the loop always moves on.
        const std::size_t declared = kRTCPHeaderLength + 4 * bytes::load<std::uint16_t>(&rest[2]);
        // A packet that claims more than has arrived is cut to that, and its parser decides.
        const ByteSpan packet = rest.first(std::min(declared, rest.size()));
        rest = rest.subspan(packet.size());

        const auto kind = std::ranges::find(kControlKinds, packet[1], &ControlKind::wireType);
        if (kind == std::end(kControlKinds)) continue;
        // The rest of the datagram is dropped, but packets queued from it before stay.
        if (!kind->isSound(packet)) return false;
        _ready.push_back({kind->type, toBytes(packet)});
    }
    return true;
}

Receiver::PacketTypeEnum Receiver::decode() {
    // Cleared first, so that an empty queue leaves no packet current and read may run again.
    _current = {};
    if (!_ready.empty()) {
        _current = std::move(_ready.front());
        _ready.pop_front();
    }
    return _current.type;
}

bool Receiver::get(RTPPacket& packet) const {
    // The bytes stay in _current, so the same packet can be read more than once.
    return _current.type == PACKET_TYPE_RTP && parse(packet, _current.bytes);
}

bool Receiver::get(RTCPPacket& packet) const {
    return _current.type != PACKET_TYPE_RTP && parse(packet, _current.bytes);
}

bool Receiver::send(const RTCPPacket& packet) {
    Buffer datagram;
    return packet.write(datagram) && send(datagram);
}

bool Receiver::send(Buffer& rtcp) {
    if (_rtcpDestination.empty()) return false;
    // The bytes leave `rtcp` even when the socket is not ready in time or sending fails, so the
    // same buffer cannot be sent again.
    return sendDatagram(_rtcpSocket, rtcp, [&](const std::uint8_t* bytes, unsigned int length) {
        return _rtcpSocket.sendTo(bytes, length, _rtcpDestination, _rtcpDestinationPort);
    });
}

void Receiver::setRTCPDestination(const std::string& address, unsigned int port) {
    _rtcpDestination = address;
    _rtcpDestinationPort = port;
}

void Receiver::getRTCPDestination(std::string& address, unsigned int& port) const {
    address = _rtcpDestination;
    port = _rtcpDestinationPort;
}

}  // namespace quarnel::protocols::rtp
