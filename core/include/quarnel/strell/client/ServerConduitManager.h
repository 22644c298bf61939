#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/strell/protocol/ArchiveInformation.h"
#include "quarnel/strell/protocol/ImportDeliveryThread.h"
#include "quarnel/strell/protocol/UDPMediaSourceInformation.h"
#include "quarnel/strell/server/ServerConduit.h"

namespace quarnel::strell {

class Request;
class ServerManager;

/// The handle of one of a server's conduits, which records media into archives. A `ServerManager`
/// attaches it. After a restart of the server, the conduits need to be listed anew. For one thread
/// at a time; failures are logged.
class QUARNEL_API ServerConduitManager {
public:
    bool isAttached() const { return _manager != nullptr; }
    unsigned int getNumber() const { return _number; }
    std::string getServiceID() const { return _serviceID; }
    /// Only a managed conduit can be changed from a client.
    bool isManaged() const { return _managed; }

    bool getInformation(ServerConduit::MediaSourceTypeEnum& type, bool& acquiring,
                        unsigned long long& offset);

    // Each chooses what `startMediaAcquisition` records. `length` receives the file's bytes.

    /// A file in one of the server's import directories.
    bool import(const std::string& filename, bool sliced, unsigned long long& length);
    /// A local file, which the server fetches from `port`, or with 0 from a free one, while this
    /// object lives. `connectionTimeout` is in milliseconds, 0 for none.
    bool import(const std::string& filename, bool sliced, unsigned short port,
                unsigned int connectionTimeout, unsigned long long& length);
    /// A UDP stream, which clients may receive as well. It is read `acquisitionLength` bytes at a
    /// time, into a new archive or at the end of the given one. A `receiveBufferLength` of 0 asks
    /// for the default. A unicast port that another conduit holds is refused.
    bool setSharedMediaSource(const UDPMediaSourceInformation& source,
                              unsigned int acquisitionLength, unsigned int receiveBufferLength);
    bool setSharedMediaSource(const UDPMediaSourceInformation& source,
                              const ArchiveInformation& archive, unsigned int acquisitionLength,
                              unsigned int receiveBufferLength);

    bool startMediaAcquisition();
    bool stopMediaAcquisition();

private:
    friend class ServerManager;

    void attach(ServerManager* manager, unsigned int connection, const std::string& serverRun,
                unsigned int number, const std::string& serviceID, bool managed);
    /// These three log for the operation named `method`.
    bool isCurrent(const char* method) const;
    bool isChangeable(const char* method) const;
    bool change(const char* method, Request& request);

    ServerManager* _manager = nullptr;
    unsigned int _connection = 0;  ///< Over which it was attached.
    std::string _serverRun;
    unsigned int _number = 0;
    std::string _serviceID;
    bool _managed = false;
    ImportDeliveryThread _sender;
};

}  // namespace quarnel::strell
