#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/strell/protocol/ArchiveInformation.h"

namespace quarnel::strell {

class MediaDeliveryThread;
class Server;

/// Plays an archive to a UDP address, such as a multicast group, with no client behind it. It works
/// while it is attached to a server. Safe to share between threads; failures are logged.
class QUARNEL_API Channel {
public:
    Channel();
    Channel(const Channel&) = delete;
    Channel& operator=(const Channel&) = delete;
    /// Detaches.
    ~Channel();

    /// Null and 0 while detached.
    Server* getServer() const { return _server; }
    unsigned int getNumber() const { return _number; }

    /// Prepares to play the archive with this ID from the record's offset, in datagrams of
    /// `payloadLength` bytes. Many players of transport streams need whole packets, and so a
    /// multiple of 188, such as 1316. The time to live is that of multicast datagrams.
    bool setMediaDestination(const ArchiveInformation& archive, const std::string& address,
                             unsigned int port, unsigned int payloadLength,
                             unsigned char timeToLive);
    /// False while there is none, as after a delivery error.
    bool getMediaDestination(ArchiveInformation& archive, std::string& address,
                             unsigned int& port) const;
    unsigned int getPayloadLength() const { return _payloadLength; }
    unsigned char getTimeToLive() const { return _timeToLive; }

    /// Each is false also when the channel is already in that state, and the first at the end of an
    /// archive that neither loops nor grows.
    bool startMediaDelivery();
    bool stopMediaDelivery();
    bool isDeliveringMedia() const;
    /// How far the archive has been read, in bytes.
    bool getOffset(unsigned long long& offset) const;
    /// True from the end of the archive until the delivery goes on or another destination is set.
    bool isEndOfMedia() const { return _endOfMedia; }

    /// Whether the archive starts again at its end.
    bool isLoopingEnabled() const { return _looping; }
    void setLoopingEnabled(bool enabled) { _looping = enabled; }

private:
    friend class MediaDeliveryThread;
    friend class ServerCore;

    bool attach(Server* server, unsigned int number);
    void detach();
    bool setDelivering(const char* method, bool delivering);

    // The delivery thread calls these, and never takes the lock.
    void handleEndOfMedia() { _endOfMedia = true; }
    void handleMediaDeliveryError() { _hasDestination = false; }

    mutable std::mutex _mutex;
    std::unique_ptr<MediaDeliveryThread> _thread;
    ArchiveInformation _archive;
    std::string _address;
    unsigned int _port = 0;

    std::atomic<Server*> _server = nullptr;
    std::atomic<unsigned int> _number = 0;
    std::atomic<unsigned int> _payloadLength = 1024;
    std::atomic<unsigned char> _timeToLive = 1;
    std::atomic<bool> _hasDestination = false;
    std::atomic<bool> _looping = false;
    std::atomic<bool> _endOfMedia = false;
};

}  // namespace quarnel::strell
