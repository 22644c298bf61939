#pragma once

#include <list>
#include <memory>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/DataSource.h"
#include "quarnel/strell/database/ArchiveHost.h"
#include "quarnel/strell/protocol/ClientInformation.h"
#include "quarnel/strell/protocol/Event.h"
#include "quarnel/strell/protocol/MediaSource.h"

namespace quarnel::strell {

class Channel;
class Schema;
class ServerAPI;
class ServerConduit;
class ServerCore;
class Service;

/// Records media into archives, and plays them back to clients and channels.
///
/// The protocol has no login, so a server belongs on a trusted network. Safe to share between
/// threads; failures are logged. All that it is given is borrowed: the store must last until the
/// server has stopped, and schemas and services as long as they may be asked for.
class QUARNEL_API Server : public ArchiveHost {
public:
    Server();
    Server(const Server&) = delete;
    Server& operator=(const Server&) = delete;
    /// Stops, and detaches whatever is still attached.
    ~Server() override;

    /// `annotationManager` may be null. No delivery exceeds `maximumByteRate` bytes per second, so
    /// with 0 nothing is sent.
    bool initialize(DataSource* dataSource, ArchiveManager* archiveManager,
                    AnnotationManager* annotationManager, unsigned int maximumByteRate);
    /// Accepts clients on `port`, or with 0 on a free one.
    bool start(unsigned short port);
    /// Runs without clients, for channels and server APIs.
    bool start();
    /// Tells the clients, gives them up to 20 seconds to leave, and detaches all conduits, channels
    /// and server APIs. Schemas, services and properties stay for the next start. Waits for the
    /// media and command handlers, so it is not for them to call.
    bool stop();
    /// The port that clients connect to; 0 while there is none.
    unsigned short getPort() const;

    DataSource* getDataSource();
    ArchiveManager* getArchiveManager() override;
    AnnotationManager* getAnnotationManager() override;

    // What clients can reach.

    /// The one local address to listen on from the next start; empty, as at first, for all.
    /// The unicast UDP sources that clients have it record or sample receive on that address alone.
    void setNetworkInterface(const std::string& address);
    /// Where clients may load schema plug-ins from, by a plain file name. Nowhere at first.
    void setPluginDirectory(const std::string& directory);
    /// Where clients may import and examine files, subdirectories included. Nowhere at first.
    void setImportDirectories(const std::list<std::string>& directories);
    /// The ports for deliveries over TCP; 0 to 0, as at first, lets the system choose. Refused
    /// while the server runs.
    bool setArchiveDeliveryPortRange(unsigned short first, unsigned short last);
    void getArchiveDeliveryPortRange(unsigned short& first, unsigned short& last) const;
    /// In bytes per second, for the deliveries that begin from now on.
    void setMaximumByteRate(unsigned int bytesPerSecond);
    unsigned int getMaximumByteRate() const;

    // Schemas and services. Each service ID can be registered once, and stays.

    /// The schema's service is for the application to `support`.
    bool load(Schema* schema);
    /// Loads a schema plug-in, and supports its service unless one of that ID is there.
    bool load(const std::string& libraryName);
    bool support(Service* service);
    /// Null for an unknown ID.
    Schema* getSchema(const std::string& serviceID);
    Service* getService(const std::string& serviceID);
    /// Each replaces the list, in the order of registration.
    void getLoadedSchemas(std::list<std::string>& ids);
    void getSupportedServices(std::list<std::string>& ids);
    /// Finds the first schema that recognises the sample.
    bool detectSchema(std::string& serviceID, Buffer& sample);
    /// Opens the source for a sample, and closes it. The time is counted in whole seconds.
    bool detectSchema(std::string& serviceID, MediaSource& source, unsigned int maximumBytes,
                      unsigned int maximumMilliseconds);

    // Conduits, channels and server APIs. Each kind is numbered from 0, and no number is used
    // twice. `detach` waits for the client commands that are using the object. One that a client
    // created lives until a client detaches it, or the server stops. The lists are appended to.

    bool attach(ServerConduit* conduit);
    bool detach(ServerConduit* conduit);
    bool detach(unsigned int conduitNumber);
    ServerConduit* getConduit(unsigned int number);
    bool getAttachedConduitNumbers(std::list<unsigned int>& numbers);

    bool attach(Channel* channel);
    bool detach(Channel* channel);
    Channel* getChannel(unsigned int number);
    bool getAttachedChannelNumbers(std::list<unsigned int>& numbers);

    bool attach(ServerAPI* api);
    bool detach(ServerAPI* api);
    ServerAPI* getServerAPI(unsigned int number);
    bool getAttachedServerAPINumbers(std::list<unsigned int>& numbers);

    /// Numbers the event, and queues a copy for every client.
    bool sendEvent(Event& event);

    // Properties, which clients can read.

    /// False when the key exists.
    bool addProperty(const std::string& key, const std::string& value);
    /// These three are false when it does not.
    bool setProperty(const std::string& key, const std::string& value);
    bool getProperty(const std::string& key, std::string& value) const;
    bool removeProperty(const std::string& key);
    /// Replaces the list, in the order of addition.
    void getPropertyKeys(std::list<std::string>& keys) const;
    void clearProperties();

    // Information.

    /// Each replaces the list.
    bool getArchives(std::list<ArchiveInformation>& archives);
    bool getConnectedClients(std::list<ClientInformation>& clients);
    /// The archives' home, and the space of its disk in KiB.
    bool getDiskInformation(std::string& path, unsigned long long& total, unsigned long long& used,
                            unsigned long long& free);
    /// True while a client or a channel holds the archive for delivery.
    bool isArchiveOpen(const ArchiveID& archive) override;
    bool isArchiveOpen(unsigned int archiveNumber);
    /// Between an archive and the conduit that records it.
    bool mapArchiveToConduit(unsigned int& conduitNumber, const ArchiveID& archive) override;
    bool mapArchiveToConduit(unsigned int archiveNumber, unsigned int& conduitNumber);
    bool mapConduitToArchive(ArchiveID& archive, unsigned int conduitNumber) override;
    bool mapConduitToArchive(unsigned int conduitNumber, unsigned int& archiveNumber);

private:
    friend class ServerCore;

    bool getServiceStorage(ServiceStorage& storage, const std::string& serviceID) override;
    bool getConduitOffset(unsigned long long& offset, unsigned int conduitNumber) override;

    const std::unique_ptr<ServerCore> _core;
};

}  // namespace quarnel::strell
