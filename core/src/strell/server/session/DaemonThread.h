#pragma once

#include <atomic>
#include <list>
#include <memory>
#include <mutex>

#include "quarnel/base/Socket.h"
#include "quarnel/base/Thread.h"
#include "quarnel/strell/protocol/ClientInformation.h"
#include "quarnel/strell/protocol/Event.h"

namespace quarnel::strell {

class ServerCore;
class ServerReceiveThread;

/// Accepts a server's clients, keeps their sessions, and watches the archives' disk. Until it
/// stops, it never waits for a client.
class DaemonThread : public Thread {
public:
    explicit DaemonThread(ServerCore& core);
    ~DaemonThread() override;

    /// Comes before `start`.
    bool listen(unsigned short port);
    unsigned short getPort() const { return _port; }
    /// Gives the clients some time to leave, ends the sessions of the others, and waits for that.
    void stop();

    void broadcastEvent(const Event& event);
    std::list<ClientInformation> getClients() const;
    /// Warns the clients when the disk is nearly full while there is something to record.
    void checkDiskSpace();

private:
    using Sessions = std::list<std::unique_ptr<ServerReceiveThread>>;

    void run() override;
    void acceptClient();
    void removeEndedSessions();
    void awaitFarewells();

    ServerCore& _core;
    Socket _listener;
    unsigned short _port = 0;
    std::atomic<bool> _stopping = false;
    mutable std::mutex _mutex;  ///< For changing the sessions, and for other threads.
    Sessions _sessions;
};

}  // namespace quarnel::strell
