#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/strell/protocol/AnnotationAction.h"
#include "quarnel/strell/protocol/ArchiveInformation.h"
#include "quarnel/strell/protocol/Command.h"
#include "quarnel/strell/protocol/Event.h"
#include "quarnel/strell/protocol/ServerUDPMediaSourceInformation.h"
#include "quarnel/strell/query/QueryRunner.h"

namespace quarnel::strell {

class ClientConduit;
class ClientConnection;
class Control;
class EventListener;
class EventListenerThread;
class Exchange;
class Request;

/// An application's connection to one media server.
///
/// Safe to share between threads; failures are logged. Requests run one at a time, and block until
/// the reply comes, the connection ends, or 45 seconds have passed. An `EventListener` may call
/// anything here; media handlers, media listeners and `Control::replyReceived` must not connect,
/// disconnect, attach or detach.
class QUARNEL_API Client : public QueryRunner {
public:
    enum ConnectReturnEnum { CONNECTED = 0, ALREADY_CONNECTED = 1, CONNECTION_FAILED = 3 };

    Client();
    Client(const Client&) = delete;
    Client& operator=(const Client&) = delete;
    /// Disconnects, and detaches all conduits.
    ~Client() override;

    /// Starts the thread that dispatches events. Due before all else.
    bool initialize();
    bool isInitialized() const { return _initialized; }

    // The connection.

    /// `timeout` is in milliseconds; 0 leaves it to the system.
    ConnectReturnEnum connect(const std::string& host, unsigned short port, unsigned int timeout);
    /// Fails the outstanding commands. Conduits stay attached, but lose their server archives.
    bool disconnect();
    bool isConnected() const;
    /// Also gives the arguments of the last successful `connect`.
    bool isConnected(std::string& host, unsigned short& port) const;
    bool serverIsLocalhost() const;

    /// The port that the next `connect` binds; 0, as at first, for any.
    void setConnectionLocalPort(unsigned short port) { _connectionLocalPort = port; }
    unsigned short getConnectionLocalPort() const { return _connectionLocalPort; }
    /// In seconds. A silent server is asked for a sign of life at each interval, and counts as lost
    /// when none comes within the time-out. Off while either is 0, as at first.
    void setKeepAliveTimeout(unsigned int seconds) { _keepAliveTimeout = seconds; }
    unsigned int getKeepAliveTimeout() const { return _keepAliveTimeout; }
    void setKeepAliveInterval(unsigned int seconds) { _keepAliveInterval = seconds; }
    unsigned int getKeepAliveInterval() const { return _keepAliveInterval; }

    /// Borrowed, or null. Waits for a notification of the previous listener that is under way.
    void setEventListener(EventListener* listener);

    // Conduits. They are borrowed and numbered from 0, and no number is used twice.

    bool attach(ClientConduit* conduit);
    bool detach(ClientConduit* conduit);
    bool detach(unsigned int conduitNumber);
    /// Gives the control a conduit of its own, without media.
    bool attach(Control* control, const std::string& serviceID);
    bool detach(Control* control);
    /// Null for an unknown number.
    ClientConduit* getConduit(unsigned int number);
    /// Replaces the list.
    bool getAttachedConduitNumbers(std::list<unsigned int>& numbers);

    // Requests.

    /// These four replace the list; a failure leaves it empty.
    bool getSupportedServices(std::list<std::string>& serviceIDs);
    bool query(std::list<ServerUDPMediaSourceInformation>& sources);
    bool query(std::list<ArchiveInformation>& archives);
    bool query(std::list<ArchiveInformation>& archives, const std::string& description,
               bool exactMatch);

    /// Completes the record of the archive whose ID it holds.
    bool query(ArchiveInformation& archive);
    /// Between an archive and the server conduit that records it.
    bool query(ArchiveInformation& archive, unsigned int serverConduitNumber);
    bool query(unsigned int& serverConduitNumber, const ArchiveID& archive);
    bool query(unsigned int& serverConduitNumber, unsigned int archiveNumber);

    /// The list must be empty. The caller frees each action's annotation and that one's payload.
    bool query(std::list<AnnotationAction>& actions, const ArchiveID& archive);
    bool query(std::list<AnnotationAction>& actions, unsigned int archiveNumber);
    /// The list must be empty.
    bool query(const QueryStatement& statement, std::list<QueryResult>& results,
               unsigned int maximumRows) override;

    /// False also for an unknown key.
    bool getServerProperty(const std::string& key, std::string& value);

protected:
    /// Of this end of the connection, in dotted decimal; false while there is none.
    bool getAddress(std::string& address) const;

private:
    friend class ClientConduit;
    friend class ClientConnection;
    friend class ClientReceiveThread;
    friend class EventListenerThread;
    friend class ServerManager;

    using Completion = std::function<void(Exchange&)>;
    using Moment = std::chrono::steady_clock::time_point;

    std::shared_ptr<ClientConnection> getConnection() const;
    /// The server's address in dotted decimal: the only one that media is exchanged with.
    bool getServerLocation(std::string& address) const;
    bool closeConnection();
    /// Spares a connection that was made after the news arrived.
    void handleServerShutdown(Moment arrival);

    void setCommandNumber(Command& command);
    void setEventNumber(Event& event);
    /// Numbers the command and sends a copy. After true, `completed` is called once, on another
    /// thread, unless the command is cancelled.
    bool routeCommand(Command& command, const std::string& serviceID, Completion completed);
    bool cancelCommand(unsigned int number);
    bool sendCommand(Request& request);
    /// These two log for the request named `method`.
    bool isReady(const char* method) const;
    bool ask(const char* method, Request& request, const char* failure);

    /// Queues a copy.
    void eventReceived(const Event& event);

    std::list<ClientConduit*> getConduits() const;
    /// Keeps the conduit attached during the call, which is left out when there is none.
    void withConduit(unsigned int number, const std::function<void(ClientConduit&)>& action);
    void serverUDPMediaSourceRemoved(unsigned int serverConduitNumber);
    void release(ClientConduit* conduit);

    std::atomic<bool> _initialized = false;
    std::atomic<unsigned int> _nextCommandNumber = 0;
    std::atomic<unsigned int> _nextEventNumber = 0;
    std::atomic<unsigned short> _connectionLocalPort = 0;
    std::atomic<unsigned int> _keepAliveTimeout = 0;
    std::atomic<unsigned int> _keepAliveInterval = 0;
    const std::unique_ptr<EventListenerThread> _eventThread;

    std::mutex _sendMutex;
    /// Held while the connection changes, and never while a reply is awaited. Taken first.
    std::mutex _connectMutex;
    /// Keeps the set of conduits as it is, and is taken before a conduit's lock. Its holder may be
    /// waiting for the server, so whoever ends the connection does that before taking it.
    std::mutex _attachMutex;
    unsigned int _nextConduitNumber = 0;

    std::atomic<unsigned int> _connectionCount = 0;  ///< Made so far.
    mutable std::mutex _stateMutex;  ///< Guards all below, and is never held during a wait.
    std::shared_ptr<ClientConnection> _connection;
    std::string _serverHost;
    unsigned short _serverPort = 0;
    std::list<ClientConduit*> _conduits;
};

}  // namespace quarnel::strell
