#pragma once

#include <chrono>
#include <memory>
#include <string>

#include "core/src/strell/server/session/ClientDeliveries.h"
#include "quarnel/strell/protocol/ClientInformation.h"

namespace quarnel::strell {

/// One client's session: reads its commands and routes each to whoever answers it. The thread winds
/// the session up by itself, so a session that is no longer active is destroyed without waiting.
class ServerReceiveThread : public Thread {
public:
    ServerReceiveThread(ServerCore& core, std::unique_ptr<Socket> socket);
    ~ServerReceiveThread() override;

    bool startCommunicationThreads();
    /// Does not wait.
    void disconnect() { _sender->close(); }

    void queueEvent(const Event& event) { _sender->queueEvent(event); }
    /// As "address:port".
    std::string getPeer() const;
    ClientInformation getInformation() const;

private:
    void run() override;
    void routeInternal(const std::shared_ptr<ServerRequest>& request);
    void routeExternal(const std::shared_ptr<ServerRequest>& request, const std::string& serviceID);

    ServerCore& _core;
    const std::shared_ptr<ServerSendThread> _sender;
    const std::chrono::steady_clock::time_point _connectionTime = std::chrono::steady_clock::now();
    const unsigned short _peerPort;
    Endpoints _endpoints;
    ClientDeliveries _deliveries;
};

}  // namespace quarnel::strell
