/*
 * Receives media datagrams on a UDP port, from a multicast group or sent to this host, and hands
 * them out one at a time. acquire() first asks the RTP unpacker for media it already holds, and
 * waits on the socket only when there is none. Datagrams that the unpacker does not take are
 * passed on as they came. The set of senders seen and the bound sender, which decides whose
 * datagrams are admitted, are shared between threads under one mutex.
 */
#include "quarnel/strell/media/UDPMediaSource.h"

#include <algorithm>
#include <chrono>
#include <climits>

#include "core/src/strell/media/RTPUnpacker.h"
#include "quarnel/base/Logger.h"

namespace quarnel::strell {

namespace {

constexpr unsigned int kLongestDatagram = UDPMediaSource::LONGEST_DATAGRAM;
/// Both in milliseconds.
constexpr unsigned int kReceiveTimeout = 250;
constexpr unsigned int kQuietTime = 100;
/// A live sender is never quiet.
constexpr std::chrono::seconds kLongestDrain{1};
constexpr std::chrono::seconds kDropCheckPeriod{1};

MediaSource::StatusEnum failToAcquire() {
    Logger::log("UDPMediaSource", "acquire", "Socket error.");
    return MediaSource::FAILURE;
}

}  // namespace

UDPMediaSource::UDPMediaSource(unsigned int port, bool group, const std::string& address,
                               unsigned long long baseOffset)
    : MediaSource(baseOffset, true, false),
      _address(address),
      _port(static_cast<unsigned short>(port)),
      _group(group),
      _rtp(std::make_unique<RTPUnpacker>()) {}

UDPMediaSource::~UDPMediaSource() = default;

// The upper limit lets establish() cast the length to int without changing it.
void UDPMediaSource::setReceiveBufferLength(unsigned int bytes) {
    _receiveBufferLength = std::clamp<unsigned int>(bytes, 2048, INT_MAX);
}

// Restricts the source to one sender. Port 0 admits any port of that address. With an empty
// address the port is ignored, and admit() fills in the first sender that it sees.
bool UDPMediaSource::bindToSender(const std::string& address, unsigned int port) {
    Sender sender;
    if (!address.empty()) {
        // The name is resolved before the mutex is taken, so a slow lookup does not hold up
        // admit().
        if (!Socket::resolve(sender.first, address)) return false;
        sender.second = port;
    }
    const std::lock_guard lock(_senderMutex);
    _boundSender = std::move(sender);
    return true;
}

void UDPMediaSource::unbindFromSender() {
    const std::lock_guard lock(_senderMutex);
    _boundSender.reset();
}

// Leaves the arguments alone when no sender is bound. While the binding still waits for its first
// sender, it returns true with an empty address.
bool UDPMediaSource::getBoundSender(std::string& address, unsigned int& port) const {
    const std::lock_guard lock(_senderMutex);
    if (_boundSender) std::tie(address, port) = *_boundSender;
    return _boundSender.has_value();
}

std::list<UDPMediaSource::Sender> UDPMediaSource::getSenders() const {
    const std::lock_guard lock(_senderMutex);
    return {_senders.begin(), _senders.end()};
}

void UDPMediaSource::clearSenders() {
    const std::lock_guard lock(_senderMutex);
    _senders.clear();
}

/// Notes the sender, and says whether its datagram is wanted.
bool UDPMediaSource::admit(const Sender& sender) {
    const std::lock_guard lock(_senderMutex);
    // Senders that are turned away below are noted too. Once the set is full, new ones go unlisted
    // but can still be admitted.
    if (_senders.size() < MAXIMUM_SENDERS) _senders.insert(sender);
    if (!_boundSender) return true;
    // The first sender is adopted with its port, so another port of the same address is refused
    // from then on.
    if (_boundSender->first.empty()) _boundSender = sender;
    const auto& [address, port] = *_boundSender;
    return address == sender.first && (port == 0 || port == sender.second);
}

bool UDPMediaSource::open() {
    if (isOpen()) return true;
    _direction = FORWARD;
    _reportedOversize = false;
    _reportedDrops = 0;
    _receivedLength = 0;
    _datagram.resize(kLongestDatagram);
    const auto failure = establish();
    if (failure) {
        close();
        Logger::log("UDPMediaSource", "open", *failure);
    }
    return !failure;
}

// Drops are reported first, because the count is read from the socket. The new unpacker discards
// whatever the old one still held, so no media carries over into the next open().
void UDPMediaSource::close() {
    reportDrops();
    _socket.close();
    _rtp = std::make_unique<RTPUnpacker>();
}

void UDPMediaSource::reportDrops() {
    _nextDropCheck = std::chrono::steady_clock::now() + kDropCheckPeriod;
    unsigned int drops = 0;
    // The socket gives a running total, and the log gets the increase: with 12 reported before and
    // 15 now, it says 3.
    if (!_socket.getDroppedDatagrams(drops) || drops == _reportedDrops) return;
    Logger::log("UDPMediaSource", "acquire",
                "The system dropped " + std::to_string(drops - _reportedDrops) +
                    " datagrams on port " + std::to_string(getPort()) + ".");
    _reportedDrops = drops;
}

// Returns the reason for a failure, or nothing on success. It may leave a half-prepared socket
// behind, which open() closes.
std::optional<std::string> UDPMediaSource::establish() {
    if (std::string resolved; _group && !Socket::resolve(resolved, _address)) {
        return '"' + _address + "\" is no multicast group.";
    }
    if (!_socket.create(Socket::TYPE_UDP)) return "Socket creation failed.";
    if (!_socket.setReceiveBufferSize(static_cast<int>(_receiveBufferLength))) {
        return "Failed to set the socket receive buffer length to " +
               std::to_string(_receiveBufferLength) + ".";
    }
    // A smaller buffer than requested is logged but does not stop the source from opening.
    if (int granted = 0;
        _socket.getReceiveBufferSize(granted) && std::cmp_less(granted, _receiveBufferLength)) {
        Logger::log("UDPMediaSource", "open",
                    "The system grants a receive buffer of " + std::to_string(granted) +
                        " bytes in place of " + std::to_string(_receiveBufferLength) +
                        "; raise net.core.rmem_max.");
    }
    // Every member of a group gets its datagrams, but those to a host go to the last socket alone.
    // And the system could choose a port that another source already has.
    _socket.setReuseAddress(_group && _port != 0);
    // A datagram with a bad checksum is announced, and then not there.
    _socket.setBlocking(false);

    const std::string port = std::to_string(_port);
    // A source without a group is done once it is bound to its interface; the joining below does
    // not concern it.
    if (!_group && !_interface.empty()) {
        if (_socket.bind(_interface, _port)) return std::nullopt;
        return "Could not bind to network interface " + _interface + " on port " + port + ".";
    }
    // Binding to the group's own address keeps out datagrams for other groups on the same port.
    // Some systems refuse such an address, and then any local address has to do.
    const bool bound = (_group && _socket.bind(_address, _port)) || _socket.bind(_port);
    if (!bound) return "Could not bind to port " + port + ".";
    // What is sent to the address of a host needs no joining.
    if (_group && Socket::isMulticast(_address) &&
        !_socket.setIPAddMembership(_address, _interface)) {
        return "Could not join the group " + _address + ".";
    }
    // receive() joins again with this interface, so it has to name the adapter used here, even
    // where the system chose it.
    _joinedInterface = _interface;
    // Connecting a UDP socket sends nothing but makes the system pick a route, whose local address
    // then names the adapter. If this fails, the interface stays empty and the choice remains with
    // the system.
    if (Socket route; _group && _interface.empty() && route.create(Socket::TYPE_UDP) &&
                      route.connect(_address, _socket.getPort())) {
        route.getAddress(_joinedInterface);
    }
    return std::nullopt;
}

// Yields at most one piece of media per call. SUCCESS with nothing acquired is normal: it follows
// a timeout, a refused sender, a datagram that completes no media yet or one that is too long.
MediaSource::StatusEnum UDPMediaSource::acquire(unsigned char* buffer, unsigned int length,
                                                unsigned int& acquired, bool /*serverControlled*/) {
    acquired = 0;
    if (!isOpen()) return NOT_OPEN;
    if (!buffer && length != 0) return FAILURE;
    if (std::chrono::steady_clock::now() >= _nextDropCheck) reportDrops();

    std::span<const unsigned char> media;
    auto unpacked = _rtp->next();
    if (!unpacked) {
        if (!receive(media)) return failToAcquire();
        // Asked again even after a timeout, since receive() may have let the unpacker move past a
        // gap.
        unpacked = _rtp->next();
    }
    if (unpacked) media = *unpacked;

    if (media.size() <= length) {
        acquired = static_cast<unsigned int>(media.size());
        // In reverse the media goes to the end of the buffer: 1316 bytes in a buffer of 1500 start
        // at 184.
        std::ranges::copy(media, buffer + (_direction == REVERSE ? length - acquired : 0));
    } else if (!std::exchange(_reportedOversize, true)) {
        Logger::log("UDPMediaSource", "acquire",
                    "Dropping datagrams longer than " + std::to_string(length) + " bytes.");
    }
    return SUCCESS;
}

// Waits for one datagram and returns false only on a socket error. The media it sets points into
// the shared datagram buffer, so it holds until the next datagram is read.
bool UDPMediaSource::receive(std::span<const unsigned char>& media) {
    const auto status = _socket.select(Socket::SELECT_READ, kReceiveTimeout);
    if (status == Socket::SELECT_STATUS_TIMEOUT) {
        _rtp->skipGap();
        // A membership ends with its network adapter, and nothing tells; one that stands stays. One
        // more, on another adapter, could bring each datagram twice.
        if (_group) _socket.setIPAddMembership(_address, _joinedInterface);
    }
    if (status != Socket::SELECT_STATUS_READY) return status == Socket::SELECT_STATUS_TIMEOUT;

    Sender sender;
    const int received =
        _socket.receiveFrom(_datagram.data(), kLongestDatagram, sender.first, sender.second);
    if (received > 0 && admit(sender)) {
        _receivedLength += received;
        const auto datagram = std::span(_datagram).first(received);
        if (!_rtp->take(datagram)) media = datagram;
    }
    // Zero bytes count as nothing received, not as an error.
    return received >= 0;
}

// A change of direction discards what still arrives from before the turn. It reads until the
// socket has been quiet for 100 ms or a second has passed, so the call can block for about that
// long. Setting the same direction again does nothing.
bool UDPMediaSource::setDirection(DirectionEnum direction, bool /*serverControlled*/,
                                  int /*offset*/) {
    using std::chrono::steady_clock;
    if (!isOpen()) return false;
    if (std::exchange(_direction, direction) == direction) return true;

    const auto deadline = steady_clock::now() + kLongestDrain;
    while (steady_clock::now() < deadline &&
           _socket.select(Socket::SELECT_READ, kQuietTime) == Socket::SELECT_STATUS_READY) {
        const int received = _socket.receive(_datagram.data(), kLongestDatagram);
        if (received < 0) break;
        // Discarded datagrams still count as received, whoever sent them.
        _receivedLength += received;
    }
    return true;
}

}  // namespace quarnel::strell
