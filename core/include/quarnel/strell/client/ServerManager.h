#pragma once

#include <list>
#include <map>
#include <mutex>
#include <string>
#include <utility>

#include "quarnel/Export.h"
#include "quarnel/strell/client/ChannelManager.h"
#include "quarnel/strell/client/Client.h"
#include "quarnel/strell/client/ServerConduitManager.h"
#include "quarnel/strell/protocol/ClientInformation.h"

namespace quarnel::strell {

/// A client that also administers its server. It must outlive the conduit and channel managers that
/// it lists or attaches.
class QUARNEL_API ServerManager : public Client {
public:
    using Client::attach;
    using Client::detach;

    /// The list must be empty. The caller deletes the managers.
    bool getServerConduitManagers(std::list<ServerConduitManager*>& managers);
    /// Has the server create a conduit, which stays until some client detaches it.
    bool attach(ServerConduitManager& manager, const std::string& serviceID);
    /// The server refuses a conduit that is not managed. A number that this object has been given
    /// is refused once the server has restarted, as another conduit may have it.
    bool detachServerConduit(unsigned int number);
    bool detach(unsigned int serverConduitNumber) {
        return detachServerConduit(serverConduitNumber);
    }

    /// The same for channels.
    bool getChannelManagers(std::list<ChannelManager*>& managers);
    bool attach(ChannelManager& manager);
    bool detachChannel(unsigned int number);

    /// Has the server load a schema plug-in from its plug-in directory.
    bool load(const std::string& libraryName);
    bool removeArchive(const ArchiveID& archive);
    bool removeArchive(unsigned int archiveNumber);
    bool updateArchiveDescription(const ArchiveID& archive, const std::string& description);
    bool updateArchiveDescription(unsigned int archiveNumber, const std::string& description);

    /// Each replaces the list; a failure leaves it empty.
    bool getLoadedSchemas(std::list<std::string>& serviceIDs);
    bool getConnectedClients(std::list<ClientInformation>& clients);
    /// The archives' home, and the space of its disk in KiB.
    bool getDiskInformation(std::string& path, unsigned long long& total, unsigned long long& used,
                            unsigned long long& free);

    // Each has the server read a sample, until it has `minimumBytes` or `timeLimit` milliseconds
    // have passed, and name the first schema that recognises it.

    /// Of a file on the server.
    bool detectSchema(std::string& serviceID, const std::string& filename, bool sliced,
                      unsigned int minimumBytes, unsigned int timeLimit);
    bool detectSchema(std::string& serviceID, const UDPMediaSourceInformation& source,
                      unsigned int minimumBytes, unsigned int timeLimit);
    /// Of a local file, which the server fetches from `port`, or with 0 from a free one.
    bool detectSchema(std::string& serviceID, const std::string& filename, bool sliced,
                      unsigned short port, unsigned int connectionTimeout,
                      unsigned int minimumBytes, unsigned int timeLimit);

private:
    friend class ChannelManager;
    friend class ServerConduitManager;

    using Client::sendCommand;

    /// Whether the server still has the conduits and channels under the numbers that it gave over
    /// this connection, the latest or an earlier one, with this name for its run.
    bool hasKeptNumbers(unsigned int connection, const std::string& serverRun);

    /// The connection over which the server gave a number, and its run.
    using Origin = std::pair<unsigned int, std::string>;
    using Origins = std::map<unsigned int, Origin>;

    /// Attaches the manager of a conduit or channel as the server describes it.
    template <class Manager, class... Fields>
    void attach(Manager& manager, Origins& origins, const Origin& origin, unsigned int number,
                const Fields&... fields);
    bool detach(const char* method, Origins& origins, Request& request, unsigned int number);

    /// These three log for the operation named `method`.
    bool isReady(const char* method) const;
    bool ask(const char* method, Request& request, const char* failure = nullptr);
    bool detect(std::string& serviceID, Request& request);
    /// Lets only the server reach `sender`. `address` receives where it will listen.
    bool restrictToServer(ImportDeliveryThread& sender, std::string& address) const;

    std::mutex _originsMutex;
    Origins _conduitOrigins;  ///< By number.
    Origins _channelOrigins;
};

}  // namespace quarnel::strell
