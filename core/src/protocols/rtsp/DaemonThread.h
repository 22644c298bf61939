#pragma once

#include <list>

#include "core/src/protocols/rtsp/ConnectionThread.h"

namespace quarnel::protocols::rtsp {

/// Accepts the server's clients, and owns their connections.
class DaemonThread final : public ServerThread {
public:
    explicit DaemonThread(Server& server) : _server(server) {}
    ~DaemonThread() override;

    /// Comes before `start`.
    bool listen(const std::string& address, unsigned short port);
    unsigned short getPort() const { return _socket.getPort(); }

private:
    void run() override;
    void accept();

    Server& _server;
    Socket _socket;
    std::list<ConnectionThread> _connections;
};

}  // namespace quarnel::protocols::rtsp
