#pragma once

#include <chrono>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Socket.h"
#include "quarnel/strell/protocol/MediaSource.h"

namespace quarnel::strell {

class RTPUnpacker;

/// Receives datagrams on a port, plainly or as a member of a multicast group. The operations on
/// senders may be called from any thread.
class QUARNEL_API UDPMediaSource : public MediaSource {
public:
    /// An address in dotted decimal, and a port.
    using Sender = std::pair<std::string, unsigned int>;

    /// Further senders are served but not listed.
    static constexpr unsigned int MAXIMUM_SENDERS = 1024;
    /// Datagrams longer than what `acquire` is asked for are dropped.
    static constexpr unsigned int LONGEST_DATAGRAM = 65536;

    /// With `group`, `address` is the group to join; otherwise it is only kept.
    explicit UDPMediaSource(unsigned int port, bool group = false, const std::string& address = "",
                            unsigned long long baseOffset = 0);
    ~UDPMediaSource() override;

    std::string getMulticastAddress() const { return _address; }
    /// A port of 0 is replaced, while open, by the one that the system chose.
    unsigned int getPort() const { return _port != 0 ? _port : _socket.getPort(); }
    bool hasGroup() const { return _group; }

    /// These take effect at the next `open`. Without a named interface, a group is received on the
    /// one by which the system reaches it then, and on no other until the source is closed.
    std::string getNetworkInterface() const { return _interface; }
    void setNetworkInterface(const std::string& address) { _interface = address; }
    unsigned int getReceiveBufferLength() const { return _receiveBufferLength; }
    /// At least 2048 bytes; 4 MiB at first. The log tells when the system grants less, and when it
    /// drops datagrams.
    void setReceiveBufferLength(unsigned int bytes);

    /// Drops the datagrams of all other senders. An empty `address` stands for the next sender,
    /// and a `port` of 0 for every port of `address`. False when the address does not resolve.
    bool bindToSender(const std::string& address, unsigned int port);
    void unbindFromSender();
    bool getBoundSender(std::string& address, unsigned int& port) const;
    /// Everyone from whom a datagram came, dropped or not, in order of address and port.
    std::list<Sender> getSenders() const;
    void clearSenders();

    bool isOpen() const override { return _socket.isValid(); }
    bool open() override;
    void close() override;

    /// One datagram at most. One that is longer than `length` is dropped. A transport stream that
    /// comes in RTP packets is given without their headers, and in order.
    StatusEnum acquire(unsigned char* buffer, unsigned int length, unsigned int& acquired,
                       bool serverControlled) override;
    /// Discards the datagrams of the old direction, for up to a second.
    bool setDirection(DirectionEnum direction, bool serverControlled, int offset) override;

private:
    friend class ClientMediaAcquisitionThread;

    /// Of all datagrams since it was opened but for those that were dropped for their sender.
    unsigned long long getReceivedLength() const { return _receivedLength; }

    /// The text for the log, where it fails.
    std::optional<std::string> establish();
    /// Waits for a datagram, which becomes `media` unless `_rtp` takes it. False on an error.
    bool receive(std::span<const unsigned char>& media);
    bool admit(const Sender& sender);
    void reportDrops();

    std::string _address;
    unsigned short _port;
    bool _group;
    std::string _interface;
    std::string _joinedInterface;
    unsigned int _receiveBufferLength = 4 << 20;
    Socket _socket;
    std::vector<unsigned char> _datagram;
    std::unique_ptr<RTPUnpacker> _rtp;
    bool _reportedOversize = false;
    unsigned int _reportedDrops = 0;
    unsigned long long _receivedLength = 0;
    std::chrono::steady_clock::time_point _nextDropCheck;

    mutable std::mutex _senderMutex;
    std::set<Sender> _senders;
    std::optional<Sender> _boundSender;
};

}  // namespace quarnel::strell
