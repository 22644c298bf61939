#pragma once

#include <atomic>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "core/src/strell/server/state/ClientReach.h"
#include "core/src/strell/server/state/Registry.h"
#include "core/src/strell/server/state/SchemaCatalog.h"
#include "core/src/strell/server/state/Tables.h"
#include "quarnel/base/UUID.h"
#include "quarnel/strell/protocol/ServerUDPMediaSourceInformation.h"
#include "quarnel/strell/server/Server.h"

namespace quarnel::strell {

class DaemonThread;

/// The inside of a `Server`, through which its sessions, conduits and channels find each other.
class ServerCore {
public:
    static ServerCore& of(Server& server) { return *server._core; }

    explicit ServerCore(Server& owner) : server(owner), catalog(owner) { run.setRandom(); }

    /// Each logs when it is false.
    bool requireInitialized(const char* method) const;
    bool requireRunning(const char* method) const;

    /// Without a port, no client can connect.
    bool start(std::optional<unsigned short> port);
    bool stop();
    bool isRunning() const { return _running; }
    /// Null unless clients can connect.
    std::shared_ptr<DaemonThread> getDaemonThread() const;

    // These are for `ServerConduit`, `Channel` and `ServerAPI`. `dispose` makes an object managed.
    template <class T>
    std::optional<unsigned int> attach(T* object, std::function<void()> dispose = nullptr);
    template <class T>
    bool detach(T* object);
    template <class T>
    bool detach(unsigned int number, const T* object = nullptr);
    template <class T>
    T* get(unsigned int number);
    template <class T>
    bool getNumbers(const char* method, std::list<unsigned int>& numbers);
    void detachAll();

    /// Each creates an object that clients manage, and gives its number.
    std::optional<unsigned int> attachServerConduit(const std::string& serviceID);
    std::optional<unsigned int> attachChannel();

    void setEventNumber(Event& event);
    /// Tells all clients, if there can be any, of something that happened in the server itself.
    void announce(Event::InternalIDEnum id, Buffer* payload = nullptr);

    /// Offers the source to the clients for as long as the claim is held.
    Claim share(const ServerUDPMediaSourceInformation& source);
    std::list<ServerUDPMediaSourceInformation> getSharedSources() const;

    Server& server;
    UUID run;  ///< Differs after a restart, when conduits and channels are numbered anew.
    std::atomic<bool> initialized = false;
    std::atomic<DataSource*> dataSource = nullptr;
    std::atomic<ArchiveManager*> archiveManager = nullptr;
    std::atomic<AnnotationManager*> annotationManager = nullptr;
    std::atomic<unsigned int> maximumByteRate = 0;

    SchemaCatalog catalog;
    Registry<ServerConduit> conduits;
    Registry<Channel> channels;
    Registry<ServerAPI> apis;
    Recordings recordings;
    OpenArchives openArchives;
    FeedPorts feedPorts;
    DeliveryPorts deliveryPorts;
    Properties properties;
    ClientReach reach;

private:
    template <class T>
    void detachEach();
    void setDaemonThread(std::shared_ptr<DaemonThread> daemon);

    std::mutex _runMutex;  ///< Nothing that a session calls takes it.
    std::atomic<bool> _running = false;
    Claim _folder;  ///< That of the archives, while it runs.
    mutable std::mutex _daemonMutex;
    std::shared_ptr<DaemonThread> _daemon;
    std::atomic<unsigned int> _nextEventNumber = 0;
    mutable std::mutex _sharedMutex;  ///< Held while announcing, so that events keep their order.
    std::list<ServerUDPMediaSourceInformation> _sharedSources;
};

}  // namespace quarnel::strell
