#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/strell/protocol/ArchiveInformation.h"

namespace quarnel::strell {

class Request;
class ServerManager;

/// The handle of one channel: a server's delivery of an archive to a UDP destination, which runs
/// without any client. A `ServerManager` attaches it. After a restart of the server, the channels
/// need to be listed anew. Failures are logged.
class QUARNEL_API ChannelManager {
public:
    bool isAttached() const { return _manager != nullptr; }
    unsigned int getNumber() const { return _number; }
    /// Only a managed channel can be changed from a client.
    bool isManaged() const { return _managed; }

    bool getInformation(bool& hasDestination, ArchiveInformation& archive, std::string& address,
                        unsigned int& port, bool& delivering, unsigned long long& offset);
    bool getInformation(bool& hasDestination, ArchiveInformation& archive, std::string& address,
                        unsigned int& port, bool& delivering, unsigned long long& offset,
                        bool& endOfMedia, bool& loopingEnabled, unsigned int& payloadLength,
                        unsigned char& timeToLive);

    /// `payloadLength` is the most bytes sent at a time: 1316 for a transport stream, so that its
    /// packets stay whole. `timeToLive` is for a multicast group.
    bool setMediaDestination(const ArchiveInformation& archive, const std::string& address,
                             unsigned int port, unsigned int payloadLength,
                             unsigned char timeToLive);
    bool startMediaDelivery();
    bool stopMediaDelivery();
    bool setLoopingEnabled(bool enabled);

private:
    friend class ServerManager;

    void attach(ServerManager* manager, unsigned int connection, const std::string& serverRun,
                unsigned int number, bool managed);
    /// These three log for the operation named `method`.
    bool isCurrent(const char* method) const;
    bool isChangeable(const char* method) const;
    bool change(const char* method, Request request);

    ServerManager* _manager = nullptr;
    unsigned int _connection = 0;  ///< Over which it was attached.
    std::string _serverRun;
    unsigned int _number = 0;
    bool _managed = false;
};

}  // namespace quarnel::strell
